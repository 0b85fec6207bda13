import type { MediaUrlFallback } from './media-url-fallback';
import { ByteRange, byteRangeFromLength } from './segments/byte-range';
import { type FragmentInfo, FragmentType, getFragmentsByteRange } from './segments/fragment-info';

/** Describes what one request for segments fetches. */
export class SegmentRequestInfo {
  urlFallback: MediaUrlFallback;
  readonly range: ByteRange | null;
  /** For requests of the newest media: how many segments behind the live head it may begin; NaN when unset. */
  headm = Number.NaN;
  /**
   * For requests of the live head: how many milliseconds the server may gather data before it answers; NaN when unset.
   */
  mffa = Number.NaN;
  /** Which URL to use: true the fallback, false the primary. If null, recent failures of the hosts decide. */
  hostChoice: boolean | null = null;
  /** Id that the server gave in a redirect. All further tries send it. */
  requestId = '';

  /**
   * `fragments` are pieces of one stream in byte order. `urlText` is an absolute URL, or key/value path pairs with an
   * optional query, which are added to the stream's URL. `range` is needed only if a segment is a part of the file at
   * `urlText`: pieces of the stream's own file know their range.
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
