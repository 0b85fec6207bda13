import type { UpdateElement } from '../measurement-pass';
import type { Rect } from '../rectangles';
import { HIT_TEST_INSET } from '../report-record';

export const updateByHitTest: UpdateElement = (ad, { now, isHidden }) => {
  if (!isHidden) ad.computePosition(window, false);
  const scroll = { x: window.scrollX, y: window.scrollY };
  const hit = (x: number, y: number) => document.elementFromPoint(x, y) !== null;
  const viewport = hitTestFraction(ad.position, scroll, HIT_TEST_INSET, hit);
  ad.updateExposure({ viewport, now, isHidden, isConservative: true, isMeasurable: true });
};

/** Returns whether the window shows an element at this point. */
type HitTest = (x: number, y: number) => boolean;

/**
 * Returns the share of a rectangle that is inside the window, found with few hit tests. `inset` keeps the tested points
 * away from the right and bottom edges.
 */
export function hitTestFraction(position: Rect, scroll: { x: number; y: number }, inset: number, hit: HitTest): number {
  const left = Math.floor(position.left - scroll.x) + 1;
  const top = Math.floor(position.top - scroll.y) + 1;
  const right = Math.floor(position.right - scroll.x) - inset;
  const bottom = Math.floor(position.bottom - scroll.y) - inset;
  if (top > bottom || left > right) return 0;
  const isTopLeftHit = hit(left, top);
  if (isTopLeftHit && hit(right, bottom)) return 1;

  const total = (bottom - top) * (right - left);
  /** Returns the visible area, measured from a visible corner towards the opposite one. */
  const measureFrom = (x: number, y: number, toX: number, toY: number) =>
    Math.abs(searchBoundary(x, toX, (other) => hit(other, y)) - x) *
    Math.abs(searchBoundary(y, toY, (other) => hit(x, other)) - y);
  if (isTopLeftHit) return measureFrom(left, top, right, bottom) / total;
  if (hit(right, top)) return measureFrom(right, top, left, bottom) / total;
  if (hit(left, bottom)) return measureFrom(left, bottom, right, top) / total;
  if (hit(right, bottom)) return measureFrom(right, bottom, left, top) / total;

  // If no corner is visible, measures from the middle, which may be visible.
  const x = Math.floor((left + right) / 2);
  const y = Math.floor((top + bottom) / 2);
  if (!hit(x, y)) return 0;
  const isRowHit = (other: number) => hit(x, other);
  const isColumnHit = (other: number) => hit(other, y);
  const height = searchBoundary(y, bottom, isRowHit) - searchBoundary(y, top, isRowHit);
  const width = searchBoundary(x, right, isColumnHit) - searchBoundary(x, left, isColumnHit);
  return (height * width) / total;
}

/** Returns the last number between `from` and `to` that passes the test. `from` itself must pass it. */
export function searchBoundary(from: number, to: number, test: (value: number) => boolean): number {
  if (test(to)) return to;
  let last = from;
  let beyond = to;
  for (;;) {
    const middle = Math.floor((last + beyond) / 2);
    if (middle === last || middle === beyond) return last;
    if (test(middle)) last = middle;
    else beyond = middle;
  }
}
