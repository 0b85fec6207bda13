/*
 * Measures how much of an element shows and keeps the result as a sample that is replaced as a
 * whole. The base class listens to a `MeasurementEnvironment` for page data and passes its
 * failures to the owner. One subclass compares rectangles whenever it is refreshed, the other
 * takes its values from the browser's IntersectionObserver. Callers create an observer, call
 * `startObserving()`, read through `refreshSample()` and end with `dispose()`.
 */
import { runGuarded } from '../../library/shared-reporting';
import { getScreenRect, type IntersectionEntry, toRect } from '../element-observation';
import { isOccluded } from '../occlusion';
import { getMeasurementTime } from '../page-measures';
import { areaRatio, emptyRect, findPagePosition, intersectRects, makeRect, type Rect, shiftRect } from '../rectangles';
import type { ReportRecord } from '../report-encoding';
import type { ElementSource, TrackedElement } from '../tracked-element';
import type { MeasurementEnvironment, PageSample } from './measurement-environments';

/** The latest measurement of an element. */
interface ElementSample {
  readonly page: PageSample;
  readonly position: Rect;
  /** The visible part, relative to the element's top left corner. */
  readonly visible: Rect;
  /**
   * The visible area divided by the element's area: a 300x250 element with 300x100 pixels in view
   * has 0.4.
   */
  readonly exposure: number;
  readonly viewportShare: number;
  readonly screenShare: number;
  /**
   * Geometry samples take over the time of the page data, while IntersectionObserver samples carry
   * the time at which they were handled or last confirmed.
   */
  readonly time: number;
  /** Whether this observer has measured the values itself. */
  readonly isOwnMeasure: boolean;
}

/**
 * Serves as the starting value and as the result for an element that is covered or has no viewport
 * to compare with.
 */
const unseen = { visible: emptyRect, exposure: 0, viewportShare: 0, screenShare: 0 };

type ObserverOwner = Pick<TrackedElement, 'element' | 'flags' | 'onFailure'>;

/** Measures one element, with the data of an "environment", a source that reports what the page shows. */
export abstract class ElementObserver implements ElementSource {
  protected sample: ElementSample;
  /** The source whose data on the page are used. Another source may take over. */
  protected active = this.environment;

  constructor(
    protected readonly owner: ObserverOwner,
    protected readonly environment: MeasurementEnvironment,
  ) {
    const page = environment.sample;
    this.sample = { ...unseen, page, position: emptyRect, time: page.time, isOwnMeasure: true };
    // The environment holds on to this observer from here on, until `dispose()` removes it.
    environment.listeners.add(this);
  }

  startObserving(): void {}
  stopObserving(): void {}

  /** Returns the element's latest measurement, with the current data of the page. */
  refreshSample(): ElementSample {
    // Swaps in the page data alone. Position, exposure and time stay as last measured, so
    // subclasses have to add their own update.
    this.sample = { ...this.sample, page: this.active.sample };
    return this.sample;
  }

  protected getMethodName(): string {
    return this.active.getMethodName();
  }

  getReportFields(): ReportRecord {
    // The environment's parameters come last, so an `avms` among them would replace the name set
    // here.
    return { avms: this.getMethodName() || 'geo', ...this.active.getParams() };
  }

  onEnvironmentStateChange(environment: MeasurementEnvironment): void {
    this.active = environment;
    // `hasFailed()` looks for a failure reason, so a state of `Failed` that was set without one
    // doesn't reach the owner.
    if (environment.hasFailed()) this.owner.onFailure(environment.getFailureReason());
  }

  onEnvironmentData(): void {
    // Runs the subclass's override, so new page data lead to a new geometry measurement at once.
    this.refreshSample();
  }

  dispose(): void {
    this.stopObserving();
    this.environment.listeners.delete(this);
  }
}

/** Compares the element's position with the visible part of the page. */
export class GeometryElementObserver extends ElementObserver {
  override refreshSample(): ElementSample {
    const page = this.active.sample;
    const { element } = this.owner;
    // Without an element, the ad is taken to fill its own window, from the top left corner. An
    // unknown window size gives an empty rectangle.
    const position = element
      ? findPagePosition(element, this.environment.window)
      : makeRect(0, 0, page.ownSize ?? { width: 0, height: 0 });
    this.sample = {
      ...this.measure(position, page.viewport),
      page,
      position,
      time: page.time === -1 ? getMeasurementTime() : page.time,
      isOwnMeasure: true,
    };
    return this.sample;
  }

