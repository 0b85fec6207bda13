/*
 * Checks the wall's size and number of tiles for several areas, then the exact places of tiles in
 * one of them.
 */
import { expect, test } from 'vitest';
import { computeWallLayout } from './wall-layout';

// In the first case, 3 × 2 tiles measure 576 × 216. The height grows by 1.21 to 261.36 and is
// rounded down.
test.each([
  { area: [576, 310], count: 12, size: [576, 261], tiles: 6 },
  { area: [576, 310], count: 3, size: [576, 130], tiles: 3 },
  // Tiles grow to twice their smallest size, and by another 21 % to fill more of the area.
  { area: [2000, 1000], count: 4, size: [929, 522], tiles: 4 },
  { area: [256, 88], count: 12, size: [189, 88], tiles: 1 },
  { area: [136, 12], count: 12, size: [25, 12], tiles: 0 },
  { area: [0, 0], count: 12, size: [0, 0], tiles: 0 },
])('an area of $area and $count suggestions: $tiles tiles', ({ area: [width, height], count, size, tiles }) => {
  const layout = computeWallLayout({ width, height }, count);
  expect([[layout.width, layout.height], layout.tiles.length]).toEqual([size, tiles]);
});

test('tiles stand column by column and leave no gap at the edges', () => {
  const { tiles } = computeWallLayout({ width: 576, height: 310 }, 12);
  expect(tiles.slice(0, 3)).toEqual([
    { left: 0, top: 0, width: 189, height: 128, delay: 0 },
    { left: 0, top: 132, width: 189, height: 129, delay: 0.1 },
    { left: 193, top: 0, width: 189, height: 128, delay: 0.1 },
  ]);
  // The last tile starts at 386 and is 190 wide, one pixel more than the others, which takes up
  // the rounding.
  expect(tiles[5].left + tiles[5].width).toBe(576);
});
