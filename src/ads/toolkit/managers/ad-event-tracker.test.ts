import { afterEach, expect, test, vi } from 'vitest';
import { adsSdkSettings } from '../core/settings';
import { VastAd } from '../model/vast-ad';
import { AdEventTracker } from './ad-event-tracker';

afterEach(() => vi.restoreAllMocks());

test('each impression is reported once, in order, but only the first 200', () => {
  const setSource = vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockReturnValue();
  Object.assign(adsSdkSettings, { embeddedInPlayer: true, servicePlayerMode: true });
  const ad = new VastAd();
  const urls = Array.from({ length: 60_000 }, (_, i) => `https://a.example/${i}`);
  ad.impressionUrls.push(urls[0], ...urls);
  const tracker = new AdEventTracker();
  tracker.trackAd(ad, undefined, {});
  tracker.trackEvent('impression');
  expect(setSource.mock.calls.map(([url]) => url)).toEqual(urls.slice(0, 200));
});
