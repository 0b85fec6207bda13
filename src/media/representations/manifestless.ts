import type { MediaFormat } from '../media-format';
import type { MediaUrl } from '../media-url';
import { SegmentRequestInfo } from '../segment-request-info';
import { FragmentInfo, FragmentType } from '../segments/fragment-info';
import { LiveSegmentIndex } from '../segments/live-segment-index';
import { SegmentListRepresentation } from './segment-list';

/** How many seconds viewers can seek back from the newest media, if the stream doesn't say. */
export const DEFAULT_DVR_DURATION = 14400;

/** A live stream without a list of segments. Its segments are requested by number, and contain their own times. */
export class ManifestlessRepresentation extends SegmentListRepresentation {
  declare readonly index: LiveSegmentIndex;

  constructor(
    mediaUrl: MediaUrl,
    info: MediaFormat,
    targetDuration: number,
    interpolate = false,
    maxDvrDuration = DEFAULT_DVR_DURATION,
  ) {
    const index = new LiveSegmentIndex(targetDuration, maxDvrDuration, interpolate);
    super(mediaUrl, info, '', null, index, index.targetDuration);
  }

  override isManifestless(): boolean {
    return true;
  }

  override end(): void {
    super.end();
    this.index.isOver = true;
  }

  /** Whether the broadcast is over. The last segment tells that, before the service does. */
  protected override hasEnded(): boolean {
    return this.index.isOver;
  }

  override canContinueAfter(fragment: FragmentInfo): boolean {
    const { index } = this;
    return (
      !index.isOver || (fragment.sequenceNumber <= index.getLastSegmentNumber() && super.canContinueAfter(fragment))
    );
  }

  /**
   * Returns a request that marks the segment at `time`. If `time` is infinite, returns a request for the newest
   * segment, whose number only the server knows.
   */
  override getRequestForTime(time: number, next = false): SegmentRequestInfo {
    return Number.isFinite(time)
      ? super.getRequestForTime(time, next)
      : this.buildUnlistedRequest(-1, 0, this.targetDuration, this.getExpectedLength());
  }

  override buildSegmentRequest(n: number, asMarker = false): SegmentRequestInfo {
    if (this.index.hasSegment(n)) return super.buildSegmentRequest(n, asMarker);
    return this.buildUnlistedRequest(n, this.index.getSegmentStartTime(n), 0, asMarker ? 0 : this.getExpectedLength());
  }

  private getExpectedLength(): number {
    return this.targetDuration * this.info.byteRate;
  }

  private buildUnlistedRequest(n: number, start: number, duration: number, length: number): SegmentRequestInfo {
    const fragment = new FragmentInfo(FragmentType.Media, this, null, n, start, duration, 0, length);
    return new SegmentRequestInfo([fragment], n < 0 ? '' : `sq/${n}`);
  }
}
