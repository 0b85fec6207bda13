import { findHighestReadableAncestor } from '../library/page-windows';
import type { MeasuredAd } from './measured-ad';
import type { Measurement } from './measurement';
import type { UpdateElement } from './measurement-pass';
import { getMeasurementTime } from './page-measures';
import type { Size } from './rectangles';

/** Additional sources that report what is visible on the page. */
export interface PageEnvironments {
  /** Starts the first source that works. Returns false if none does. */
  start(): boolean;
  attachElementObserver(ad: MeasuredAd): void;
  /** Measures an ad with the active source. Undefined if no source is active. */
  readonly update: UpdateElement | undefined;
  readonly viewportSize: Size | undefined;
}

/** Finds out, once for the page, how its ads can be measured. */
export class MethodSelection {
  environments: PageEnvironments | undefined;
  /** The window whose address is reported as that of the page. */
  pageWindow: Window = window;
  /** True if the document has no body yet, so that nothing can be measured. */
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
    if (this.environments?.start()) return;
    if (state.isInIframe && state.method !== 'exc') this.probeMeasurementMethods();
    else tracker.startTracker();
  }

  /**
   * Tries the browser's IntersectionObserver, the only method left if the page can't be read. If it fails, too, no ads
   * are measured.
   */
  probeMeasurementMethods(): void {
    const { state, tracker } = this.measurement;
    if (this.probeIntersectionObserver()) {
      state.method = 'nio';
      tracker.startTracker();
      return;
    }
    tracker.timer.stop();
    tracker.isDone = true;
    state.obstacle = 'i';
  }

  private probeIntersectionObserver(): boolean {
    const { state, tracker } = this.measurement;
    if (state.flags.getFlagValue('nio_mode') || !('IntersectionObserver' in window)) return false;
    return tracker.allTracked().filter(({ observation }) => observation.startElementObservation('nio')).length > 0;
  }
}
