/*
 * Checks that fractions are clamped to 0 and 1.
 */
import { expect, test } from 'vitest';
import { SeekRange } from './seek-range';

test('a fraction stays inside the range, and an empty range has none', () => {
  const range = new SeekRange(10, 20);
  expect([5, 15, 25].map((value) => range.getFractionInRange(value))).toEqual([0, 0.5, 1]);
  // The length is 0, so the default is returned instead of 0 / 0.
  const empty = new SeekRange(10, 10);
  expect([empty.getFractionInRange(10, 0), empty.getFractionInRange(10)]).toEqual([0, Number.POSITIVE_INFINITY]);
});
