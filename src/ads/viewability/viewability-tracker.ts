import { Disposable } from '../../base/events/disposable';
import { AnimationFrameTimer } from '../../base/timing/animation-frame-timer';
import { Throttle } from '../../base/timing/call-limits';
import { OneShotTimer } from '../../base/timing/timers';
import { runGuarded } from '../library/shared-reporting';
import { ElementKind, type MeasuredAd } from './measured-ad';
import type { Measurement } from './measurement';
import { getMeasurementTime, getPageVisibilityCode, getVisibilityEventName } from './page-measures';
import { DENSE_TIMER, type ViewabilityState } from './viewability-state';

const TIMER_ERROR = 143;
const VISIBILITY_ERROR = 142;
const WINDOW_EVENT_INTERVAL = 100;

/**
 * Returns the milliseconds until the ads are measured again: 200 in the mode `DENSE_TIMER`. In other modes, up to 500
 * at first and after an ad's start, 1000 later.
 */
export function measurementPeriod(state: ViewabilityState, now = getMeasurementTime()): number {
  if (state.timerMode === DENSE_TIMER) return 200;
  const getAge = (since: number) => (since === -1 ? -1 : now - since);
  const sinceVisible = state.isPageSeenVisible ? getAge(state.visibleSince) : -1;
  const sinceInit = getAge(state.initTime);
  const sinceStart = getAge(state.measurementStart);
  if (sinceStart > 1500 && sinceStart < 4000) return 500;
  const age = sinceVisible === -1 ? sinceInit : Math.min(sinceInit, sinceVisible);
  return age < 2000 ? 250 : age < 4000 ? 500 : 1000;
}

/** Keeps the list of a page's ads, and has them measured regularly. Listens to the page only while there are ads. */
export class ViewabilityTracker {
  private tracked: readonly MeasuredAd[] = [];
  /** True if nothing can be measured, at least until the next ad starts. */
  isDone = false;
  passCount = 0;
  /** Milliseconds that all measurements took in total. */
  passTimeTotal = 0;
  /** Milliseconds that the preparations for the first measurement took. */
  initializationTime = -1;
  readonly timer = new OneShotTimer(() => runGuarded(TIMER_ERROR, () => this.measureAll()));
  private listening: Disposable | undefined;

  constructor(private readonly measurement: Measurement) {}

  // The ads

  allTracked(): readonly MeasuredAd[] {
    return this.tracked;
  }

  hasOverlays(): boolean {
    return this.tracked.some(({ kind }) => kind === ElementKind.Overlay);
  }

  find(test: (ad: MeasuredAd) => boolean): MeasuredAd | undefined {
    return this.tracked.find(test);
  }

  add(ad: MeasuredAd): void {
    this.tracked = [...this.tracked, ad];
  }

  /** Stops measuring this ad. If it was the last one, the tracker stops. */
  removeTrackedElement(ad: MeasuredAd): void {
    ad.detachElementObserver();
    this.tracked = this.tracked.filter((other) => other !== ad);
    if (this.tracked.length === 0) this.stop();
  }

  reset(): void {
    for (const ad of this.tracked) this.removeTrackedElement(ad);
  }

  // When the ads are measured

  startTracker(): void {
    if (this.listening || this.tracked.length === 0) return;
    const { method } = this.measurement.state;
    const listening = new Disposable();
    this.listening = listening;
    // These two methods use an IntersectionObserver, which reports scrolling and resizing itself. All others need the
    // window's events.
    if (method !== 'nio' && method !== 'aio') {
      listening.registerDisposable(listenToWindow('scroll', () => this.measureAll()));
      listening.registerDisposable(listenToWindow('resize', () => this.onResize()));
    }
    const visibilityEvent = getVisibilityEventName();
    if (visibilityEvent) {
      const onChange = () => runGuarded(VISIBILITY_ERROR, () => this.onVisibilityChange());
      document.addEventListener(visibilityEvent, onChange);
      listening.addDisposeCallback(() => document.removeEventListener(visibilityEvent, onChange));
    }
    this.onVisibilityChange();
  }

  stop(): void {
    this.timer.stop();
    this.listening?.dispose();
    this.listening = undefined;
  }

  scheduleNextPass(): void {
    if (this.tracked.length > 0) this.timer.start(measurementPeriod(this.measurement.state));
  }

  countPass(duration: number): void {
    this.passCount++;
    this.passTimeTotal += duration;
  }

  /** Measures all ads. May also run after the page was hidden, if a timer or a scroll event is late. */
  private measureAll(): void {
    this.measurement.pass.runMeasurementPass(this.tracked);
  }

  private onResize(): void {
    this.measurement.geometry.updateViewportMetrics(false);
    this.measureAll();
  }

  /**
   * Returns whether the page is visible. With a fullscreen ad it always counts as visible, whatever the browser
   * reports.
   */
  isPageVisible(): boolean {
    return this.tracked.some(({ isFullscreen }) => isFullscreen) || getPageVisibilityCode() <= 1;
  }

  onVisibilityChange(): void {
    const { geometry, state } = this.measurement;
    const now = getMeasurementTime();
    const isVisible = this.isPageVisible();
    if (isVisible) {
      if (!state.isPageSeenVisible) {
        state.visibleSince = now;
        for (const ad of this.tracked) ad.stats.hiddenTime = ad.getHiddenTime(now);
      }
      state.isPageSeenVisible = true;
      geometry.updateViewportMetrics(true);
    } else {
      state.isPageSeenVisible = false;
      state.hiddenSince = now;
      for (const ad of this.tracked) if (ad.isMeasuring) ad.stats.hiddenSince = now;
    }
    this.measureAll();
  }
}

/**
 * Listens to an event of the window. Runs the callback after the browser has drawn the change, and only once for
 * several quick events.
 */
function listenToWindow(type: string, callback: () => void): Disposable {
  const listening = new Disposable();
  const task = listening.registerDisposable(new OneShotTimer(() => runGuarded(TIMER_ERROR, callback)));
  const frame = listening.registerDisposable(new AnimationFrameTimer(() => task.start(0)));
  const throttle = listening.registerDisposable(new Throttle(() => frame.startIfIdle(), WINDOW_EVENT_INTERVAL));
  const onEvent = () => throttle.fire();
  window.addEventListener(type, onEvent, { passive: true });
  listening.addDisposeCallback(() => window.removeEventListener(type, onEvent));
  return listening;
}
