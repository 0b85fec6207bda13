import type { MediaUrlFallback } from './media-url-fallback';
import { ByteRange, byteRangeFromLength } from './segments/byte-range';
import { type FragmentInfo, FragmentType, getFragmentsByteRange } from './segments/fragment-info';

/** Describes what one request for media loads. */
export class SegmentRequestInfo {
  urlFallback: MediaUrlFallback;
  readonly range: ByteRange | null;
  /** For requests of the newest media: the answer may begin this many segments before the newest one. NaN if unset. */
  headm = Number.NaN;
  /**
   * For requests of the newest segment: the server may gather data for this many milliseconds before it answers. NaN if
   * unset.
   */
  mffa = Number.NaN;
  /**
   * Which address to use: true for the fallback, false for the primary one. If this is null, recent failures of the
   * hosts decide.
   */
  hostChoice: boolean | null = null;
  /** Id that the server has sent with a redirect. If the request is repeated, the id is sent back. */
  requestId = '';

  /**
   * `fragments` are pieces of one stream, in the order of their bytes. `urlText` is a complete address, or path
   * parameters and an optional query, which are added to the stream's address. `range` is only needed if a segment is a
   * part of the file at `urlText`: pieces of the stream's own file know their range.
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
