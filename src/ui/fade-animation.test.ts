/*
 * Steps a fade through fake time and checks visibility, the `aria-hidden` mark and the callback.
 * Hiding takes 100 ms here, as the last constructor argument overrides the duration of 200.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FadeAnimation } from './fade-animation';
import { UiElement } from './ui-component';

let element: UiElement;
let fade: FadeAnimation;
const afterHide = vi.fn();

beforeEach(() => {
  vi.useFakeTimers();
  element = new UiElement({ tag: 'div' });
  fade = new FadeAnimation(element, 200, true, 100);
});

afterEach(() => {
  fade.dispose();
  vi.useRealTimers();
  afterHide.mockClear();
});

const isMarkedHidden = () => element.element.hasAttribute('aria-hidden');

test('hides after its delay, tells so, and shows again', () => {
  fade.hide(afterHide);
  // Ignored, callback included, because a hide is already pending.
  fade.hide(() => expect.unreachable());
  vi.advanceTimersByTime(99);
  expect([element.visible, isMarkedHidden()]).toEqual([true, true]);
  vi.advanceTimersByTime(1);
  expect([element.visible, isMarkedHidden()]).toEqual([false, false]);
  vi.advanceTimersByTime(1);
  expect(afterHide).toHaveBeenCalledOnce();

  // Does nothing, as the element is already hidden.
  fade.hide(afterHide);
  fade.show(50);
  vi.advanceTimersByTime(50);
  expect([element.visible, isMarkedHidden()]).toEqual([true, true]);
  vi.advanceTimersByTime(10);
  expect(isMarkedHidden()).toBe(false);
  // Without a new callback, the stored one runs again, which makes the second call.
  fade.hide();
  vi.runAllTimers();
  expect(afterHide).toHaveBeenCalledTimes(2);
});

test('a change of mind takes effect at once and runs no callback', () => {
  fade.hide(afterHide);
  // Completes the pending hide and shows the element again in the same call, which also stops the
  // timer that would have run the callback.
  fade.show();
  expect([element.visible, isMarkedHidden()]).toEqual([true, false]);
  fade.hide(afterHide);
  // Hides at once but leaves the callback's timer running. The following `show` stops it.
  fade.stop();
  expect(element.visible).toBe(false);
  fade.show();
  vi.runAllTimers();
  expect([element.visible, afterHide.mock.calls.length]).toEqual([true, 0]);

  element.hide();
  fade.show(50);
  fade.stop();
  expect([element.visible, isMarkedHidden()]).toEqual([true, false]);

  element.hide();
  fade.show(50);
  // Cancels a show that is still pending, so the element just stays hidden and this callback isn't
  // stored.
  fade.hide(afterHide);
  vi.runAllTimers();
  expect([element.visible, afterHide.mock.calls.length]).toEqual([false, 0]);
});
