import { clamp } from '../../../base/values/geometry';

/** A rectangle on the player, in pixels. */
export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

/**
 * Returns a new top for a box, so that it covers no neighbour. Prefers its own place, then the nearest one above, then
 * the nearest one below. If there isn't enough room, the box goes below `lowest`, or partly out of the player at the
 * top, so that its neighbours can be read.
 */
export function findFreeTop(
  { left, top, width, height }: Box,
  neighbours: readonly Box[],
  lowest: number,
  playerHeight: number,
): number {
  const beside = neighbours.filter((box) => box.left < left + width && left < box.left + box.width);
  // A place also counts as free if the boxes overlap by a single pixel.
  const isFree = (place: number) =>
    place + height <= playerHeight + 1 &&
    beside.every((box) => place + height - 1 <= box.top || box.top + box.height - 1 <= place);
  const own = clamp(top, 0, lowest);
  const places = [own, ...beside.map((box) => box.top - height), ...beside.map((box) => box.top + box.height)];
  const rank = (place: number) => [place > top, place > lowest, place < 0].lastIndexOf(true);
  const compare = (a: number, b: number) => rank(a) - rank(b) || Math.abs(a - top) - Math.abs(b - top);
  return places.filter(isFree).sort(compare)[0] ?? own;
}
