/*
 * Checks on a fake clock that `PausableTimeout` keeps its elapsed time across a pause.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { PausableTimeout } from './pausable-timeout';

afterEach(() => {
  vi.useRealTimers();
});

test('only the time in which it runs counts', () => {
  vi.useFakeTimers();
  const callback = vi.fn();
  const timeout = new PausableTimeout(callback, 15_000);
  timeout.start();
  vi.advanceTimersByTime(10_000);
  timeout.pause();
  vi.advanceTimersByTime(60_000);
  timeout.start();
  // 10,000 + 4,999 = 14,999 ms have now run, one short of the delay.
  vi.advanceTimersByTime(4999);
  expect(callback).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(callback).toHaveBeenCalledOnce();
});
