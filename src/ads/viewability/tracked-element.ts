import { getTopReachableWindow } from '../library/page-windows';
import { runGuarded } from '../library/shared-reporting';
import { ElementObservation } from './element-observation';
import { type ExposureState, isVisible } from './exposure-states';
import { ExposureStats } from './exposure-statistics';
import { FlagRegistry } from './flag-registry';
import { isOccluded } from './occlusion';
import { getPageVisibilityCode } from './page-measures';
import {
  areaRatio,
  emptyRect,
  findPagePosition,
  getRectSize,
  intersectRects,
  makeRect,
  type Rect,
  rectArea,
  type Size,
} from './rectangles';
import type { ReportRecord } from './report-encoding';
import type { ViewabilityState } from './viewability-state';

const elementFlags = [
  ['od', false],
  ['opac', true],
  ['ud', false],
  ['mkm', true],
  ['xza', true],
  ['mza', true],
  ['lom', false],
  ['sela', true],
  ['sbeos', true],
] as const;

/** If more milliseconds than this lie between two measurements, the page was asleep. */
export const MAX_GAP = 10_000;
const INITIAL_EXPOSURE = 207;

/** What one measurement has found out about an element. */
export interface Observation<Extra = unknown> {
  /** The visible part of the page, or the visible share of the element. */
  readonly viewport: Rect | number;
  readonly now: number;
  readonly isHidden: boolean;
  /** Whether the time between two measurements counts with the lower of their visible shares. */
  readonly isConservative: boolean;
  readonly isMeasurable: boolean;
  readonly screenShare?: number;
  readonly extra?: Extra;
}

/** An additional source that measures one element. */
export interface ElementSource {
  /** Returns fields that are added to the element's reports. */
  getReportFields(): ReportRecord;
  dispose(): void;
}

/** An element of the page, with statistics on how much of it was visible, and for how long. */
export class TrackedElement<State extends ExposureState = ExposureState, Extra = unknown> {
  position = emptyRect;
  area = 0;
  readonly stats = this.createStats();
  currentState = this.createExposureState();
  isMeasuring = this.lastUpdateTime !== -1;
  readonly creationTime = Date.now();
  /** The visible share at the first measurement. -2 before that, -1 if it is unknown. */
  initialExposure = -2;
  viewportSize: Size | undefined;
  /** The element's opacity from 0 to 1, -1 if unknown. */
  opacity = -1;
  isFullscreen = false;
  /** If true, reports say only that the element can't be measured. */
  isUnmeasurable = false;
  readonly flags = new FlagRegistry<(typeof elementFlags)[number][0]>();
  readonly observation = new ElementObservation(this);
  source: ElementSource | undefined;
  onUpdate: () => void = () => {};
  onFailure: (reason: string) => void = () => {};

  constructor(
    protected readonly state: ViewabilityState,
    readonly element: Element | undefined,
    protected lastUpdateTime = -1,
    kindCode = 0,
  ) {
    for (const [name, isReportable] of elementFlags) {
      const flag = this.flags.defineFlag(name, [0, 1]);
      if (isReportable) flag.markFlagReportable();
    }
    const isInApp = 'mraid' in getTopReachableWindow() || element?.hasAttribute('data-norbix-av-inapp');
    if (isInApp) state.flags.setFlagValue('inapp', 1);
    this.flags.setFlagValue('od', kindCode === 1 ? 1 : 0);
  }

  protected createStats(): ExposureStats<State> {
    return new ExposureStats();
  }

  protected createExposureState(): State {
    return { exposure: 0, hidden: false, background: -1, screenShare: 0 } as State;
  }

  // Position

  setPosition(position: Rect): void {
    this.position = position;
    this.area = rectArea(position);
  }

  /** Stores the element's position on the page of `reference` or, if `isTopReadable`, on the page of the top window. */
  computePosition(reference: Window, isTopReadable: boolean): void {
    const target = isTopReadable ? reference.top! : reference;
    this.setPosition(this.element ? findPagePosition(this.element, target) : emptyRect);
  }

  /** Stops observing the element, and removes its additional source. */
  detachElementObserver(): void {
    this.observation.stop();
    this.source?.dispose();
    this.source = undefined;
  }

  // Updating the values

  updateExposure(observation: Observation<Extra>): void {
    const { viewport, now, isHidden, isConservative, isMeasurable, extra } = observation;
    const delta = this.timeDelta(now, extra);
    const next = this.makeExposureState(observation);
    if (typeof viewport !== 'number') this.viewportSize = getRectSize(viewport);
    this.updateStats(delta, next, isConservative && isVisible(this.currentState), isMeasurable);
    this.lastUpdateTime = now;
    if (this.initialExposure === -2) {
      runGuarded(INITIAL_EXPOSURE, () => {
        this.initialExposure = this.computeInitialExposure(viewport);
      });
    }
    this.currentState = next;
    if (isHidden) next.exposure = 0;
    this.finishUpdate();
  }

  protected finishUpdate(): void {
    this.onUpdate();
  }

  protected updateStats(delta: number, next: State, wasVisible: boolean, isMeasurable: boolean): void {
    this.stats.update(delta, next, this.currentState, wasVisible, isMeasurable);
  }

  /** Returns how many milliseconds since the last update are added to the statistics. */
  protected timeDelta(now: number, _extra?: Extra): number {
    return getWallTime(this.lastUpdateTime, now, MAX_GAP);
  }

  protected makeExposureState({ viewport, isHidden, screenShare = -1 }: Observation<Extra>): State {
    const state = this.createExposureState();
    const code = getPageVisibilityCode();
    state.hidden = isHidden;
    state.background = code === 0 ? -1 : code === 1 ? 0 : 1;
    state.exposure = this.visibleFraction(viewport);
    const isShareKnown = typeof viewport === 'number' || screenShare >= 0;
    state.screenShare = isShareKnown ? screenShare : (state.exposure * this.area) / (screen.height * screen.width);
    return state;
  }

  protected visibleFraction(viewport: Rect | number): number {
    if (this.opacity === 0 && this.flags.getFlagValue('opac') === 1) return 0;
    if (typeof viewport === 'number') return viewport;
    const visible = intersectRects(this.position, viewport);
    const usesHitTest = this.flags.getFlagValue('od') === 1;
    if (this.area <= 0 || isOccluded(visible, viewport, this.element, usesHitTest)) return 0;
    return areaRatio(visible, this.position);
  }

  private computeInitialExposure(viewport: Rect | number): number {
    const window = typeof viewport === 'number' ? this.viewportSize && makeRect(0, 0, this.viewportSize) : viewport;
    return this.area && window && rectArea(window) ? this.visibleFraction(window) : -1;
  }
}

/**
 * Returns the milliseconds between two updates, at least 1. A gap above `maximum` counts as 1, because the page was
 * asleep. Returns 0 if one of the times is unknown (-1).
 */
export function getWallTime(last: number, now: number, maximum: number): number {
  if (last === -1 || now === -1) return 0;
  const wall = now - last || 1;
  return wall > maximum ? 1 : wall;
}