  private measure(position: Rect, viewport: Rect | undefined): typeof unseen {
    if (!viewport) return unseen;
    const { element, flags } = this.owner;
    const visible = intersectRects(position, viewport);
    // Occlusion is all or nothing here: a covered element gets 0 for every share, even if part of
    // it lies in the viewport.
    if (isOccluded(visible, viewport, element, flags.getFlagValue('od') === 1)) return unseen;
    return {
      visible: shiftRect(visible, -position.left, -position.top),
      exposure: areaRatio(visible, position),
      viewportShare: areaRatio(visible, viewport),
      screenShare: areaRatio(visible, getScreenRect()),
    };
  }
}

const START_ERROR = 298;
const ENTRIES_ERROR = 299;
/**
 * The browser calls back when the visible share crosses one of these steps. A move from 0.3 to
 * 0.45 causes no callback.
 */
const thresholds = [0, 0.25, 0.5, 0.75, 1];

/** Measures an element with the browser's IntersectionObserver. */
export class IntersectionElementObserver extends ElementObserver {
  private observer: IntersectionObserver | undefined;
  private startTime: number | undefined;
  private firstCallbackTime: number | undefined;

  /** If `readsSynchronously`, each update also reads the entries that the browser hasn't delivered yet. */
  constructor(
    owner: ObserverOwner,
    environment: MeasurementEnvironment,
    private readonly readsSynchronously: boolean,
  ) {
    super(owner, environment);
  }

  override startObserving(): void {
    // A restart keeps the first start time, which the report sends as `niot_obs`.
    this.startTime ??= getMeasurementTime();
    const isStarted = runGuarded(START_ERROR, () => this.observe());
    // A missing element makes `observe()` return false and ends up here too. The failure goes to
    // all listeners of the environment, this observer included.
    if (!isStarted) this.environment.fail('msf');
  }

  private observe(): boolean {
    const { element } = this.owner;
    if (!element) return false;
    this.observer = new IntersectionObserver((entries) => this.onEntries(entries), { threshold: thresholds });
    this.observer.observe(element);
    // `takeRecords()` empties the browser's queue, so entries read here aren't delivered again to
    // the callback.
    if (this.readsSynchronously) this.onEntries(this.observer.takeRecords());
    return true;
  }

  private onEntries(entries: readonly IntersectionEntry[]): void {
    // Returns true for an empty list as well, so that finding no entries doesn't stop the
    // observer.
    const isHandled = runGuarded(ENTRIES_ERROR, () => {
      if (entries.length > 0) this.handleEntries(entries);
      return true;
    });
    if (!isHandled) this.stopObserving();
  }

  private handleEntries(entries: readonly IntersectionEntry[]): void {
    this.firstCallbackTime ??= getMeasurementTime();
    // `reduce` without a starting value needs at least one entry, which `onEntries()` ensures. On
    // equal times the later entry wins: of the times 10, 30 and 30, the third is taken.
    const latest = entries.reduce((best, entry) => (entry.time >= best.time ? entry : best));
    const position = toRect(latest.boundingClientRect);
    const shown = toRect(latest.intersectionRect);
    const page = this.active.sample;
    // Both rectangles are in client coordinates, so subtracting the element's corner makes
    // `visible` independent of scrolling.
    this.sample = {
      page,
      position,
      visible: shiftRect(shown, -position.left, -position.top),
      exposure: areaRatio(shown, position),
      viewportShare: page.viewport ? areaRatio(shown, page.viewport) : 0,
      screenShare: areaRatio(shown, getScreenRect()),
      time: getMeasurementTime(),
      isOwnMeasure: true,
    };
  }

  override refreshSample(): ElementSample {
    super.refreshSample();
    if (this.readsSynchronously) {
      // No waiting entries means that no threshold was crossed, so the old values still hold and
      // just their time is renewed. Without synchronous reads, the time stays that of the last
      // callback.
      const entries = this.observer?.takeRecords() ?? [];
      if (entries.length > 0) this.onEntries(entries);
      else this.sample = { ...this.sample, time: getMeasurementTime() };
    }
    return this.sample;
  }

  override stopObserving(): void {
    this.observer?.disconnect();
    this.observer = undefined;
  }

  protected override getMethodName(): string {
    return 'nio';
  }

  override getReportFields(): ReportRecord {
    return { ...super.getReportFields(), niot_obs: this.startTime, niot_cbk: this.firstCallbackTime };
  }
}
