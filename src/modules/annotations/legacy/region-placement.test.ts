/*
 * Checks placement and pointer geometry with plain numbers, without a DOM. The percent-based base
 * region is varied per case and placed in a picture of reference size or twice that, so the
 * expected pixels can be worked out by hand.
 */
import { expect, test } from 'vitest';
import type { AnchoredRegion } from '../annotation';
import { placeAnchorPoint, placeRegion } from './region-placement';
import { anchoredPointerBase, sideFacingPoint, speechPointerBase } from './shape-paths';

const region: AnchoredRegion = {
  x: 10,
  y: 20,
  w: 30,
  h: 40,
  t: 0,
  d: 0,
  px: 0,
  py: 0,
  scaleSlopeX: 1,
  scaleSlopeY: 1,
  scaleDimension: 'xy',
  sx: 0,
  sy: 50,
};
const large = { left: 0, top: 0, width: 1280, height: 720 };
const usual = { left: 0, top: 0, width: 640, height: 360 };

// In the first case the scale factor is 2, so one percent is 12.8 by 7.2 pixels: x 10 gives 128
// and h 40 gives 288.
test.each([
  ['grows with the picture', {}, large, [128, 144, 384, 288]],
  ['keeps its size', { scaleSlopeX: 0, scaleSlopeY: 0 }, large, [64, 72, 192, 144]],
  ['follows the height alone', { scaleDimension: 'yy' }, { ...usual, height: 720 }, [128, 144, 384, 288]],
  ['stands at a distance from the right edge', { px: -10, w: 15.625 }, usual, [530, 72, 100, 144]],
  ['is moved back into the picture', { x: 90, y: -5 }, usual, [448, 0, 192, 144]],
  ['is no wider than the picture', { w: 120 }, usual, [0, 72, 640, 144]],
])('a region %s', (_what, changes, rect, expected) => {
  const { left, top, width, height } = placeRegion({ ...region, ...changes }, { rect, anchor: null });
  expect([left, top, width, height].map((value) => Math.round(value * 100) / 100)).toEqual(expected);
});

test('a region is measured from the corner of another one, and its bubble’s tip, too', () => {
  // The anchor's corner is at 320, 0, and the region adds 64 and 72 to it.
  const frame = { rect: usual, anchor: { ...region, x: 50, y: 0 } };
  expect(placeRegion(region, frame)).toMatchObject({ left: 384, top: 72 });
  expect(placeAnchorPoint(region, frame)).toEqual({ x: 320, y: 180 });
});

test('a bubble’s pointer leaves the side that faces its tip', () => {
  const body = { left: 0, top: 0, width: 200, height: 100 };
  const tip = { x: 190, y: 130 };
  expect(sideFacingPoint(body, tip)).toBe('bottom');
  expect(sideFacingPoint(body, { x: 190, y: 90 })).toBeNull();
  // Centred on the tip, the base would start at 181.5, but the corner radius limits it to 200 - 17
  // - 5 = 178.
  expect(anchoredPointerBase(body, 5, tip, 'bottom', 17)).toEqual({ start: 178, end: 195 });
  expect(speechPointerBase(body, 5, tip, 'bottom', 17)).toEqual({ start: 141.5, end: 158.5 });
});
