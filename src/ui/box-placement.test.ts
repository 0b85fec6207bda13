/*
 * Table cases place a 100 by 50 box in a 1000 by 500 viewport and compare the whole result,
 * including the status bits. The last test inverts an easing curve numerically.
 */
import { expect, test } from 'vitest';
import { positionBoxAtCoordinate } from './box-placement';
import { BezierCurve } from './easing';

const SIZE = { width: 100, height: 50 };
const VIEWPORT = { left: 0, top: 0, right: 1000, bottom: 500 };

// The numbers after the anchor are `corner` and `overflow`. Overflow 5 is 1 + 4, a move on both
// axes: x 950 becomes 1000 - 100 = 900, and the status is 1 | 2 = 3. With 65 = 1 + 64, the anchor
// at 1200 lies outside, so nothing moves.
test.each([
  ['moves into the viewport', { x: 950, y: 480 }, 0, 5, { left: 900, top: 450, width: 100, height: 50, status: 3 }],
  ['shrinks to fit', { x: 950, y: -20 }, 0, 48, { left: 950, top: 0, width: 50, height: 50, status: 12 }],
  ['only reports', { x: -5, y: 480 }, 0, 10, { left: -5, top: 480, width: 100, height: 50, status: 144 }],
  [
    'stays when anchored outside',
    { x: 1200, y: 10 },
    0,
    65,
    { left: 1200, top: 10, width: 100, height: 50, status: 0 },
  ],
  [
    'hangs from its bottom right corner',
    { x: 300, y: 300 },
    5,
    0,
    { left: 200, top: 250, width: 100, height: 50, status: 0 },
  ],
])('a box %s', (_, anchor, corner, overflow, expected) => {
  expect(positionBoxAtCoordinate(anchor, SIZE, corner, null, VIEWPORT, overflow)).toEqual(expected);
});

test('a box without a viewport is told apart', () => {
  // Overflow must not be 0 here, because that returns status 0 before the viewport is looked at.
  expect(positionBoxAtCoordinate({ x: 1, y: 1 }, SIZE, 0, null, null, 5).status).toBe(256);
});

test('solveBezierT finds the parameter of an x value', () => {
  const ease = new BezierCurve(0, 0, 0.4, 0, 0.2, 1, 1, 1);
  expect([ease.solveBezierT(-1), ease.solveBezierT(0), ease.solveBezierT(1), ease.solveBezierT(2)]).toEqual([
    0, 0, 1, 1,
  ]);
  for (const x of [0.01, 0.3, 0.5, 0.97]) expect(ease.getBezierPointX(ease.solveBezierT(x))).toBeCloseTo(x, 4);
});
