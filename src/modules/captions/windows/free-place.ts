import { clamp } from '../../../base/values/geometry';

/** On the player, in pixels. */
export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface Neighbour extends Box {
  /** Where there is no room, others rather cover each other than this one. */
  isFixed: boolean;
}

/**
 * The top at which a box covers no neighbour: its own, else the next one above, else the next one below. If there is
 * none, the one where it covers least. It never leaves the player at the top, nor gets lower than `lowest`.
 */
export function findFreeTop(
  { left, top, width, height }: Box,
  neighbours: readonly Neighbour[],
  lowest: number,
): number {
  const measureCovered = (place: number) =>
    neighbours.reduce((sum, box) => {
      const sharedWidth = Math.min(left + width, box.left + box.width) - Math.max(left, box.left);
      // Lines that follow one another may share a pixel.
      const sharedHeight = Math.min(place + height, box.top + box.height) - Math.max(place, box.top) - 1;
      return sum + Math.max(0, sharedWidth) * Math.max(0, sharedHeight) * (box.isFixed ? 9 : 1);
    }, 0);
  const places = [top, ...neighbours.map((box) => box.top - height), ...neighbours.map((box) => box.top + box.height)];
  const compare = (a: number, b: number) =>
    measureCovered(a) - measureCovered(b) || Number(a > top) - Number(b > top) || Math.abs(a - top) - Math.abs(b - top);
  return places.map((place) => clamp(place, 0, lowest)).sort(compare)[0];
}
