import type { MediaFormat } from '../media-format';
import type { MediaUrl } from '../media-url';
import { SegmentRequestInfo } from '../segment-request-info';
import type { ByteRange } from '../segments/byte-range';
import { FragmentInfo, FragmentType } from '../segments/fragment-info';
import type { MediaChunk } from '../segments/media-chunk';
import type { SegmentRecord } from '../segments/segment-index';
import { SegmentListIndex } from '../segments/segment-list-index';
import { Representation } from './representation';

/** How many bytes a segment is assumed to have if the format's bitrate is unknown. */
const DEFAULT_SEGMENT_BYTES = 1000;

/** A stream whose segments are requested by number, each as a whole. */
export abstract class NumberedRepresentation extends Representation {
  abstract override readonly index: SegmentListIndex;

  /**
   * Returns a request for segment `n`. With `asMarker`, the request only marks the segment's start, and loads nothing.
   */
  abstract buildSegmentRequest(n: number, asMarker?: boolean): SegmentRequestInfo;

  isRangeIndexed(): boolean {
    return false;
  }

  isManifestless(): boolean {
    return false;
  }

  canContinueAfter(fragment: FragmentInfo): boolean {
    const next = fragment.sequenceNumber + 1;
    return (
      fragment.length === 0 || (this.index.getLastSegmentNumber() >= next && this.index.getFirstSegmentNumber() <= next)
    );
  }

  getContinuationRequest(): null {
    return null;
  }

  getNextRequest(fragment: FragmentInfo): SegmentRequestInfo {
    return this.buildSegmentRequest(fragment.sequenceNumber + (fragment.endsSegment ? 1 : 0));
  }

  getRequestForTime(time: number, next = false): SegmentRequestInfo {
    const n = this.index.getSegmentNumberAt(time);
    return this.buildSegmentRequest(next ? Math.min(this.index.getLastSegmentNumber(), n + 1) : n, true);
  }

  areHeaderRangesAdjacent(): boolean {
    return false;
  }

  /** Returns the request for a segment that the index lists. */
  protected buildListedRequest(
    n: number,
    length: number,
    duration: number,
    isLast: boolean,
    range: ByteRange | null = null,
  ): SegmentRequestInfo {
    const start = this.index.getSegmentStartTime(n);
    const fragment = new FragmentInfo(FragmentType.Media, this, null, n, start, duration, 0, length, isLast);
    return new SegmentRequestInfo([fragment], this.index.getSourceUrl(n), range);
  }
}

/** A stream whose manifest lists its segments, or has a template for their addresses. */
export class SegmentListRepresentation extends NumberedRepresentation {
  readonly index: SegmentListIndex;
  /** Whether further segments may be added. */
  isLive = true;
  /** Whether each segment contains the headers itself, so that there is no separate init segment. */
  readonly selfInitializing: boolean;

  /**
   * `initSourceUrl` is the end of the init segment's address. It is empty if the init segment is at `initRange`, or if
   * there is none.
   */
  constructor(
    mediaUrl: MediaUrl,
    info: MediaFormat,
    public initSourceUrl: string,
    initRange: ByteRange | null = null,
    index = new SegmentListIndex(),
    readonly targetDuration = 0,
  ) {
    super(mediaUrl, info, initRange);
    this.index = index;
    this.selfInitializing = !initSourceUrl && !initRange;
    this.headersRequested = this.selfInitializing;
  }

  /** Adds the segments of a refreshed manifest, and removes those that the server no longer has. */
  update(records: readonly SegmentRecord[], isLive: boolean, earliestSequenceNumber: number): void {
    this.index.appendSegments(records);
    this.index.pruneSegmentsBefore(earliestSequenceNumber);
    this.isLive = isLive;
  }

  /** Marks the list of segments as complete. */
  end(): void {
    this.isLive = false;
  }

  override isInitialized(): boolean {
    return this.selfInitializing || super.isInitialized();
  }

  /**
   * Whether the stream ends with this piece. Also looks at the list of segments: the piece may have been requested
   * before its segment was known to be the last.
   */
  override isEndOfStream(fragment: FragmentInfo): boolean {
    const { endsSegment, sequenceNumber } = fragment;
    const last = Math.max(this.index.getLastSegmentNumber(), 0);
    const isPast = sequenceNumber + (endsSegment ? 1 : 0) > last;
    return super.isEndOfStream(fragment) || (isPast && this.hasEnded());
  }

  protected hasEnded(): boolean {
    return !this.isLive;
  }

  override hasNoInitSegment(): boolean {
    return this.selfInitializing;
  }

  getHeaderRequests(): SegmentRequestInfo[] {
    if (this.selfInitializing) return [];
    return [new SegmentRequestInfo([new FragmentInfo(FragmentType.Init, this, this.initRange)], this.initSourceUrl)];
  }

  override processHeaderChunk(chunk: MediaChunk): void {
    this.initData = chunk.buffer;
  }

  getHeaderByteCount(): number {
    return (!this.selfInitializing && this.initRange?.length) || 0;
  }

  buildSegmentRequest(n: number, asMarker = false): SegmentRequestInfo {
    if (asMarker) return this.buildListedRequest(n, 0, 0, false);
    const duration = this.index.getDuration(n);
    const range = this.index.getSegment(n)?.range;
    const estimate = this.info.byteRate > 0 ? this.info.byteRate * duration : DEFAULT_SEGMENT_BYTES;
    const length = range ? range.length : estimate;
    const isLast = n === this.index.getLastSegmentNumber() && !this.isLive && length > 0;
    return this.buildListedRequest(n, length, duration, isLast, range);
  }
}
