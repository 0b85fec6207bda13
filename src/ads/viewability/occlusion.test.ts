/*
 * Checks positions and occlusion with real layout across nested windows, so it needs a browser and
 * a readable top window. The box goes into the top document and must be taken out again at the
 * end.
 */
import { expect, test } from 'vitest';
import { isOccluded } from './occlusion';
import { findPagePosition, intersectRects, makeRect } from './rectangles';

test('a frame shows its ad, a box above it hides it', () => {
  document.body.innerHTML = `
    <iframe srcdoc="" style="position: fixed; left: 20px; top: 10px; width: 200px; height: 100px; border: 5px solid">
    </iframe>`;
  const frame = document.querySelector('iframe')!;
  const ad = frame.contentDocument!.createElement('div');
  ad.style.cssText = 'position: absolute; left: 30px; top: 40px; width: 50px; height: 20px';
  frame.contentDocument!.body.append(ad);
  const position = findPagePosition(ad, window);
  // Frame offset, border and the ad's own offset add up: 20 + 5 + 30 = 55 from the left, 10 + 5 +
  // 40 = 55 from the top.
  expect(position).toEqual(makeRect(55, 55, { width: 50, height: 20 }));

  // The test runs in a frame, but `isOccluded` checks the top window.
  const inTopWindow = findPagePosition(ad, window.top!);
  const viewport = makeRect(0, 0, { width: 5000, height: 5000 });
  expect(isOccluded(inTopWindow, viewport, ad, true)).toBe(false);
  const box = window.top!.document.createElement('div');
  box.style.cssText = 'position: fixed; inset: 0; z-index: 9999';
  window.top!.document.body.append(box);
  expect(isOccluded(inTopWindow, viewport, ad, true)).toBe(true);
  expect(isOccluded(inTopWindow, viewport, ad, false)).toBe(false);
  // The ad ends at 105, where the other rectangle begins, so the common part has width 0 and
  // counts as occluded even without a hit test.
  const touching = intersectRects(position, makeRect(105, 55, { width: 50, height: 20 }));
  expect(isOccluded(touching, viewport, ad, false)).toBe(true);
  box.remove();
  document.body.replaceChildren();
});
