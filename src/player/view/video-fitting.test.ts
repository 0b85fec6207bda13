/*
 * Checks the size arithmetic as plain numbers, with no DOM. The first table covers rounding to
 * 16:9, the second fits pictures into one 640 x 360 player, and the last test covers the mode that
 * leaves out cropped parts.
 */
import { expect, test } from 'vitest';
import { fitVideoSize, snapAspectRatio } from './video-fitting';

const WIDE = 16 / 9;
const NONE = Number.NaN;

test.each([
  [1280, 721, WIDE],
  [854, 481, WIDE],
  [1280, 1000, 1.28],
  [640, 0, WIDE],
  [0, 0, WIDE],
  [300, 600, 0.5],
])('%d x %d has a ratio of %d', (width, height, ratio) => {
  // `toBe` demands the exact quotient of 16 / 9, not a near value. 1280 x 721 passes only through
  // the height check: 1280 / (16 / 9) is 720, one pixel off, while the width is off by about 1.8.
  expect(snapAspectRatio(width, height)).toBe(ratio);
});

test.each([
  ['the same shape', WIDE, {}, 640, 360, WIDE],
  ['an unknown shape', NONE, {}, 640, 360, WIDE],
  ['bars at the sides', 4 / 3, {}, 480, 360, 4 / 3],
  ['bars above and below', 2, {}, 640, 320, 2],
  ['stretched', 4 / 3, { stretch: WIDE }, 640, 360, WIDE],
  ['no sensible stretching', 4 / 3, { stretch: 0 }, 480, 360, 4 / 3],
  ['cropped to the player', 4 / 3, { crop: WIDE }, 640, 480, 4 / 3],
  ['whole width', 4 / 3, { crop: Number.POSITIVE_INFINITY }, 640, 480, 4 / 3],
  ['whole height', 2, { crop: 0 }, 720, 360, 2],
])('a picture in a player of 640 x 360: %s', (_name, ratio, shape, width, height, aspectRatio) => {
  const picture = fitVideoSize({ width: 640, height: 360 }, ratio, { stretch: NONE, crop: NONE, ...shape });
  expect([picture.width, picture.height, picture.aspectRatio].map((value) => value.toFixed(6))).toEqual(
    [width, height, aspectRatio].map((value) => value.toFixed(6)),
  );
});

test('what is cropped can be left out', () => {
  const size = { width: 640, height: 360 };
  expect(fitVideoSize(size, 2, { stretch: NONE, crop: 0 }, true)).toMatchObject(size);
  // The visible box has the ratio 1, so it is 360 x 360. Without `true` the picture would be 720 x
  // 360.
  expect(fitVideoSize(size, 2, { stretch: NONE, crop: 1 }, true)).toMatchObject({ width: 360, height: 360 });
});
