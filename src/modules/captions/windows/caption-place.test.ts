/*
 * Checks the arithmetic of window placement without a page: a fixed player size and fixed bar
 * heights replace measurements. `makePlace` builds a place and fits it at once, because `box` has
 * no real values before `fit`. The tests then read the result, or call `standClearOf` or `moveTo`
 * and fit again to see what lasts.
 */
import { expect, test } from 'vitest';
import type { CaptionWindowParams } from './caption-cues';
import { CaptionPlace } from './caption-place';

/**
 * The margins of 2 percent leave a 200 x 60 window a `left` from 20 to 780 and a `top` from 10 to
 * 430.
 */
const player = { width: 1000, height: 500 };
const barHeights = { top: 40, bottom: 50 };
const lowerMiddle = { anchorPoint: 7, anchorHorizontal: 50, anchorVertical: 100 };

/** Windows are 200 x 60 pixels, unless a test says otherwise. */
function makePlace(params: CaptionWindowParams, cueParams = params, height = 60): CaptionPlace {
  // Only `cueParams` decides whether the window has its own place, so passing `{}` lets others
  // push it.
  const place = new CaptionPlace(cueParams, { ...params }, player, (bar) => barHeights[bar]);
  place.fit(200, height);
  return place;
}

test.each<[string, CaptionWindowParams, left: number, top: number, bar?: string]>([
  ['in the lower middle', lowerMiddle, 400, 430, 'bottom'],
  ['in the upper left corner', { anchorPoint: 0, anchorHorizontal: 0, anchorVertical: 0 }, 20, 10, 'top'],
  ['at the right edge', { anchorPoint: 5, anchorHorizontal: 100, anchorVertical: 50 }, 780, 220],
  ['inside the player', { anchorPoint: 0, anchorHorizontal: 100, anchorVertical: 100 }, 780, 430, 'bottom'],
])('a window stands %s', (_place, params, left, top, bar) => {
  const place = makePlace(params);
  expect(place.box).toEqual({ left: expect.closeTo(left), top: expect.closeTo(top), width: 200, height: 60 });
  expect(place.bar).toBe(bar);
});

test('windows without a place of their own move up, with and without bars', () => {
  const [first, second] = [makePlace(lowerMiddle, {}), makePlace(lowerMiddle, {})];
  expect(second.standClearOf([first])).toBe(true);
  expect([first.box.top, second.box.top, second.extraRise]).toEqual([430, 370, 0].map((n) => expect.closeTo(n)));
  // The second window stays up, even when the first one has gone.
  second.fit(200, 60);
  expect([second.standClearOf([]), second.box.top]).toEqual([false, expect.closeTo(370)]);
  // The shown bar pushes the lower window into the middle one, which itself doesn't move for the bar.
  const middle = makePlace({ ...lowerMiddle, anchorPoint: 4, anchorVertical: 56.25 });
  // Its top is 350, or 300 above the shown bar. There it would overlap the middle window, which
  // begins at 250, so it rises 190 more, to 110.
  const low = makePlace(lowerMiddle, {}, 140);
  low.standClearOf([middle]);
  expect([middle.bar, middle.box.top, low.box.top, low.extraRise]).toEqual([
    undefined,
    ...[250, 350, 190].map((n) => expect.closeTo(n)),
  ]);
});

test.each([
  [30, 20],
  [300, 200],
  [450, 430],
  [770, 150],
])('a window stays where the viewer leaves it, at %i, %i', (left, top) => {
  // `moveTo` writes into this object, so a copy keeps `lowerMiddle` intact for other cases.
  const params = { ...lowerMiddle };
  const place = makePlace(params);
  place.moveTo({ left, top, width: 200, height: 60 });
  place.fit(200, 60);
  expect(place.box).toMatchObject({ left: expect.closeTo(left), top: expect.closeTo(top) });
  expect(makePlace(params).box).toEqual(place.box);
});
