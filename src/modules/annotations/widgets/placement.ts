import { type BoxEdges, positionBoxAtCoordinate } from '../../../ui/box-placement';
import { hideElements, isElementVisible, isRtl, showElements } from './element-functions';

export interface Point {
  x: number;
  y: number;
}

/** Corners as bits: 1 is bottom, 4 is right. If 8 is set, "right" means the end of the element's text direction. */
export const BOTTOM = 1;
export const RIGHT = 4;
const IN_LINE_DIRECTION = 8;
export const TOP_LEFT = 0;
export const BOTTOM_LEFT = BOTTOM;
export const TOP_START = IN_LINE_DIRECTION;
export const BOTTOM_START = IN_LINE_DIRECTION | BOTTOM;
export const TOP_END = IN_LINE_DIRECTION | RIGHT;
export const BOTTOM_END = IN_LINE_DIRECTION | RIGHT | BOTTOM;

const MOVE_X = 1;
const MOVE_Y = 4;
const MOVE_X_FROM_INSIDE = 64;
const MOVE_Y_FROM_INSIDE = 128;
/**
 * If the element would be partly out of view, moves it into view. Doesn't move it if its anchor is out of view itself.
 */
export const KEEP_IN_VIEW = MOVE_X | MOVE_Y | MOVE_X_FROM_INSIDE | MOVE_Y_FROM_INSIDE;
/** If the element doesn't fit, it isn't moved, and the bits of `FAILED_X` and `FAILED_Y` are returned. */
export const REPORT_OVERFLOW = 10;
export const FAILED_X = 48;
export const FAILED_Y = 192;

/** Puts a corner of the element on a corner of the anchor. Positive offsets move it towards the anchor's inside. */
export function placeAtAnchor(
  anchor: Element,
  anchorCorner: number,
  element: HTMLElement,
  corner: number,
  offset: Point,
  overflow = 0,
): number {
  const box = anchor.getBoundingClientRect();
  const side = resolveCorner(anchor, anchorCorner);
  const point = {
    x: side & RIGHT ? box.right - offset.x : box.left + offset.x,
    y: side & BOTTOM ? box.bottom - offset.y : box.top + offset.y,
  };
  return placeAtPoint(point, element, corner, overflow);
}

/** Puts a corner of the element on a point of the window. The element may be hidden. */
export function placeAtPoint(point: Point, element: HTMLElement, corner: number, overflow = 0): number {
  return whileRendered(element, () => {
    const size = { width: element.offsetWidth, height: element.offsetHeight };
    const view = overflow ? getVisibleArea(element) : undefined;
    const treatment = view ? omitOutsideMoves(overflow, point, view) : 0;
    const placed = positionBoxAtCoordinate(point, size, resolveCorner(element, corner), null, view, treatment);
    if (placed.status & (FAILED_X | FAILED_Y)) return placed.status;
    const origin = getOrigin(element);
    element.style.left = `${placed.left - origin.x}px`;
    element.style.top = `${placed.top - origin.y}px`;
    return placed.status;
  });
}

/** If the element is hidden, displays it while `read` runs, because it has no size otherwise. */
export function whileRendered<T>(element: HTMLElement, read: () => T): T {
  if (isElementVisible(element)) return read();
  const { visibility } = element.style;
  element.style.visibility = 'hidden';
  showElements(element);
  try {
    return read();
  } finally {
    hideElements(element);
    element.style.visibility = visibility;
  }
}

function resolveCorner(element: Element, corner: number): number {
  const turned = corner & IN_LINE_DIRECTION && isRtl(element) ? corner ^ RIGHT : corner;
  return turned & ~IN_LINE_DIRECTION;
}

function omitOutsideMoves(overflow: number, { x, y }: Point, view: BoxEdges): number {
  let omitted = MOVE_X_FROM_INSIDE | MOVE_Y_FROM_INSIDE;
  if (overflow & MOVE_X_FROM_INSIDE && (x < view.left || x > view.right)) omitted |= MOVE_X;
  if (overflow & MOVE_Y_FROM_INSIDE && (y < view.top || y > view.bottom)) omitted |= MOVE_Y;
  return overflow & ~omitted;
}

/** Returns the point of the window from which the element's `left` and `top` styles are measured. */
function getOrigin(element: HTMLElement): Point {
  if (getComputedStyle(element).position === 'fixed') return { x: 0, y: 0 };
  const parent = element.offsetParent;
  if (!parent || (parent === document.body && getComputedStyle(parent).position === 'static')) {
    return { x: -window.pageXOffset, y: -window.pageYOffset };
  }
  const { left, top } = parent.getBoundingClientRect();
  return { x: left + parent.clientLeft - parent.scrollLeft, y: top + parent.clientTop - parent.scrollTop };
}

/** Returns the visible part of the window, without what scrolling boxes around the element cut off. */
function getVisibleArea(element: HTMLElement): BoxEdges {
  const { clientWidth, clientHeight } = document.documentElement;
  const area = { left: 0, top: 0, right: clientWidth, bottom: clientHeight };
  for (let box = element.offsetParent; box && box !== document.body; box = box.parentElement) {
    if (box === document.documentElement || getComputedStyle(box).overflow === 'visible') continue;
    const { left, top } = box.getBoundingClientRect();
    area.left = Math.max(area.left, left + box.clientLeft);
    area.top = Math.max(area.top, top + box.clientTop);
    area.right = Math.min(area.right, left + box.clientLeft + box.clientWidth);
    area.bottom = Math.min(area.bottom, top + box.clientTop + box.clientHeight);
  }
  return area;
}

/**
 * Creates an empty frame to put under an element. It keeps windowed content, such as plug-ins, from showing through.
 */
export function createMask(...classNames: string[]): HTMLIFrameElement {
  const mask = document.createElement('iframe');
  mask.classList.add(...classNames);
  mask.tabIndex = -1;
  mask.setAttribute('aria-hidden', 'true');
  return mask;
}

export function fitMask(mask: HTMLElement, element: HTMLElement): void {
  whileRendered(element, () => {
    const { offsetLeft, offsetTop, offsetWidth, offsetHeight } = element;
    Object.assign(mask.style, {
      position: getComputedStyle(element).position === 'fixed' ? 'fixed' : 'absolute',
      left: `${offsetLeft}px`,
      top: `${offsetTop}px`,
      width: `${offsetWidth}px`,
      height: `${offsetHeight}px`,
    });
  });
}
