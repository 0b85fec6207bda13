import { EventPublisher } from '../../base/events/event-publisher';
import { formatErrorDetails } from '../../base/logging/error-with-details';
import { nowMs } from '../../base/page/page-clock';
import type { Representation } from '../../media/representations/representation';
import type { FragmentInfo } from '../../media/segments/fragment-info';
import type { LiveSegmentMetadata } from '../../media/segments/live-metadata';
import { LiveSegmentIndex } from '../../media/segments/live-segment-index';
import type { BandwidthEstimator } from '../bandwidth/bandwidth-estimator';
import type { EwmaEstimator } from '../bandwidth/ewma-estimator';
import type { LoaderPolicy } from '../loader-policy';
import type { SegmentRequest } from '../requests/segment-request';

interface TrackedSegment {
  readonly request: SegmentRequest;
  readonly metadata: LiveSegmentMetadata;
  readonly fragment: FragmentInfo;
}

/** Whether the player seeks into the newest segment, and if not, why. The letters appear only in reports. */
type Verdict = 's' | 'n' | 'y' | 't' | 'ns';

const getClockSeconds = () => nowMs() / 1000;
const toMsText = (seconds: number) => Math.round(seconds * 1000).toString();

/**
 * Lets a live stream play within its newest segment while that is still being made. Chooses where to seek: to the
 * wanted distance behind the broadcast or, if the segment arrives slowly, to what has arrived.
 */
export class SubsegmentReadahead extends EventPublisher<{ ctmp: [key: string, value: string, once: boolean] }> {
  allowableDriftSeconds = Number.NaN;
  /**
   * Sent with requests for the newest live segment: for how long the server may gather data before it answers. NaN
   * leaves that to the server.
   */
  mffaMs = Number.NaN;
  // The next two are times of the clock, in seconds; NaN while no segment is being followed.
  trackingStart = Number.NaN;
  lastCheckTime = Number.NaN;
  timedOut = false;
  private tracked: TrackedSegment | null = null;
  private lastBufferedEnd = Number.NaN;
  /** Media time to which the player should seek; NaN while none is chosen. */
  private target = Number.NaN;

  constructor(
    private readonly policy: LoaderPolicy,
    private readonly bandwidthEstimator: BandwidthEstimator,
    private readonly headLagEstimator: EwmaEstimator,
    private readonly canServeTime: (time: number, strict: boolean) => boolean,
  ) {
    super();
  }

  /** Sets for how long the server may gather data before it answers: the faster the network, the longer. */
  setSubsegmentRepresentation({ info, index }: Representation): void {
    if (!this.policy.subsegmentMffa) return;
    const { subsegmentTargetBufferHealth, subsegmentTimeoutSeconds } = this.policy;
    const speed = Math.max(1, this.bandwidthEstimator.getPredictedByteRate() / info.byteRate);
    const segmentSeconds = index instanceof LiveSegmentIndex ? index.targetDuration : 0;
    const seconds = Math.max(
      ((speed - 1) * segmentSeconds + subsegmentTargetBufferHealth) / speed,
      segmentSeconds - subsegmentTimeoutSeconds,
    );
    this.mffaMs = info.byteRate > 0 ? Math.round(1000 * seconds) : Number.NaN;
  }

  isTracking(): boolean {
    return !!this.tracked;
  }

  startTracking(request: SegmentRequest, metadata: LiveSegmentMetadata, fragment: FragmentInfo): void {
    this.tracked = { request, metadata, fragment };
    this.trackingStart = this.lastCheckTime = getClockSeconds();
    this.lastBufferedEnd = fragment.startTime;
  }

  private stopTracking(): void {
    this.tracked = null;
    this.trackingStart = this.lastCheckTime = this.lastBufferedEnd = this.target = Number.NaN;
    this.timedOut = false;
  }

  /**
   * Returns the time to seek to, or NaN if the player shouldn't seek now. `bufferedEnd` is the end of the buffered
   * video, NaN if there is none.
   */
  checkSubsegmentProgress(bufferedEnd: number): number {
    const { tracked } = this;
    if (!tracked) return Number.NaN;
    const now = getClockSeconds();
    const isDue = now - this.lastCheckTime >= this.policy.subsegmentLoadSpeedCheckInterval;
    const isSlow = isDue && this.isSlow(now, bufferedEnd);
    const isTimeout = !this.timedOut && now - this.trackingStart >= this.policy.subsegmentTimeoutSeconds;
    if (!isDue && !isTimeout && this.lacksBufferBeyondTarget(bufferedEnd)) return Number.NaN;
    this.timedOut ||= isTimeout;

    this.target = this.chooseTarget(tracked, Date.now() / 1000, bufferedEnd, isSlow);
    if (Number.isNaN(this.target)) {
      if (isSlow) this.report(tracked, Number.NaN, 'n', bufferedEnd);
      this.stopTracking();
      return Number.NaN;
    }
    if (!isSlow && this.lacksBufferBeyondTarget(bufferedEnd)) {
      this.abandonIfUnservable(tracked, bufferedEnd);
      return Number.NaN;
    }
    return this.decide(tracked, bufferedEnd, isSlow);
  }

