import { isBrowserVersionAtLeast, isInternetExplorer } from '../../base/page/platform-tests';
import { findHighestReadableAncestor } from '../library/page-windows';
import type { Measurement } from './measurement';
import {
  CompositeEnvironmentProvider,
  type EnvironmentListener,
  type EnvironmentProvider,
  EnvironmentState,
  IntersectionObserverProvider,
  type MeasurementEnvironment,
  type PageSample,
} from './measurement-environments';
import { getMeasurementTime } from './page-measures';
import { getStaticFrameMonitor } from './static-frame-monitor';

/** Finds out, once for the page, how its ads can be measured. */
export class MethodSelection implements EnvironmentListener {
  /** The environment that measures the ads, if one does. */
  provider: EnvironmentProvider | undefined;
  /** For what is told of the page. */
  pageWindow: Window = window;
  /** The document isn't there yet. */
  isPageUnusable = false;
  isInitialized = false;

  constructor(private readonly measurement: Measurement) {}

  initializeMeasurement(): void {
    if (this.isInitialized) return;
    this.isInitialized = true;
    try {
      this.initialize();
    } catch (error) {
      this.measurement.tracker.reset();
      throw error;
    }
  }

  private initialize(): void {
    const { geometry, state, tracker } = this.measurement;
    const started = getMeasurementTime();
    state.initTime = started;
    this.pageWindow = findHighestReadableAncestor(window).window;
    geometry.updateViewportMetrics(false);
    state.screenSize = { width: screen.width, height: screen.height };
    if (state.method === 'nis' || state.method === 'gsv') return;
    this.isPageUnusable = !document.body?.getBoundingClientRect;
    if (this.isPageUnusable) return;
    tracker.initializationTime = getMeasurementTime() - started;
    if (this.chooseEnvironment()) {
      this.provider?.environment.listeners.add(this);
      if (!tracker.isDone) tracker.startTracker();
    } else if (state.isInIframe && state.method !== 'exc') {
      if (state.isFrameDataMode && !state.flags.getFlagValue('osd')) this.startFrameMonitor();
      else this.probeMeasurementMethods();
    } else {
      tracker.startTracker();
    }
  }

  private startFrameMonitor(): void {
    const monitor = getStaticFrameMonitor(this.measurement.state);
    monitor.listeners.add(this);
    monitor.initialize();
  }

  /** The first candidate that can start. */
  private chooseEnvironment(): boolean {
    const forget = () => {
      this.provider = undefined;
    };
    this.provider = this.listEnvironmentCandidates().find(
      (candidate) => candidate.isAvailable() && candidate.init(forget),
    );
    return this.provider !== undefined;
  }

  private listEnvironmentCandidates(): EnvironmentProvider[] {
    const { state } = this.measurement;
    const { flags, isFrameDataMode, isInIframe, method } = state;
    const usesMonitor = flags.getFlagValue('osd') && isInIframe && isFrameDataMode && method !== 'exc';
    if (usesMonitor) state.isFrameDataMode = false;
    return [
      new IntersectionObserverProvider(state),
      new CompositeEnvironmentProvider(usesMonitor ? [getStaticFrameMonitor(state)] : []),
    ];
  }

  /** Where no environment helps: the first method that works. */
  private probeMeasurementMethods(): void {
    const { state, tracker } = this.measurement;
    if (this.probeIntersectionObserver()) state.method = 'nio';
    else if (isInternetExplorer() && isBrowserVersionAtLeast(8)) state.method = 'iem';
    else {
      tracker.timer.stop();
      tracker.isDone = true;
      state.obstacle = 'i';
      return;
    }
    tracker.startTracker();
  }

  private probeIntersectionObserver(): boolean {
    const { state, tracker } = this.measurement;
    if (state.flags.getFlagValue('nio_mode') || !('IntersectionObserver' in window)) return false;
    return tracker.allTracked().filter(({ observation }) => observation.startElementObservation('nio')).length > 0;
  }

  // The environment that was chosen

  onEnvironmentStateChange(environment: MeasurementEnvironment): void {
    const { state, tracker } = this.measurement;
    if (environment.getState() === EnvironmentState.Failed) {
      state.isFrameDataMode = false;
      environment.listeners.delete(this);
      this.probeMeasurementMethods();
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
