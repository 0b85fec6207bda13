/*
 * Checks the geometry helpers with plain numbers, then in a real page. The number tests replace
 * the window by a callback that tells which points show, so they need no layout. The last test
 * nests an ad in a frame and needs a browser whose outer windows can be read.
 */
import { expect, test } from 'vitest';
import { hitTestFraction, isOccluded, searchBoundary } from './hit-testing';
import { findPagePosition, intersectRects, makeRect, type Rect } from './rectangles';

/**
 * With an inset of 2 the looks run from 1 to 101 each way, so fractions are parts of 100 by 100.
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

test('a frame shows its ad, a box above it hides it', () => {
  document.body.innerHTML = `
    <iframe srcdoc="" style="position: fixed; left: 20px; top: 10px; width: 200px; height: 100px; border: 5px solid">
    </iframe>`;
  const frame = document.querySelector('iframe')!;
  const ad = frame.contentDocument!.createElement('div');
  ad.style.cssText = 'position: absolute; left: 30px; top: 40px; width: 50px; height: 20px';
  frame.contentDocument!.body.append(ad);
  const position = findPagePosition(ad, window);
  // The frame's border counts: 20 + 5 + 30 across, 10 + 5 + 40 down.
  expect(position).toEqual(makeRect(55, 55, { width: 50, height: 20 }));

  // The test itself runs in a frame of the page that is looked at.
  const inTopWindow = findPagePosition(ad, window.top!);
  const viewport = makeRect(0, 0, { width: 5000, height: 5000 });
  // The top page finds the frame that runs this test, which lies around the ad and so doesn't
  // cover it.
  expect(isOccluded(inTopWindow, viewport, ad, true)).toBe(false);
  const box = window.top!.document.createElement('div');
  box.style.cssText = 'position: fixed; inset: 0; z-index: 9999';
  window.top!.document.body.append(box);
  expect(isOccluded(inTopWindow, viewport, ad, true)).toBe(true);
  expect(isOccluded(inTopWindow, viewport, ad, false)).toBe(false);
  // The ad ends at 105, where the other rectangle begins, so the overlap has no width.
  const touching = intersectRects(position, makeRect(105, 55, { width: 50, height: 20 }));
  expect(isOccluded(touching, viewport, ad, false)).toBe(true);
  // The box is in the top page, which clearing this document's body doesn't reach.
  box.remove();
  document.body.replaceChildren();
});