  private isSlow(now: number, bufferedEnd: number): boolean {
    const progress = bufferedEnd > this.lastBufferedEnd ? bufferedEnd - this.lastBufferedEnd : 0;
    const speed = progress / (now - this.lastCheckTime);
    if (progress) this.lastBufferedEnd = bufferedEnd;
    this.lastCheckTime = now;
    return speed < this.policy.subsegmentMinLoadSpeed;
  }

  /**
   * Returns the media time at the wanted distance from the newest part of the live stream. If the segment arrives
   * slowly, that time is at most the end of what has arrived.
   */
  private chooseTarget(
    { metadata, fragment }: TrackedSegment,
    now: number,
    bufferedEnd: number,
    isSlow: boolean,
  ): number {
    const { subsegmentTargetBufferHealth, subsegmentMinBufferHealthOnTimeout, subsegmentSeekLatencyFudge } =
      this.policy;
    const secondsSinceStart = now - this.getHeadLag() - metadata.firstFrameTime;
    const ideal = fragment.startTime + secondsSinceStart - subsegmentTargetBufferHealth;
    const arrived = bufferedEnd - subsegmentMinBufferHealthOnTimeout;
    let target = ideal;
    if (isSlow) {
      target = Math.min(ideal, arrived);
    } else if (this.timedOut) {
      target = ideal + subsegmentTargetBufferHealth - this.allowableDriftSeconds + subsegmentSeekLatencyFudge;
      if (!Number.isNaN(bufferedEnd)) target = Math.max(target, Math.min(ideal, arrived));
    }
    return Math.max(target, fragment.startTime);
  }

  private decide(tracked: TrackedSegment, bufferedEnd: number, isSlow: boolean): number {
    const { target } = this;
    if (target <= tracked.fragment.startTime) {
      this.finish(tracked, Number.NaN, 'y', bufferedEnd);
      return Number.NaN;
    }
    if (!this.canServeTime(target, false)) {
      if (!this.abandonIfUnservable(tracked, bufferedEnd) && isSlow) {
        this.finish(tracked, Number.NaN, 't', bufferedEnd);
      }
      return Number.NaN;
    }
    this.finish(tracked, target, 's', bufferedEnd);
    return target;
  }

  private lacksBufferBeyondTarget(bufferedEnd: number): boolean {
    if (Number.isNaN(bufferedEnd)) return true;
    const { subsegmentMinBufferHealthOnTimeout, subsegmentMinBufferHealth } = this.policy;
    return bufferedEnd < this.target + (this.timedOut ? subsegmentMinBufferHealthOnTimeout : subsegmentMinBufferHealth);
  }

  private abandonIfUnservable(tracked: TrackedSegment, bufferedEnd: number): boolean {
    if (this.canServeTime(this.target, true)) return false;
    this.finish(tracked, Number.NaN, 'ns', bufferedEnd);
    return true;
  }

  private finish(tracked: TrackedSegment, seekTime: number, verdict: Verdict, bufferedEnd: number): void {
    this.report(tracked, seekTime, verdict, bufferedEnd);
    this.stopTracking();
  }

  private getHeadLag(): number {
    return this.headLagEstimator.getEstimate() || 0;
  }

  private report(
    { request, metadata, fragment }: TrackedSegment,
    seekTime: number,
    verdict: Verdict,
    bufferedEnd: number,
  ): void {
    const details: Record<string, string> = {
      ...request.getRequestDebugInfo(),
      ssr_sk: toMsText(seekTime),
      ssr_t: toMsText(this.target),
      ssr_r: verdict,
      ssr_st: toMsText(this.trackingStart),
      ssr_n: toMsText(getClockSeconds()),
      ssr_f: toMsText(metadata.firstFrameTime),
      ssr_fa: this.timedOut ? '1' : '0',
      ssr_o: toMsText(this.getHeadLag()),
      ssr_v: toMsText(bufferedEnd),
    };
    const { index } = fragment.stream;
    if (index instanceof LiveSegmentIndex && index.hasSegment(fragment.sequenceNumber)) {
      details.ssr_ist = toMsText(index.getSegmentStartTime(fragment.sequenceNumber));
      details.ssr_id = toMsText(index.getDuration(fragment.sequenceNumber));
    }
    this.publish('ctmp', 'ssr', formatErrorDetails(details), false);
  }
}
