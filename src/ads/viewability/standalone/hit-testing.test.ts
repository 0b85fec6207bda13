/*
 * Tests the visible share and the boundary search against simulated windows, where a point counts
 * as hit if it lies in the `shown` rectangle.
 */
import { expect, test } from 'vitest';
import { makeRect, type Rect } from '../rectangles';
import { hitTestFraction, searchBoundary } from './hit-testing';

/**
 * With an inset of 2, the tested points run from 1 to 101, so the total is 100 x 100. The middle
 * part gives 21 x 51 / 10,000, about 0.107, which is close enough to 0.1.
 */
const square = makeRect(0, 0, { width: 103, height: 103 });

test.each<[string, Rect, number]>([
  ['all', makeRect(-50, -50, { width: 300, height: 300 }), 1],
  ['the top left quarter', makeRect(-50, -50, { width: 101, height: 101 }), 0.25],
  ['the right half', makeRect(51, -50, { width: 300, height: 300 }), 0.5],
  ['a part in the middle', makeRect(41, 26, { width: 21, height: 51 }), 0.1],
  ['nothing', makeRect(200, 0, { width: 50, height: 50 }), 0],
])('looks at single points find that %s shows', (_, shown, fraction) => {
  const hit = (x: number, y: number) => x >= shown.left && x <= shown.right && y >= shown.top && y <= shown.bottom;
  expect(hitTestFraction(square, { x: 0, y: 0 }, 2, hit)).toBeCloseTo(fraction, 1);
});

test('a boundary is found in both directions', () => {
  expect(searchBoundary(0, 100, (x) => x <= 37)).toBe(37);
  expect(searchBoundary(100, 0, (x) => x >= 63)).toBe(63);
});
