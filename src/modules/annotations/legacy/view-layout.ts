import type { Rect } from '../../../player/app/application-context';

/** Pixels between the icons and the player's bars. */
const BAR_MARGIN = 20;
const CLOSE_SIZE = 16;
/** Pixels by which a close button extends beyond its box. */
const CLOSE_OFFSET = 9;
const CLOSE_INSET = 27;
/** In a box larger than this, the close button can be inside. In a smaller one, it is on a corner. */
const SMALL_BOX = 45;
const LINK_STRIP = 23;
const CLOSE_STRIP = 18;

export interface IconPlaces {
  readonly link: Rect;
  readonly close: Rect;
  /**
   * If the player's bars cover the box, the icons are in this strip, which extends out of the box. Its place is
   * relative to the box.
   */
  readonly strip: Rect | null;
  readonly side: 'up' | 'down' | '';
}

interface Icons {
  readonly hasLink: boolean;
  readonly hasClose: boolean;
}

/**
 * Places the icons if the player's bars cover the whole box. Returns null if they don't. `free`: the area between the
 * bars.
 */
export function placeIconsBesideBars(box: Rect, free: Rect, { hasLink, hasClose }: Icons): IconPlaces | null {
  const top = free.top + BAR_MARGIN;
  const above = top - (box.top + box.height);
  const below = box.top - (top + free.height - 2 * BAR_MARGIN);
  if (above <= 0 && below <= 0) return null;
  const side = below > 0 ? 'up' : 'down';
  if (!hasLink) {
    const strip = computeIconStrip(CLOSE_STRIP, box, above, below);
    return { link: strip, close: strip, strip, side };
  }
  const strip = computeIconStrip(LINK_STRIP, box, above, below);
  const missing = 2 * LINK_STRIP - strip.width;
  if (hasClose && missing > 0) {
    if (box.left + strip.left - missing > free.left) strip.left -= missing;
    strip.width += missing;
  }
  const close = {
    left: strip.left + strip.width - 2 * LINK_STRIP,
    top: side === 'up' ? strip.top : strip.top + strip.height - LINK_STRIP,
    width: LINK_STRIP,
    height: LINK_STRIP,
  };
  return { link: strip, close, strip, side };
}

/**
 * Returns a strip for the icons above or below the box. It extends beyond the player's bars, so that the pointer can
 * reach the icons.
 */
export function computeIconStrip(height: number, box: Rect, above: number, below: number) {
  const reach = height + Math.max(above - BAR_MARGIN, below - BAR_MARGIN, 0);
  return { left: 0, top: below > 0 ? -reach : box.height, width: Math.max(box.width, height), height: reach };
}

/**
 * Places the link icon and the close button. `frame`: the area in which the box may be. `isOutline`: whether the
 * annotation's shape is only an outline.
 */
export function placeIconsInBox(box: Rect, frame: Rect, isOutline: boolean, scaleRatio: number): IconPlaces {
  const unit = frame.height / 100;
  const size = scaleRatio * unit * 4.2;
  const inset = isOutline ? 1.5 * unit : 3 * unit;
  const linkTop = isOutline ? box.height - size - inset : (box.height - size) / 2;
  return {
    link: { left: box.width - size - inset, top: linkTop, width: size, height: size },
    close: { ...placeCloseButton(box, frame), width: CLOSE_SIZE, height: CLOSE_SIZE },
    strip: null,
    side: '',
  };
}

/** Returns a place at the top right corner, or the nearest one where the button stays in the frame. */
function placeCloseButton(box: Rect, frame: Rect): { left: number; top: number } {
  const hasRoomRight = frame.left + frame.width - (box.left + box.width) >= CLOSE_OFFSET;
  const hasRoomAbove = box.top - frame.top >= CLOSE_OFFSET;
  const right = box.width - CLOSE_OFFSET;
  const bottom = box.height - CLOSE_OFFSET;
  const insideLeft = box.width > SMALL_BOX ? box.width - CLOSE_INSET : -CLOSE_OFFSET;
  const insideTop = box.height > SMALL_BOX ? CLOSE_OFFSET : bottom;
  if (hasRoomRight) return { left: right, top: hasRoomAbove ? -CLOSE_OFFSET : insideTop };
  if (hasRoomAbove) return { left: insideLeft, top: -CLOSE_OFFSET };
  const isWide = box.width / frame.width > box.height / frame.height;
  return isWide ? { left: insideLeft, top: bottom } : { left: -CLOSE_OFFSET, top: insideTop };
}

const MIN_FONT_SIZE = 5;

/** Sets a font size at which the text fits its element: about the largest one, but at most `size`. */
export function fitText(element: HTMLElement, size: number): void {
  const fits = (tried: number) => {
    element.style.fontSize = `${tried}px`;
    return element.scrollHeight <= element.clientHeight && element.scrollWidth <= element.clientWidth;
  };
  if (fits(size)) return;
  let best = MIN_FONT_SIZE;
  let tried = size;
  for (let step = Math.floor(size / 2); step > 0; step = Math.floor(step / 2)) {
    if (fits(tried)) {
      best = tried;
      tried = Math.min(tried + step, size);
    } else {
      tried = Math.max(tried - step, best);
    }
  }
  if (!fits(tried)) fits(best);
}
