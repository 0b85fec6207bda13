import { clamp } from '../../base/values/geometry';
import { runGuarded } from '../library/shared-reporting';
import type { ExposureState } from './exposure-states';
import {
  areaRatio,
  emptyRect,
  intersectRects,
  makeRect,
  type Rect,
  rectArea,
  type Size,
  shiftRect,
} from './rectangles';
import type { MeasurementMethod } from './viewability-state';

/** A report of the browser's IntersectionObserver, or of a similar one by the page around an ad. */
export type IntersectionEntry = Pick<IntersectionObserverEntry, 'boundingClientRect' | 'intersectionRect' | 'time'>;

type HandleEntries = (entries: readonly IntersectionEntry[]) => void;
/** Starts to observe the element. Returns a function that ends this, or undefined if the element can't be observed. */
type StartObserving = (element: Element, handleEntries: HandleEntries) => (() => void) | undefined;

interface ObservingMethod {
  readonly start: StartObserving;
  readonly startErrorCode: number;
  readonly entriesErrorCode: string;
}

/**
 * Returns the visible share from which an element counts as fully visible. On high-resolution screens, a frame may cut
 * off up to a row and a column of pixels from an element that fills it.
 */
function getWholeShare({ width, height }: Size): number {
  return Math.max(0.75, 1 - 1 / Math.max(width, 1) - 1 / Math.max(height, 1));
}

/** Ways to observe an element. The files in `standalone/` add others. */
export const observingMethods: Partial<Record<MeasurementMethod, ObservingMethod>> = {
  nio: {
    startErrorCode: 152,
    entriesErrorCode: 'osd_adblock::nioc',
    start(element, handleEntries) {
      const threshold = [0, 0.3, 0.5, 0.75, getWholeShare(element.getBoundingClientRect()), 1];
      const observer = new IntersectionObserver(handleEntries, { threshold });
      observer.observe(element);
      return () => observer.disconnect();
    },
  },
};

export const toRect = ({ top, right, bottom, left }: DOMRectReadOnly): Rect => ({ top, right, bottom, left });

export const getScreenRect = () => makeRect(0, 0, screen);

interface ObservedElement {
  readonly element: Element | undefined;
  readonly currentState: ExposureState;
  setPosition(position: Rect): void;
}

/** Observes a single element, for pages whose geometry can't be read. Changes are reported at once. */
export class ElementObservation {
  exposure = 0;
  /** The visible part, relative to the element's top left corner. */
  intersection = emptyRect;
  private stopObserving: (() => void) | undefined;

  constructor(private readonly owner: ObservedElement) {}

  /** Starts to observe the element if the method needs it. Returns whether the method can measure the element. */
  startElementObservation(method: MeasurementMethod): boolean {
    if (method === 'geo' || method === 'iem' || this.stopObserving) return true;
    const observing = observingMethods[method];
    const { element } = this.owner;
    if (!observing || !element) return false;
    const { start, startErrorCode, entriesErrorCode } = observing;
    this.stopObserving = runGuarded(startErrorCode, () =>
      start(element, (entries) => {
        const isHandled = runGuarded(entriesErrorCode, () => {
          this.handleIntersectionEntries(entries);
          return true;
        });
        if (!isHandled) this.stop();
      }),
    );
    return this.stopObserving !== undefined;
  }

  stop(): void {
    this.stopObserving?.();
    this.stopObserving = undefined;
  }

  /** Stores the values of the latest entry. */
  handleIntersectionEntries(entries: readonly IntersectionEntry[]): void {
    if (entries.length === 0) return;
    const latest = entries.reduce((best, entry) => (entry.time > best.time ? entry : best));
    const bounds = toRect(latest.boundingClientRect);
    const shown = toRect(latest.intersectionRect);
    const visible = areaRatio(shown, bounds) >= getWholeShare(latest.boundingClientRect) ? bounds : shown;
    const exposure = areaRatio(visible, bounds);
    this.setObservedExposure(exposure, (exposure * rectArea(bounds)) / rectArea(getScreenRect()));
    this.owner.setPosition(bounds);
    const isSeen = rectArea(bounds) > 0 && rectArea(intersectRects(bounds, visible)) > 0;
    this.intersection = isSeen ? shiftRect(visible, -bounds.left, -bounds.top) : emptyRect;
  }

  /** Stores how much of the element is visible. These values apply until the next measurement. */
  setObservedExposure(exposure: number, screenShare: number): void {
    const { currentState } = this.owner;
    currentState.exposure = this.exposure = clamp(exposure, 0, 1);
    currentState.screenShare = clamp(screenShare, 0, 1);
  }
}
