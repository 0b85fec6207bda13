/*
 * Checks the icon morph on a fake clock, for pairs of icons that must have the same drawing
 * commands. It builds two real icons, starts the morph on the first, then looks at the path
 * partway through and after the end.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { EasedProgressAnimator } from './icon-animation';
import { makeDefaultViewIcon, makePauseIcon, makePlayIcon, makeStopIcon, makeTheaterModeIcon } from './icons';
import { UiComponent } from './ui-component';

beforeEach(() => {
  vi.useFakeTimers();
});

afterEach(() => {
  vi.useRealTimers();
});

const getPath = (element: Element) => element.querySelector('path')!.getAttribute('d')!;
/**
 * Minus signs are dropped, so -3 reads as 3. That is enough here, since all paths are read in the
 * same way.
 */
const getNumbers = (path: string) => path.match(/[\d.]+/g)!.map(Number);

test.each([
  [makePlayIcon, makePauseIcon],
  [makePauseIcon, makePlayIcon],
  [makePlayIcon, makeStopIcon],
  [makeTheaterModeIcon, makeDefaultViewIcon],
])('pair %# turns into each other', (makeFirst, makeSecond) => {
  const { element } = new UiComponent(makeFirst());
  const target = getPath(new UiComponent(makeSecond()).element);
  const [from, to] = [getPath(element), target].map(getNumbers);
  const animator = new EasedProgressAnimator();
  animator.morphIconPath(element, makeSecond());

  // 112 ms is 0.56 of the 200 ms that a morph lasts, where the easing formula gives about 0.39.
  vi.advanceTimersByTime(112);
  const middle = getNumbers(getPath(element));
  expect(middle).toHaveLength(to.length);
  const isBetween = middle.every((value, i) => value >= Math.min(from[i], to[i]) && value <= Math.max(from[i], to[i]));
  expect([isBetween, middle.join() !== from.join()]).toEqual([true, true]);

  vi.advanceTimersByTime(200);
  expect(getPath(element)).toBe(target);
  // The morph gave the path a new id, so the shadow copy must point to that one.
  expect(element.querySelector('use')!.href.baseVal).toBe(`#${element.querySelector('path')!.id}`);
  animator.dispose();
});
