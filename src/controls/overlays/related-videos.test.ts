/*
 * Checks the tile sizes that computeRelatedLayout returns for a player, a number of videos and a
 * free height, including cases without room.
 */
import { expect, test } from 'vitest';
import { computeRelatedLayout } from './related-videos';

// With 200 pixels left, three columns would need 103 + 100, so the strip gets four: 576 / 4 - 8 =
// 136.
test.each([
  [640, 360, 9, undefined, { stripWidth: 576, tileWidth: 184, imageHeight: 103, gap: 8, buttonBottom: 95.5 }],
  [640, 360, 9, 200, { stripWidth: 576, tileWidth: 136, imageHeight: 76, gap: 8, buttonBottom: 82 }],
  [1280, 720, 9, undefined, { stripWidth: 1176, tileWidth: 376, imageHeight: 211, gap: 16, buttonBottom: 149.5 }],
  [640, 360, 9, 90, null],
  [640, 360, 9, 110, null],
  [640, 360, 0, undefined, null],
  [300, 150, 9, undefined, null],
])('a player of %d by %d with %d other videos and %s pixels left', (width, height, count, available, layout) => {
  expect(computeRelatedLayout({ width, height }, count, available)).toEqual(layout);
});
