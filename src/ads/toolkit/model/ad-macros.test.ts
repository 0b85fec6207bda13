import { beforeAll, expect, test, vi } from 'vitest';
import { fillUrlMacros } from '../../../base/net/url-macros';
import { adErrors, createAdPlayError } from '../core/ad-errors';
import { adsSdkSettings } from '../core/settings';
import type { AdVideoPlayer } from '../display/ad-video-player';
import { sendTrackingPings } from '../tracking/tracking-urls';
import { buildErrorMacros, buildTrackingMacros, setVendorViewabilityMacro } from './ad-macros';
import { AdsRequest } from './ads-request';
import { LinearCreative } from './creatives';
import { VastAd } from './vast-ad';

const wrapper = Object.assign(new VastAd(), { id: 'w', requestTime: 1 });
/**
 * `LACT` is a function, to show that it gets called. `P_H` isn't among the macros taken from the
 * request, so the 9 must lose to the player's height of 360.
 */
const ad = Object.assign(new VastAd(), {
  id: 'a,b',
  requestTime: 2,
  createdAt: 3,
  wrapperParent: wrapper,
  selectedCreative: Object.assign(new LinearCreative(), { duration: 15.5 }),
  adsRequest: Object.assign(new AdsRequest(), { videoStartDelay: 20_000, macroValues: { LACT: () => 7, P_H: 9 } }),
});

/**
 * The player reads this variable at each call, so a test can move playback on after the macros are
 * built.
 */
let time = 0;
const player = {
  isMuted: () => false,
  getVolume: () => 0.5,
  getCurrentTime: () => time,
  getVideoUrl: () => '//www.zuvio.com/watch?v=abc',
  getSize: () => ({ width: 640, height: 360 }),
} as unknown as AdVideoPlayer;

// Without this mode the request's macros are left out, and `LACT` would not become 7.
beforeAll(() => {
  adsSdkSettings.servicePlayerMode = true;
});

test('an event tells of the ad, its player and its break', () => {
  const macros = buildTrackingMacros(ad, player);
  const fill = (names: string) => fillUrlMacros(names.replace(/\w+/g, '[$&]'), macros);
  // The duration of 15.5 s becomes 15500, the volume of 0.5 becomes 50 and the start delay of
  // 20,000 ms becomes 20. `EID` has no value in the request, so its macro stays in the text.
  expect(fill('AD_ID RWT AD_LEN VOL P_H AD_V BREAK_TYPE MIDROLL_POS LACT EID')).toBe(
    'w,a,b 1,2,3 15500 50 360 abc 2 20 7 [EID]',
  );
  // The macros are not built again: the same object must give the new time.
  time = 1.5;
  expect(fill('AD_MT')).toBe('1500');
  expect(fill('CACHEBUSTING')).toMatch(/^\d{8}$/);
  expect(fill('CACHEBUSTING')).not.toBe(fill('CACHEBUSTING'));
});

// Both calls write to the same `macros`, so each address must also clear what the address before
// it has set. In the last address the company's host is only in the query, which must not count.
test("a company's report of what was seen goes to its own servers", () => {
  const macros: Record<string, unknown> = {};
  const fill = (url: string) => {
    setVendorViewabilityMacro(macros, url, 'MOAT_VIEWABILITY', 'm');
    setVendorViewabilityMacro(macros, url, 'DV_VIEWABILITY', 'd');
    return fillUrlMacros('[MOAT_VIEWABILITY]-[DV_VIEWABILITY]', macros);
  };
  expect(fill('https://pixel.viewability-one.example/a')).toBe('m-');
  expect(fill('https://pixel.viewability-three.example/a')).toBe('-d');
  expect(fill('https://shop.example/?pixel.viewability-one.example/')).toBe('-');
});

// Code 1009 is outside VAST's range below 1000, so it is reported as 900 and in full only in
// `VAK_ERROR`. It blocks the ad, but 402 doesn't.
test.for<[name: keyof typeof adErrors, text: string]>([
  ['noValidAds', '900 1009 1'],
  ['videoPlayTimeout', '402 402 0'],
])('the error %s', ([name, text]) => {
  const macros = buildErrorMacros(createAdPlayError(adErrors[name]), ad);
  expect(fillUrlMacros('[ERRORCODE] [VAK_ERROR] [BLOCKING_ERROR]', macros)).toBe(text);
});

test('a measurement company learns neither the page nor, without a label, what was seen', () => {
  const images: [url: string, policy: string][] = [];
  // Replaces the setter of `src`, so nothing is fetched. The policy is recorded at that moment,
  // which proves that it was set before the address.
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation(function (this: HTMLImageElement, url) {
    images.push([url, this.referrerPolicy]);
  });
  sendTrackingPings(['http://ads.example/?label=start', 'https://ads.example/#ocr'], {}, { viewability: 'a,b' });
  vi.restoreAllMocks();
  expect(images).toEqual([
    ['http://ads.example/?label=start&acvw=a,b', ''],
    ['https://ads.example/#ocr', 'no-referrer'],
  ]);
});
