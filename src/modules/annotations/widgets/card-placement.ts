import { findInside, isRtl } from './element-functions';
import {
  BOTTOM,
  BOTTOM_END,
  BOTTOM_START,
  FAILED_X,
  FAILED_Y,
  placeAtAnchor,
  REPORT_OVERFLOW,
  RIGHT,
  TOP_END,
  TOP_START,
  whileRendered,
} from './placement';

export interface CardPlacement {
  /** Whether the card is beside its anchor, instead of above or below it. */
  isHorizontal: boolean;
  isBelow: boolean;
  isRight: boolean;
  /** Whether the card stays on the chosen side of its anchor even if it doesn't fit there. */
  isForced: boolean;
  setTurned(isRight: boolean, isBelow: boolean): void;
}

const ARROW_MARGIN = 30;
const LEAST_ARROW = 6;

/** Puts a card beside its target, with arrows that point at it. */
export function placeCard(target: HTMLElement, anchor: HTMLElement, card: HTMLElement, settings: CardPlacement): void {
  const { isHorizontal } = settings;
  let { isBelow, isRight } = settings;
  const isPageRtl = isRtl(document.body);
  card.style.right = '';

  const length = isHorizontal ? target.offsetHeight : target.offsetWidth;
  const offset = isHorizontal ? { x: -12, y: length + 6 } : { x: length + 6, y: -12 };
  const cardLength = whileRendered(card, () => (isHorizontal ? card.offsetHeight : card.offsetWidth));
  let arrow = Math.min(length / 2 - (isHorizontal ? 12 : 6), cardLength - ARROW_MARGIN);
  if (arrow < LEAST_ARROW) {
    arrow = LEAST_ARROW;
    offset[isHorizontal ? 'y' : 'x'] += 12 - length / 2;
  }

  let [anchorCorner, cardCorner] = getCorners(isRight, isBelow);
  if (isPageRtl !== isRtl(target)) anchorCorner ^= RIGHT;
  const overflow = settings.isForced ? 0 : REPORT_OVERFLOW;
  settings.setTurned(isRight, isBelow);
  const status = placeAtAnchor(anchor, anchorCorner, card, cardCorner, offset, overflow);
  const turned = (status & FAILED_X ? RIGHT : 0) | (status & FAILED_Y ? BOTTOM : 0);
  if (turned) {
    if (turned & RIGHT) isRight = !isRight;
    if (turned & BOTTOM) isBelow = !isBelow;
    settings.setTurned(isRight, isBelow);
    placeAtAnchor(anchor, anchorCorner ^ turned, card, cardCorner ^ turned, offset);
  }

  if (isPageRtl) holdByRightEdge(card);
  const start = isRight === isPageRtl ? 'right' : 'left';
  placeArrows(card, isHorizontal ? (isBelow ? 'top' : 'bottom') : start, arrow);
}

/** Returns the corner of the anchor and the corner of the card that touch each other. */
function getCorners(isRight: boolean, isBelow: boolean): [number, number] {
  if (isRight) return isBelow ? [BOTTOM_END, TOP_START] : [TOP_END, BOTTOM_START];
  return isBelow ? [BOTTOM_START, TOP_END] : [TOP_START, BOTTOM_END];
}

/** Positions the card by its right edge. If its content grows, the card then grows to the left. */
function holdByRightEdge(card: HTMLElement): void {
  whileRendered(card, () => {
    const right = document.documentElement.clientWidth - card.offsetLeft - card.offsetWidth;
    card.style.left = '';
    card.style.right = `${right}px`;
  });
}

function placeArrows(card: HTMLElement, side: string, arrow: number): void {
  for (const name of ['body', 'border']) {
    findInside(card, `zv-uix-card-${name}-arrow`)?.setAttribute('style', `${side}: ${arrow}px`);
  }
  // Also moves the arrow that some contents have: a rotated square that shows a part of the card's background.
  const ownArrow = findInside(card, 'zv-uix-card-arrow');
  const background = findInside(card, 'zv-uix-card-arrow-background');
  if (!ownArrow || !background) return;
  const width = whileRendered(card, () => card.offsetWidth);
  const distance = side === 'right' ? width - arrow - 13 : arrow + 11;
  const diagonal = distance / Math.SQRT2;
  Object.assign(ownArrow.style, { left: `${distance}px`, marginLeft: '1px' });
  Object.assign(background.style, { marginLeft: `${-diagonal}px`, marginTop: `${diagonal}px` });
}
