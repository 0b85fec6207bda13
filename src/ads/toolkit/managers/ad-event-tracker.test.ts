/*
 * Checks which addresses the tracker calls, and how often, by catching each value assigned to an
 * image's src. The embedded setting makes the tracker send at once instead of waiting for a
 * viewability callback, so the calls can be read right after trackEvent.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { adsSdkSettings } from '../core/settings';
import { buildTrackingMacros } from '../model/ad-macros';
import { VastAd } from '../model/vast-ad';
import { AdEventTracker } from './ad-event-tracker';

afterEach(() => vi.restoreAllMocks());

test('an address that an ad shares with its wrapper is called once for each event, or with its own random number', () => {
  const setSource = vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockReturnValue();
  Object.assign(adsSdkSettings, { embeddedInPlayer: true, servicePlayerMode: true });
  const tracker = new AdEventTracker();
  tracker.trackAd(new VastAd(), undefined, buildTrackingMacros(new VastAd()));
  for (const url of ['https://a.example/', 'https://a.example/[CACHEBUSTING]']) {
    for (const name of ['mute', 'mute', 'start', 'start']) tracker.trackingEvents.addTrackingUrl(name, url);
  }
  for (const event of ['mute', 'mute', 'start']) tracker.trackEvent(event);
  const urls = setSource.mock.calls.map(([url]) => url);
  expect(urls.filter((url) => url === 'https://a.example/')).toHaveLength(3);
  // The plain address counts once here. The one with the random number is listed twice per event,
  // so three events give 2 * 3 = 6 different addresses.
  expect(new Set(urls).size).toBe(1 + 6);
});

test('each impression is reported once, in order, but only the first 200', () => {
  const setSource = vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockReturnValue();
  Object.assign(adsSdkSettings, { embeddedInPlayer: true, servicePlayerMode: true });
  const ad = new VastAd();
  const urls = Array.from({ length: 60_000 }, (_, i) => `https://a.example/${i}`);
  // The first address is added twice. Duplicates must go before the list is cut to 200, or only
  // 199 different addresses would be called.
  ad.impressionUrls.push(urls[0], ...urls);
  const tracker = new AdEventTracker();
  tracker.trackAd(ad, undefined, {});
  tracker.trackEvent('impression');
  expect(setSource.mock.calls.map(([url]) => url)).toEqual(urls.slice(0, 200));
});
