import { getTopReachableWindow, isWindowAccessible } from '../library/page-windows';
import { runGuarded } from '../library/shared-reporting';
import { getRectSize, type Rect } from './rectangles';

const HIT_TEST = 208;
/** Nobody nests deeper; whatever does is given up. */
const MAX_STEPS = 100;

/** Whether something lies over the middle of what shows. What has no size can't be seen either. */
export function isOccluded(visible: Rect, viewport: Rect, element: Element | undefined, usesHitTest: boolean): boolean {
  const { width, height } = getRectSize(visible);
  if (width <= 0 || height <= 0) return true;
  return Boolean(element && usesHitTest && runGuarded(HIT_TEST, () => isCentreCovered(visible, viewport, element)));
}

function isCentreCovered(visible: Rect, viewport: Rect, element: Element): boolean {
  const reachable = getTopReachableWindow();
  const { document } = isWindowAccessible(reachable.top) ? reachable.top : reachable;
  const x = (visible.left + visible.right) / 2 - viewport.left;
  const y = (visible.top + visible.bottom) / 2 - viewport.top;
  const found = document.elementFromPoint(x, y);
  return Boolean(found && !element.contains(found) && !isInFrameChain(element, found));
}

/** Whether the target is the element itself, or lies around it or around a frame that holds it. */
export function isInFrameChain(start: Element, target: Element): boolean {
  try {
    let current = start;
    for (let step = 0; step < MAX_STEPS; step++) {
      if (current === target) return true;
      const next = current.parentElement ?? current.ownerDocument.defaultView?.frameElement;
      if (!next) return false;
      current = next;
    }
  } catch {
    // The frame around it belongs to another site.
  }
  return false;
}

/** Whether a point of the window shows an element. */
type HitTest = (x: number, y: number) => boolean;

/** The share of a rectangle that lies in the window, found with few looks. The inset keeps them off the far edges. */
export function hitTestFraction(position: Rect, scroll: { x: number; y: number }, inset: number, hit: HitTest): number {
  const left = Math.floor(position.left - scroll.x) + 1;
  const top = Math.floor(position.top - scroll.y) + 1;
  const right = Math.floor(position.right - scroll.x) - inset;
  const bottom = Math.floor(position.bottom - scroll.y) - inset;
  if (top > bottom || left > right) return 0;
  const isTopLeftHit = hit(left, top);
  if (isTopLeftHit && hit(right, bottom)) return 1;

  const total = (bottom - top) * (right - left);
  /** From a hit point: how far the window goes on up or down, and to a side. */
  const measureFrom = (x: number, y: number, toX: number, toY: number) =>
    Math.abs(searchBoundary(x, toX, (other) => hit(other, y)) - x) *
    Math.abs(searchBoundary(y, toY, (other) => hit(x, other)) - y);
  if (isTopLeftHit) return measureFrom(left, top, right, bottom) / total;
  if (hit(right, top)) return measureFrom(right, top, left, bottom) / total;
  if (hit(left, bottom)) return measureFrom(left, bottom, right, top) / total;
  if (hit(right, bottom)) return measureFrom(right, bottom, left, top) / total;

  // The window may lie inside the rectangle.
  const x = Math.floor((left + right) / 2);
  const y = Math.floor((top + bottom) / 2);
  if (!hit(x, y)) return 0;
  const isRowHit = (other: number) => hit(x, other);
  const isColumnHit = (other: number) => hit(other, y);
  const height = searchBoundary(y, bottom, isRowHit) - searchBoundary(y, top, isRowHit);
  const width = searchBoundary(x, right, isColumnHit) - searchBoundary(x, left, isColumnHit);
  return (height * width) / total;
}

/** The last number on the way that passes the test. The first one does. */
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
