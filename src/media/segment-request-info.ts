import type { MediaUrlFallback } from './media-url-fallback';
import { ByteRange, byteRangeFromLength } from './segments/byte-range';
import { type FragmentInfo, FragmentType, getFragmentsByteRange } from './segments/fragment-info';

/** What one segment request fetches. */
export class SegmentRequestInfo {
  urlFallback: MediaUrlFallback;
  readonly range: ByteRange | null;
  /** Readahead of a request for the live head, in segments; NaN when unset. */
  headm = Number.NaN;
  /** How long the server may wait for a fragment of the live head, in ms; NaN when unset. */
  mffa = Number.NaN;
  /** Which URL to use: true the fallback, false the primary, null as the host counters say. */
  hostChoice: boolean | null = null;
  /** Given by a redirect and sent from then on. */
  requestId = '';

  /**
   * `fragments` are pieces of one stream in byte order. `urlText` is an absolute URL, or key/value path pairs with an
   * optional query that are applied to the stream's URL. `range` is that of a segment which is only a part of what lies
   * there; pieces of one file know theirs.
   */
  constructor(
    readonly fragments: readonly FragmentInfo[],
    readonly urlText = '',
    range: ByteRange | null = null,
  ) {
    const first = fragments[0];
    this.urlFallback = first.stream.urlFallback;
    this.range = range ?? (first.range && first.length > 0 ? getFragmentsByteRange(fragments) : null);
  }

  isHeaderRequest(): boolean {
    return this.fragments[0].isHeaderFragment();
  }

  endsWithMediaRange(): boolean {
    return this.fragments[this.fragments.length - 1].type === FragmentType.Data;
  }

  getExpectedBytes(): number {
    const first = this.fragments[0];
    return this.range ? this.range.length : Math.round(first.pieceDuration * first.stream.info.byteRate);
  }

  getRemainingRange(offset: number, length: number): ByteRange {
    return this.range ? new ByteRange(this.range.start + offset, this.range.end) : byteRangeFromLength(offset, length);
  }
}
