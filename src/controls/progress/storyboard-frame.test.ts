/*
 * Runs `placeStoryboardFrame` on a table of boxes and compares the returned size and the styles it
 * sets.
 */
import { expect, test } from 'vitest';
import { placeStoryboardFrame } from './storyboard-frame';

const large = { url: 'https://a/"b.jpg', column: 3, row: 2, columns: 10, rows: 10, width: 1600, height: 900 };
/**
 * Frames of 48 by 27 pixels are low enough to lose part of their last row: at scale 160 / 48, the
 * height is 90 - 0.3 = 89.7.
 */
const small = { ...large, width: 480, height: 270 };

test.each([
  ['the size of the box', large, 160, 160, false, [158, 90], '-480px -180px', '1600px 900px', ''],
  ['a smaller box', large, 141, 141, false, [138.73, 79], '-423px -158px', '1410px 790px', ''],
  ['a larger box', small, 160, 160, false, [159.4, 89.7], '-480px -180px', '1600px 900px', ''],
  ['the whole player', large, 640, 360, true, [639.5, 360], '-1920px -720px', '6400px 3600px', '0px 1px 0px 0px'],
])('a frame in %s', (_, frame, width, height, centered, size, position, sheetSize, margin) => {
  const element = document.createElement('div');
  const placed = placeStoryboardFrame(element, frame, width, height, centered);
  // Rounds to two decimals, as 141 - 2 / 0.88125 gives 138.7305.
  expect([placed.width, placed.height].map((side) => Math.round(100 * side) / 100)).toEqual(size);
  const { style } = element;
  expect([style.backgroundPosition, style.backgroundSize, style.margin]).toEqual([position, sheetSize, margin]);
  // The quote in the address must be escaped, or it would end the CSS string early.
  expect(style.backgroundImage).toBe('url("https://a/%22b.jpg")');
});
