/** Edges in pixels. */
export interface Rect {
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly left: number;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

export const emptyRect: Rect = { top: 0, right: 0, bottom: 0, left: 0 };

export function makeRect(left: number, top: number, { width, height }: Size): Rect {
  return { top, right: left + width, bottom: top + height, left };
}

export function getRectSize({ top, right, bottom, left }: Rect): Size {
  return { width: right - left, height: bottom - top };
}

/** Returns the common part of two rectangles. If they only touch, it has no width or no height. */
export function intersectRects(a: Rect, b: Rect): Rect {
  const isApart = a.left > b.right || b.left > a.right || a.top > b.bottom || b.top > a.bottom;
  if (isApart) return emptyRect;
  return {
    top: Math.max(a.top, b.top),
    right: Math.min(a.right, b.right),
    bottom: Math.min(a.bottom, b.bottom),
    left: Math.max(a.left, b.left),
  };
}

export function rectArea(rect: Rect): number {
  const { width, height } = getRectSize(rect);
  return Math.max(0, width * height);
}

export function areaRatio(part: Rect, whole: Rect): number {
  return rectArea(whole) && rectArea(part) / rectArea(whole);
}

export function shiftRect(rect: Rect, left: number, top: number): Rect {
  return makeRect(rect.left + left, rect.top + top, getRectSize(rect));
}

/**
 * Rounds down to this many decimals. The small addition is for products such as 0.57 * 100, which is slightly less than
 * 57.
 */
export function truncateDecimals(value: number, digits: number): number {
  const factor = 10 ** digits;
  return Math.floor(value * factor + 1e-6) / factor;
}

/** Returns the element's position on the page of `reference`, a window that holds the element or a frame around it. */
export function findPagePosition(element: Element, reference: Window): Rect {
  try {
    const { width, height } = element.getBoundingClientRect();
    let left = 0;
    let top = 0;
    for (let current: Element | null = element; current; ) {
      const view: Window = current.ownerDocument.defaultView!;
      const bounds = current.getBoundingClientRect();
      const isFrame = current !== element;
      left += bounds.left + (isFrame ? current.clientLeft : 0);
      top += bounds.top + (isFrame ? current.clientTop : 0);
      if (view === reference || view.parent === view) {
        left += view.scrollX;
        top += view.scrollY;
        break;
      }
      current = view.frameElement;
    }
    return roundRect(makeRect(left, top, { width, height }));
  } catch {
    return emptyRect;
  }
}

function roundRect({ top, right, bottom, left }: Rect): Rect {
  return { top: Math.round(top), right: Math.round(right), bottom: Math.round(bottom), left: Math.round(left) };
}
