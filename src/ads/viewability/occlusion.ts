import { getTopReachableWindow, isWindowAccessible } from '../library/page-windows';
import { runGuarded } from '../library/shared-reporting';
import { getRectSize, type Rect } from './rectangles';

const HIT_TEST = 208;
/** The search through parent elements stops after this many steps. */
const MAX_STEPS = 100;

/** Whether something covers the middle of the element's visible part. Also true if that part has no size. */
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

/** Whether `target` is the element itself, or contains it, even across frames. */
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
    // The document is in a frame of another site, whose elements can't be read.
  }
  return false;
}
