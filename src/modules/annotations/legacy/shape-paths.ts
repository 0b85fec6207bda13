import type { Rect } from '../../../player/app/application-context';

export interface Point {
  readonly x: number;
  readonly y: number;
}

/** A side of a box. */
export type Side = 'top' | 'right' | 'bottom' | 'left';

/** The part of a side from which a bubble's pointer starts, from left to right or from top to bottom. */
export interface PointerBase {
  readonly start: number;
  readonly end: number;
}

/**
 * Returns the path of a box with rounded corners. `inset`: distance to the box's edge, so that the stroke stays inside.
 */
export function makeRoundedRectPath(rect: Rect, radius: number, inset: number): string {
  return makeBubblePath(rect, radius, inset, null);
}

interface Pointer {
  readonly side: Side;
  readonly base: PointerBase;
  readonly tip: Point;
}

/**
 * Returns the path of a box with rounded corners and a pointer on one side. If `pointer` is null, there is only the
 * box.
 */
export function makeBubblePath(rect: Rect, radius: number, inset: number, pointer: Pointer | null): string {
  const left = rect.left + inset;
  const top = rect.top + inset;
  const right = rect.left + rect.width - inset;
  const bottom = rect.top + rect.height - inset;
  const arc = (x: number, y: number) => `A ${radius} ${radius} 0 0 1 ${x} ${y}`;
  const grow = (side: Side, toPoint: (along: number) => string, isBackwards = false) => {
    if (pointer?.side !== side) return [];
    const { base, tip } = pointer;
    const ends = isBackwards ? [base.end, base.start] : [base.start, base.end];
    return [`L ${toPoint(ends[0])}`, `L ${tip.x} ${tip.y}`, `L ${toPoint(ends[1])}`];
  };
  return [
    `M ${left + radius} ${top}`,
    ...grow('top', (x) => `${x} ${top}`),
    `L ${right - radius} ${top}`,
    arc(right, top + radius),
    ...grow('right', (y) => `${right} ${y}`),
    `L ${right} ${bottom - radius}`,
    arc(right - radius, bottom),
    ...grow('bottom', (x) => `${x} ${bottom}`, true),
    `L ${left + radius} ${bottom}`,
    arc(left, bottom - radius),
    ...grow('left', (y) => `${left} ${y}`, true),
    `L ${left} ${top + radius}`,
    arc(left + radius, top),
    'Z',
  ].join(' ');
}

/** Returns the side of the box that faces the point, or null if the point is inside the box. */
export function sideFacingPoint({ left, top, width, height }: Rect, { x, y }: Point): Side | null {
  const distances: [Side, number][] = [
    ['top', top - y],
    ['right', x - left - width],
    ['bottom', y - top - height],
    ['left', left - x],
  ];
  const [side, distance] = distances.reduce((best, next) => (next[1] > best[1] ? next : best));
  return distance < 0 ? null : side;
}

/** Returns the part of a side from which a pointer of this width starts. */
export type PlacePointer = (body: Rect, radius: number, tip: Point, side: Side, width: number) => PointerBase;

function measureSide(body: Rect, radius: number, tip: Point, side: Side, width: number) {
  const isLevel = side === 'top' || side === 'bottom';
  const start = isLevel ? body.left : body.top;
  const length = isLevel ? body.width : body.height;
  const baseLength = Math.min(Math.max(length - 2 * radius, 0), width);
  const first = start + radius;
  const last = start + length - baseLength - radius;
  return { start, length, baseLength, first, last, target: isLevel ? tip.x : tip.y };
}

/** Places the pointer as close to its tip as the side allows. */
export const anchoredPointerBase: PlacePointer = (...args) => {
  const { baseLength, first, last, target } = measureSide(...args);
  const start = Math.min(Math.max(target - baseLength / 2, first), last);
  return { start, end: start + baseLength };
};

/** Places the pointer at a quarter of the side's length, in the half that is closer to the tip. */
export const speechPointerBase: PlacePointer = (...args) => {
  const { start: origin, length, baseLength, first, last, target } = measureSide(...args);
  const start =
    target <= origin + length / 2
      ? Math.max(origin + length / 4 - baseLength / 2, first)
      : Math.min(origin + (3 * length) / 4 - baseLength / 2, last);
  return { start, end: start + baseLength };
};
