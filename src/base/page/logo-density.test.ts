/*
 * Checks that `updateLogoDensity` changes only bit 26 (0x4000000) of the word `f4`.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { getPrefsFlagWord, setPrefsFlagWord } from '../storage/user-preferences';
import { updateLogoDensity } from './logo-density';

afterEach(() => {
  vi.unstubAllGlobals();
  setPrefsFlagWord('f4', 0);
});

// In the third row, 0x84000001 - 0x4000000 = 0x80000001, so the top bit survives. In the last, the
// word becomes 0, which reads back as null.
test.each([
  { ratio: 2, before: 0, after: 0x4000000 },
  { ratio: 2, before: 0x4000001, after: 0x4000001 },
  { ratio: 1, before: 0x84000001, after: 0x80000001 },
  { ratio: 1, before: 0x4000000, after: null },
])('a pixel ratio of $ratio changes only its own preference in $before', ({ ratio, before, after }) => {
  vi.stubGlobal('devicePixelRatio', ratio);
  setPrefsFlagWord('f4', before);
  updateLogoDensity();
  expect(getPrefsFlagWord('f4')).toBe(after);
});
