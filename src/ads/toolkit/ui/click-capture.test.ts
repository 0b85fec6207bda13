/*
 * Feeds made-up touch events to a ClickCapture and counts the clicks it raises. The setup imitates
 * an iPhone, so that attach chooses the touch listeners, and fake timers control the wait for a
 * second tap.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ClickCapture } from './click-capture';

const OS_12 = 'Mozilla/5.0 (iPhone; CPU iPhone OS 12_0 like Mac OS X)';
let element: HTMLElement;

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(OS_12);
  // The user agent alone isn't enough, because attach also looks for this property.
  Object.assign(document, { ontouchstart: null });
  element = document.createElement('div');
});

afterEach(() => {
  Reflect.deleteProperty(document, 'ontouchstart');
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/** `touches` are the fingers on the element, with their ids and positions. */
function touch(type: string, touches: [identifier: number, clientX: number][], changed = touches): void {
  const toList = (list: typeof touches) => list.map(([identifier, clientX]) => ({ identifier, clientX, clientY: 0 }));
  element.dispatchEvent(
    Object.assign(new Event(`touch${type}`), { touches: toList(touches), changedTouches: toList(changed) }),
  );
}

/**
 * A slip of 4 stays within the 5 pixels allowed, while 6 makes the touch a drag.
 */
const tap = (id: number, slip = 0) => {
  touch('start', [[id, 10]]);
  touch('move', [[id, 10 + slip]]);
  touch('end', [], [[id, 10 + slip]]);
};

test.for<[what: string, act: () => void, clicks: number]>([
  ['a tap', () => tap(1), 1],
  ['a tap of an unsteady finger', () => tap(1, 4), 1],
  ['a drag', () => tap(1, 6), 0],
  ['a double tap', () => [1, 2].map((id) => tap(id)), 0],
  [
    'two fingers',
    () => {
      touch('start', [
        [1, 0],
        [2, 9],
      ]);
      // The last finger lifts alone, but its touch began with two fingers, so it still doesn't
      // count.
      touch('end', [[1, 0]], [[2, 9]]);
      touch('end', [], [[1, 0]]);
    },
    0,
  ],
])('%s', ([, act, clicks]) => {
  const capture = new ClickCapture();
  const onClick = vi.fn();
  capture.listen('click', onClick);
  capture.attach(element);
  act();
  // Even a valid tap is held back for 300 ms, in case a second one follows.
  expect(onClick).not.toHaveBeenCalled();
  vi.advanceTimersByTime(300);
  expect(onClick).toHaveBeenCalledTimes(clicks);
  capture.dispose();
});
