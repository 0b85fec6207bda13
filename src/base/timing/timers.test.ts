/*
 * Tests the timers and call limits on a simulated clock, so that delays pass only when a test
 * advances it. The clock is replaced before each test and restored afterwards, so that no test
 * leaves it simulated for the next. Mock callbacks record how often, and with which arguments,
 * they were called.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AnimationFrameTimer } from './animation-frame-timer';
import { Debouncer, Throttle } from './call-limits';
import { OneShotTimer } from './timers';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('OneShotTimer keeps its time when started only if idle, and never runs after disposal', () => {
  const callback = vi.fn();
  const timer = new OneShotTimer(callback, 100);
  timer.start();
  vi.advanceTimersByTime(60);
  // 60 of the 100 ms have passed. A restart here would move the call to 160 ms, and the check at
  // 100 ms would find none.
  timer.startTimerIfIdle(100);
  vi.advanceTimersByTime(40);
  expect(callback).toHaveBeenCalledTimes(1);
  // The timer has already run, so this adds no call. The next line calls back even when idle,
  // which makes two.
  timer.fireTimerIfPending();
  timer.fireTimerNow();
  expect(callback).toHaveBeenCalledTimes(2);
  timer.start();
  timer.dispose();
  timer.fireTimerNow();
  vi.runAllTimers();
  expect(callback).toHaveBeenCalledTimes(2);
});

test('Throttle runs the first call at once and the latest at the interval’s end, none while paused', () => {
  const action = vi.fn();
  const throttle = new Throttle<[number]>(action, 100);
  for (const value of [1, 2, 3]) throttle.fire(value);
  expect(action.mock.calls).toEqual([[1]]);
  vi.advanceTimersByTime(100);
  expect(action.mock.calls).toEqual([[1], [3]]);
  throttle.pause();
  throttle.fire(4);
  vi.advanceTimersByTime(500);
  expect(action).toHaveBeenCalledTimes(2);
  // The held call 4 runs on resuming, without the clock moving.
  throttle.resume();
  expect(action).toHaveBeenLastCalledWith(4);
});

test('Debouncer waits for the calls to pause and takes the latest, none while paused itself', () => {
  const action = vi.fn();
  const debouncer = new Debouncer<[number]>(action, 100);
  for (const value of [1, 2, 3]) {
    debouncer.fire(value);
    // Stops 1 ms short of the delay, so each further call finds the previous one still waiting.
    vi.advanceTimersByTime(99);
  }
  expect(action).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(action.mock.calls).toEqual([[3]]);
  debouncer.pause();
  debouncer.fire(4);
  vi.advanceTimersByTime(500);
  debouncer.resume();
  expect(action.mock.calls).toEqual([[3], [4]]);
  debouncer.fire(5);
  debouncer.stop();
  vi.runAllTimers();
  expect(action).toHaveBeenCalledTimes(2);
});

test('AnimationFrameTimer calls back at one frame, however often it is started, and at none once stopped', () => {
  const callback = vi.fn();
  const timer = new AnimationFrameTimer(callback);
  timer.start();
  timer.stop();
  vi.advanceTimersToNextFrame();
  expect(callback).not.toHaveBeenCalled();
  timer.start();
  timer.start();
  timer.startIfIdle();
  vi.advanceTimersToNextFrame();
  expect(callback).toHaveBeenCalledTimes(1);
  expect(timer.isActive()).toBe(false);
});
