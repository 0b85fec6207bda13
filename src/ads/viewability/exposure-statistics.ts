import { type ExposureState, isAudible, isVisible, type VideoExposureState } from './exposure-states';
import { ThresholdTimer, ThresholdTimerSet } from './threshold-timers';

const screenShares = [1, 0.9, 0.8, 0.7, 0.6, 0.5, 0.4, 0.3, 0.2, 0.1, 0];

/** The lowest and the highest of some values; -1 before the first. */
class ValueRange {
  minimum = -1;
  maximum = -1;

  addMinimum(value: number): void {
    this.minimum = this.minimum === -1 ? value : Math.min(this.minimum, value);
  }

  addMaximum(value: number): void {
    this.maximum = Math.max(this.maximum, value);
  }
}

/** Measures for how long an element was visible. Each update adds the time since the last one. */
export class ExposureStats<State extends ExposureState = ExposureState> {
  readonly exposureTimers = new ThresholdTimerSet();
  readonly screenShareTimers = new ThresholdTimerSet(screenShares);
  readonly viewableTimer = new ThresholdTimer();
  readonly exposure = new ValueRange();
  /** Milliseconds without interruption that count as a view. */
  protected readonly viewableThreshold: number = 1000;

  /**
   * Adds the `delta` milliseconds since the last update. They count for the previous state or, if `wasVisible`, with
   * the lower values of both states.
   */
  update(delta: number, next: State, previous: State, wasVisible: boolean, isMeasurable: boolean): void {
    const { exposure, hidden, screenShare } = next;
    this.exposure.addMinimum(exposure);
    if (isMeasurable) this.exposure.addMaximum(exposure);
    this.screenShareTimers.update(screenShare, previous.screenShare, hidden, delta, wasVisible);
    this.exposureTimers.update(exposure, previous.exposure, hidden, delta, wasVisible);
    const isOn = isVisible(previous) && (!wasVisible || isVisible(next));
    this.viewableTimer.update(isOn, delta, !isVisible(next) || hidden);
  }

  isViewable(): boolean {
    return this.viewableTimer.longestRun >= this.viewableThreshold;
  }
}

/** One bit for each of a video's first 32 seconds. It is set if a condition was true at every check in that second. */
class SecondBitmap {
  seen = 0;
  private value = 0;

  update(second: number, holds: boolean): void {
    if (second >= 32) return;
    const bit = 1 << second;
    if (!(this.seen & bit) && holds) this.value |= bit;
    if (!holds) this.value &= ~bit;
    this.seen |= bit;
  }

  getValue(): number {
    return this.value >>> 0;
  }

  getSeen(): number {
    return this.seen >>> 0;
  }
}

/** Measures for how long an ad was visible and audible. */
export class ViewabilityStats extends ExposureStats<VideoExposureState> {
  readonly measuredTimer = new ThresholdTimer();
  readonly audibleTimer = new ThresholdTimer();
  readonly audibleUnseenTimer = new ThresholdTimer();
  readonly fullscreenTimer = new ThresholdTimer();
  readonly audibleExposureTimers = new ThresholdTimerSet();
  readonly volume = new ValueRange();
  readonly visibleSeconds = new SecondBitmap();
  readonly fullyVisibleSeconds = new SecondBitmap();
  readonly audibleSeconds = new SecondBitmap();
  visibleSinceReport = 0;
  audibleVisibleSinceReport = 0;
  /** Milliseconds for which the page was hidden while the ad played, until it last became visible again. */
  hiddenTime = 0;
  hiddenSince = -1;
  protected override readonly viewableThreshold: number = 2000;

  override update(
    delta: number,
    next: VideoExposureState,
    previous: VideoExposureState,
    wasVisible: boolean,
    isMeasurable: boolean,
  ): void {
    if (next.paused) return;
    super.update(delta, next, previous, wasVisible, isMeasurable);
    const wasAudible = isAudible(previous) && isAudible(next);
    const wasSeen = isVisible(previous) && (!wasVisible || isVisible(next));
    if (next.volume !== undefined) {
      this.volume.addMinimum(next.volume);
      this.volume.addMaximum(next.volume);
    }
    if (wasSeen) this.visibleSinceReport += delta;
    if (wasSeen && wasAudible) this.audibleVisibleSinceReport += delta;
    this.audibleExposureTimers.update(next.exposure, previous.exposure, next.hidden, delta, wasVisible, wasAudible);
    this.measuredTimer.update(true, delta);
    this.audibleTimer.update(wasAudible, delta);
    this.fullscreenTimer.update(previous.fullscreen, delta);
    this.audibleUnseenTimer.update(wasAudible && !wasSeen, delta);
    if (next.mediaTime >= 0) this.recordSecond(Math.floor(next.mediaTime / 1000), next);
  }

  private recordSecond(second: number, state: VideoExposureState): void {
    this.visibleSeconds.update(second, isVisible(state));
    this.fullyVisibleSeconds.update(second, state.exposure >= 1);
    this.audibleSeconds.update(second, isAudible(state));
  }

  /** Returns for how many milliseconds the page was hidden. If it is hidden now, the current period is included. */
  getHiddenTime(now: number, isHiddenNow: boolean): number {
    return this.hiddenTime + (isHiddenNow && this.hiddenSince !== -1 ? now - this.hiddenSince : 0);
  }

  /** Resets the times that are counted from one report to the next. */
  resetSinceReport(): void {
    this.exposureTimers.resetSinceReport();
    this.audibleExposureTimers.resetSinceReport();
    for (const timer of [this.measuredTimer, this.audibleTimer, this.fullscreenTimer]) timer.sinceReport = 0;
  }

  resetVisibleSinceReport(): void {
    this.visibleSinceReport = 0;
    this.audibleVisibleSinceReport = 0;
  }
}
