/*
 * Checks when the half-duration criterion is met, and how custom metric texts are parsed and
 * turned into viewing times. `watchAd()` feeds an ad one stats update, so the given time is its
 * whole viewing history. The criterion is judged by its text form, the other functions by their
 * return values.
 */
import { expect, test, vi } from 'vitest';
import { MeasuredAd } from '../measured-ad';
import { ViewabilityState } from '../viewability-state';
import {
  AudibleHalfDurationCriterion,
  type CustomMetricSpec,
  customMetricValue,
  parseCustomMetricSpec,
} from './ad-server-criteria';

/** Returns an ad that was fully visible and audible for this many milliseconds. */
function watchAd(milliseconds: number, changes: Partial<MeasuredAd> = {}): MeasuredAd {
  const ad = Object.assign(new MeasuredAd(new ViewabilityState(), 'ad1'), changes);
  const seen = { ...ad.currentState, exposure: 1, volume: 1 };
  ad.stats.update(milliseconds, seen, seen, false, true);
  return ad;
}

// 14,999 ms of a 20,000 ms ad fall 1 ms short, while 3000 of 6000 ms pass as exactly half. The "s"
// marks a met criterion; reason bits of 4 give ":4" instead.
test.each<[string, number, Partial<MeasuredAd>, number, string]>([
  ['a long time', 15_000, {}, 0, '14s'],
  ['too little before the midpoint', 14_999, { duration: 20_000 }, 0, '14'],
  ['half of a short ad', 3000, { duration: 6000, isMidpointReached: true }, 0, '14s'],
  ['less than half of it', 2999, { duration: 6000, isMidpointReached: true }, 0, '14'],
  ['enough, but the ad server asks for more', 15_000, {}, 4, '14:4'],
])('half of an ad was seen and heard: %s', (_, time, changes, reasonBits, text) => {
  const criterion = new AudibleHalfDurationCriterion({ evaluate: () => reasonBits });
  criterion.check(watchAd(time, changes));
  expect(String(criterion)).toBe(text);
});

test('the metrics that ad servers ask for', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(parseCustomMetricSpec('Threshold=0.5,audible=1')).toEqual({ threshold: '0.5', audible: '1' });
  // These fail in turn for a value above 1, an inherited key, a missing value and a second equals
  // sign.
  expect(['threshold=2', 'constructor=1', 'metric', 'audible=1=1'].map(parseCustomMetricSpec)).toEqual(
    Array(4).fill(null),
  );
  expect(warn).toHaveBeenCalledWith('Entry (threshold, 2) is invalid.');
  warn.mockRestore();
  const spec: CustomMetricSpec = { audible: true, minimum: 0, maximum: -1, metric: 'mtos' };
  // Without a threshold the value is 0, although 900 ms were watched.
  expect([spec, { ...spec, threshold: 0.5 }].map((each) => customMetricValue(each, watchAd(900)))).toEqual([0, 900]);
});
