/*
 * Checks the edge cases of ad break offsets and of flags whose keys differ in case.
 */
import { expect, test } from 'vitest';
import { AdBreakPosition } from './ad-break-position';
import { getFlagIgnoreCase } from './boolean-flags';

test('the offset of an ad break', () => {
  // Kind 4 isn't among the named kinds and yields -100.
  const offsets = [new AdBreakPosition(2, 30), ...[1, 3, 4].map((kind) => new AdBreakPosition(kind))];
  expect(offsets.map((position) => position.getAdBreakOffset())).toEqual([30, 0, -1, -100]);
  // NaN is a number, but fails the comparison with 0.
  for (const offset of [undefined, -1, Number.NaN]) {
    expect(() => new AdBreakPosition(5, offset)).toThrow('Must have valid offset');
  }
  expect(() => new AdBreakPosition(1, 0)).toThrow('Must not have offset');
});

// In the second row, the text "0" is truthy, so the exact key decides.
test.for<[flags: Record<string, unknown>, isSet: boolean]>([
  [{ blockAllAds: 'True' }, true],
  [{ blockAllAds: '0', BLOCKALLADS: '1' }, false],
  [{ blockallads: 1 }, true],
  [{ other: '1' }, false],
])('flag in %o: %s', ([flags, isSet]) => {
  expect(getFlagIgnoreCase(flags, 'blockAllAds')).toBe(isSet);
});
