/*
 * Checks with fake timers that a jump of the clock, as after a page was suspended, does not use up
 * a `PatienceTimer`'s delay.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { runningMs } from '../page/page-clock';
import { PatienceTimer } from './patience-timer';

afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test('time in which the page stood still counts for a moment at most', () => {
  vi.useFakeTimers();
  const onEnd = vi.fn();
  const timer = new PatienceTimer(onEnd);
  const start = runningMs();
  timer.start(15_000);
  vi.advanceTimersByTime(5000);
  // Taken before the spy replaces it, so that the replacement does not call itself.
  const { now } = performance;
  vi.spyOn(performance, 'now').mockImplementation(() => now.call(performance) + 60_000);
  vi.advanceTimersByTime(8000);
  // Only 5000 + 8000 = 13,000 ms have run, although the clock has moved by 73,000 ms.
  expect([onEnd.mock.calls, timer.isActive()]).toEqual([[], true]);
  expect(runningMs() - start).toBeLessThan(15_000);
  vi.advanceTimersByTime(2000);
  expect([onEnd.mock.calls, timer.isActive()]).toEqual([[[]], false]);
  expect(runningMs() - start).toBeGreaterThanOrEqual(15_000);
});
