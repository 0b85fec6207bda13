/*
 * Checks which companions a slot of 300 x 250 accepts. The table varies one entry's size and the
 * criteria; the later tests cover alternatives, sequence numbers and an invalid slot.
 */
import { expect, test } from 'vitest';
import type { CompanionEntry } from './companion-entry';
import { type CompanionSelectionCriteria, CompanionSelector } from './companion-selector';
import { LinearCreative } from './creatives';
import { CompanionCreative } from './resource-creatives';
import { VastAd } from './vast-ad';

const slot = { width: 300, height: 250 };
/**
 * Without a percentage the selector uses 90, so widths from 270 to 300 and heights from 225 to 250
 * pass.
 */
const near = { sizeCriteria: 'SelectNearMatch' } as const;

/**
 * The resource must not be blank, or the selector would reject the entry before it looks at the
 * size.
 */
function makeEntry(
  width: number,
  height: number,
  type = 'image/png',
  alternatives: CompanionEntry[] = [],
): CompanionEntry {
  const creative = new CompanionCreative('', { width, height }, 'Static', type, 'x');
  return { creative, alternatives, adSlotId: 'side', builtByToolkit: false };
}

// A percentage of 150 is out of range and falls back to 90, so height 224 misses 225. For 340 x
// 297 the scale is 250 / 297, about 0.84, which leaves a width of about 286, above the needed 270.
test.for<[width: number, height: number, criteria: CompanionSelectionCriteria, fits: boolean]>([
  [300, 250, {}, true],
  [300, 240, {}, false],
  [300, 240, near, true],
  [300, 240, { ...near, nearMatchPercent: 99 }, false],
  [300, 224, { ...near, nearMatchPercent: 150 }, false],
  [600, 500, { ...near, resizeCriteria: 'ResizeSmaller' }, true],
  [340, 297, { ...near, resizeCriteria: 'ResizeSmaller' }, true],
  [600, 500, { ...near, resizeCriteria: 'Other' as 'ResizeSmaller' }, false],
  [1, 1, { sizeCriteria: 'IgnoreSize' }, true],
  [300, 250, { resourceType: 'Html' }, false],
  [300, 250, { creativeType: 'Flash' }, false],
  [300, 250, { adSlotIds: ['top'] }, false],
  [300, 250, { adSlotIds: ['top', 'side'] }, true],
])('%i x %i under %o: %s', ([width, height, criteria, fits]) => {
  const entries = [makeEntry(width, height)];
  expect(new CompanionSelector(slot, criteria).selectCompanions(entries)).toEqual(fits ? entries : []);
});

test('another form of a companion may fit; its number must be that of the video', () => {
  const alternative = makeEntry(300, 250);
  const entry = makeEntry(300, 250, 'application/flash', [makeEntry(1, 1), alternative]);
  const select = () => new CompanionSelector(slot).selectCompanions([entry]);
  expect(select()).toEqual([alternative]);
  // The entry's own sequence is still 0, which counts as unset, so the selected number 2 excludes
  // nothing yet.
  entry.creative.ad = Object.assign(new VastAd(), {
    selectedCreative: Object.assign(new LinearCreative(), { sequence: 2 }),
  });
  expect(select()).toEqual([alternative]);
  // Now 1 differs from 2. The entry is dropped before its alternatives are tried.
  entry.creative.sequence = 1;
  expect(select()).toEqual([]);
});

test('a place needs a size', () => {
  expect(() => new CompanionSelector({ width: 0, height: 250 })).toThrow(/slot size/);
});
