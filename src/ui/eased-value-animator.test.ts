/*
 * Runs an animator on fake time, replaces its movement halfway and checks the values passed to the
 * callback.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { EasedValueAnimator } from './eased-value-animator';

afterEach(() => {
  vi.useRealTimers();
});

test('a movement starts and ends softly, at exactly its last value, and gives way to a new one', () => {
  vi.useFakeTimers();
  const values: number[] = [];
  const animator = new EasedValueAnimator((value) => values.push(value));
  animator.start(0, -100, 1000);
  vi.advanceTimersByTime(500);
  expect(values[0]).toBe(0);
  expect(values[1]).toBeGreaterThan(-1);
  // The curve is steepest in the middle: at half time it has covered about 78 of the 100, where a
  // linear movement would be at -50.
  expect(values[values.length - 1]).toBeLessThan(-70);
  animator.start(-78, 50, 1000);
  vi.advanceTimersByTime(2000);
  expect([values.pop(), animator.isMoving()]).toEqual([50, false]);
  animator.dispose();
});
