/*
 * Connects the chosen page data source to the ad measurement. `start()` takes the first provider
 * that can start, or else may listen to the static frame monitor directly. With a provider,
 * `attachElementObserver()` gives an ad its observer, and `update` reads that observer on each
 * measurement. When the listened-to environment fails, control goes to
 * `probeMeasurementMethods()`.
 */
import { getTopReachableWindow } from '../../library/page-windows';
import type { MeasuredAd } from '../measured-ad';
import type { Measurement } from '../measurement';
import type { UpdateElement } from '../measurement-pass';
import type { PageEnvironments } from '../method-selection';
import { getRectSize, type Size } from '../rectangles';
import { ElementObserver } from './element-observers';
import {
  CompositeEnvironmentProvider,
  type EnvironmentListener,
  type EnvironmentProvider,
  EnvironmentState,
  IntersectionObserverProvider,
  type MeasurementEnvironment,
  type PageSample,
} from './measurement-environments';
import { getStaticFrameMonitor } from './static-frame-monitor';

/** Chooses the source that reports what the page shows. If that source fails, the default methods take over. */
export class EnvironmentChooser implements PageEnvironments, EnvironmentListener {
  /**
   * While this is undefined, `update` and `viewportSize` are undefined too, and
   * `attachElementObserver()` leaves an ad without a source.
   */
  private provider: EnvironmentProvider | undefined;

  constructor(private readonly measurement: Measurement) {}

  start(): boolean {
    const { state, tracker } = this.measurement;
    if (this.chooseEnvironment()) {
      this.provider?.environment.listeners.add(this);
      if (!tracker.isDone) tracker.startTracker();
      return true;
    }
    const { flags, isFrameDataMode, isInIframe, method } = state;
    // Without a provider, the frame monitor is used just for an iframe in frame data mode with the
    // `osd` flag off. With the flag on, it was already among the candidates.
    if (!isInIframe || method === 'exc' || !isFrameDataMode || flags.getFlagValue('osd')) return false;
    const monitor = getStaticFrameMonitor(state);
    // Listening starts before `initialize()`, so that state changes during it aren't missed. The
    // tracker starts later, when the monitor reports `Ready`.
    monitor.listeners.add(this);
    monitor.initialize();
    return true;
  }

  /** Chooses the first source that can start. Returns false if there is none. */
  private chooseEnvironment(): boolean {
    const forget = () => {
      this.provider = undefined;
    };
    // `find` stops at the first success, so later candidates aren't initialized.
    this.provider = this.listEnvironmentCandidates().find(
      (candidate) => candidate.isAvailable() && candidate.init(forget),
    );
    return this.provider !== undefined;
  }

  private listEnvironmentCandidates(): EnvironmentProvider[] {
    const { state } = this.measurement;
    const { flags, isFrameDataMode, isInIframe, method } = state;
    const usesMonitor = flags.getFlagValue('osd') && isInIframe && isFrameDataMode && method !== 'exc';
    // This changes the shared state: with frame data mode off, `onEnvironmentData()` no longer
    // copies viewports into it.
    if (usesMonitor) state.isFrameDataMode = false;
    return [
      new IntersectionObserverProvider(state),
      new CompositeEnvironmentProvider(usesMonitor ? [getStaticFrameMonitor(state)] : []),
    ];
  }

  get update(): UpdateElement | undefined {
    return this.provider && updateFromObserver;
  }

  get viewportSize(): Size | undefined {
    return this.provider?.environment.sample.viewportSize;
  }

  attachElementObserver(ad: MeasuredAd): void {
    ad.source?.dispose();
    const observer = this.provider?.create(ad);
    // The source is set before observing starts, because `startObserving()` can fail the
    // environment immediately.
    ad.source = observer;
    observer?.startObserving();
  }

  // Events of the chosen environment

  onEnvironmentStateChange(environment: MeasurementEnvironment): void {
    const { methods, state, tracker } = this.measurement;
    if (environment.getState() === EnvironmentState.Failed) {
      state.isFrameDataMode = false;
      // Unsubscribes before the default methods are probed, so further changes of the failed
      // environment don't arrive here.
      environment.listeners.delete(this);
      methods.probeMeasurementMethods();
    } else if (environment.getState() === EnvironmentState.Ready && state.isFrameDataMode) {
      tracker.startTracker();
    }
  }

  onEnvironmentData({ viewport, viewportSize }: PageSample): void {
    const { state } = this.measurement;
    if (!state.isFrameDataMode) return;
    state.viewportSize = viewportSize;
    state.frameViewport = viewport;
  }
}

const updateFromObserver: UpdateElement = (ad, { measurement, now, isHidden }) => {
  // Skips ads whose source is missing or of another kind, such as external measurements.
  if (!(ad.source instanceof ElementObserver)) return;
  ad.computePosition(getTopReachableWindow(), !measurement.state.isInIframe);
  const { exposure, isOwnMeasure, page, screenShare } = ad.source.refreshSample();
  if (page.viewport) ad.viewportSize = getRectSize(page.viewport);
  // A sample that the observer measured itself counts even if the page's viewport is unknown.
  const isMeasurable = isOwnMeasure || page.viewport !== undefined;
  ad.updateExposure({ viewport: exposure, now, isHidden, isConservative: true, isMeasurable, screenShare });
};
