/*
 * Checks how companion ads get from a parsed VAST ad into the slots of a page, and which events
 * and pings follow. A fake publisher tag and two page functions stand in for the page: one offers
 * the slots, the other records what each slot receives. The tests build an ad with `makeAd`, hand
 * it to the manager, and then act as the page by calling `onAdContentSet` with the element that
 * holds the content. Timers are fake, so waiting for the tag and for the frame's content happens
 * only when a test advances them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { parseXmlDocument } from '../../../base/dom/xml-documents';
import { adsSdkSession } from '../core/session';
import { adsSdkSettings } from '../core/settings';
import { AdsRequest } from '../model/ads-request';
import type { VastAd } from '../model/vast-ad';
import { parseVastAds } from '../parsing/vast-parser';
import { CompanionManager } from './companion-manager';
import type { CompanionContent, PublisherWindow } from './publisher-tag';

/**
 * `vexatag` is redeclared as optional and loosely typed, so that tests can install a partial fake
 * and delete it again.
 */
const page = window as Omit<PublisherWindow, 'vexatag'> & { vexatag?: object };
const CLICK = 'https://ads.example/click';
const SEEN = 'https://ads.example/seen';
const SHOWN = 'https://ads.example/shown';
let manager: CompanionManager;
let correlator: unknown;
/** The contents that the page got last, by slot. */
let contents: Record<string, CompanionContent>;
let pings: string[];
const setVideoSession = vi.fn();
const notifyUnfilledSlots = vi.fn();

beforeEach(() => {
  vi.useFakeTimers();
  correlator = 'not_loaded';
  contents = {};
  pings = [];
  // Replaces the setter of image addresses, so pings end up in the array and no request is sent.
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation((url) => pings.push(url));
  // The correlator is read through a function at call time, which lets a test change it while the
  // manager is already waiting.
  const companionAds = { getDisplayAdsCorrelator: () => correlator, setVideoSession, notifyUnfilledSlots };
  page.vexatag = { cmd: [], companionAds: () => companionAds };
  const makeSlot = (slotId: string, ...sizes: string[]) => ({
    slotId,
    adSizes: sizes.map((size) => {
      const [adWidth, adHeight] = size.split('x').map(Number);
      return { adWidth, adHeight };
    }),
  });
  page.norbixGetCompanionAdSlots = () => [
    makeSlot('top', '300x250', '728x90'),
    makeSlot('bottom', '728x90'),
    makeSlot('side-1', '120x600'),
  ];
  // Replaces the whole record on every call, so contents from an earlier ad can't satisfy a later
  // check.
  page.norbixSetCompanionAdContents = (given) => {
    contents = Object.fromEntries(given.map((content) => [content.slotId, content]));
  };
});

afterEach(() => {
  manager.dispose();
  delete page.vexatag;
  vi.restoreAllMocks();
  vi.useRealTimers();
});

function makeAd(required: string, ...companions: [size: string, slot?: string][]): VastAd {
  const elements = companions.map(([size, slot = '']) => {
    const [width, height] = size.split('x');
    return `<Companion width="${width}" height="${height}" adSlotID="${slot}">
      <StaticResource creativeType="image/png">https://ads.example/${size}.png</StaticResource>
      <CompanionClickThrough>https://ads.example</CompanionClickThrough>
      <CompanionClickTracking>${CLICK}</CompanionClickTracking></Companion>`;
  });
  // Parses the ad as on pages without the service's player, which would leave out high companions.
  adsSdkSettings.servicePlayerMode = false;
  const [ad] = parseVastAds(
    parseXmlDocument(`<VAST version="3.0"><Ad id="1"><InLine><AdSystem>tresk</AdSystem><Creatives>
      <Creative sequence="1"><Linear><MediaFiles><MediaFile/></MediaFiles></Linear></Creative>
      <Creative sequence="1"><CompanionAds required="${required}">${elements.join('')}</CompanionAds></Creative>
    </Creatives><Extensions><Extension type="shown"><CustomTracking>
      <Tracking event="companionImpression">${SHOWN}</Tracking>
    </CustomTracking></Extension></Extensions></InLine></Ad></VAST>`),
  );
  adsSdkSettings.servicePlayerMode = true;
  // The address carries the ad's position: `pod=2` and `ppos=3` come back as the second and third
  // arguments of `setVideoSession`.
  ad.adsRequest = Object.assign(new AdsRequest(), { adTagUrl: 'https://ads.example/?pod=2&ppos=3' });
  // Both creatives have sequence 1, which ties the companions to the selected video.
  ad.setSelectedCreative(ad.creatives[0]);
  return ad;
}

/**
 * Lists the slots in the order in which the page received them. A slot that stays empty appears as
 * "0x0".
 */
const getFilledSizes = () =>
  Object.values(contents).map(({ adHeight, adWidth, slotId }) => `${slotId}: ${adWidth}x${adHeight}`);

test('companions wait for the slots of the page, and each fills one that fits', () => {
  manager = new CompanionManager();
  manager.getCompanionService().impressionUrls = [SEEN];
  // The first companion names no slot and fits both "top" and "bottom"; it goes to "top", and
  // "bottom" is reported as unfilled. The second asks for "side" and lands in "side-1".
  const ad = makeAd('none', ['728x90'], ['120x600', 'side']);
  // The events object is returned before any slot is filled, so listeners can be attached while
  // the manager still waits.
  const events = manager.fillCompanionSlots(ad)!;
  const heard: string[] = [];
  for (const type of ['companion_impression', 'companion_click']) events.listen(type, () => heard.push(type));
  vi.advanceTimersByTime(500);
  expect(contents).toEqual({});
  correlator = '1234';
  vi.advanceTimersByTime(100);
  expect(getFilledSizes()).toEqual(['top: 728x90', 'bottom: 0x0', 'side-1: 120x600']);
  expect(manager.getCompanionService().correlator).toBe(1234);
  expect(setVideoSession).toHaveBeenCalledWith(adsSdkSession.sessionId, 2, 3, false);
  expect(notifyUnfilledSlots).toHaveBeenCalledWith(['bottom']);

  const slot = document.body.appendChild(document.createElement('div'));
  const frame = slot.appendChild(document.createElement('iframe'));
  contents.top.onAdContentSet(slot);
  // The repeated call must not double the tracking: the single click below may yield only one
  // event and one ping.
  contents.top.onAdContentSet(slot);
  vi.advanceTimersByTime(100);
  expect(heard).toEqual([]);
  // Until now the frame was empty, so no impression was raised. It is noticed on a later timer
  // step, once the content is there.
  frame.contentDocument!.body.innerHTML = contents.top.adContent;
  vi.advanceTimersByTime(101);
  frame.contentDocument!.body.click();
  expect(heard).toEqual(['companion_impression', 'companion_click']);
  expect(pings.filter((url) => url === CLICK)).toHaveLength(1);
  // The page redraws the slot.
  contents.top.onAdContentSet(slot);
  expect(pings.filter((url) => url === SHOWN)).toHaveLength(1);

  // Shows the next ad in the same frame. A click on this ad must be reported only once.
  manager.fillCompanionSlots(ad);
  contents.top.onAdContentSet(slot);
  frame.contentDocument!.body.click();
  // The count covers the whole test: one click on the first ad plus one on the second. A handler
  // left over from the first ad would make it three.
  expect(pings.filter((url) => url === CLICK)).toHaveLength(2);
  expect(pings.filter((url) => url === SEEN)).toHaveLength(1);
  slot.remove();
});

// 728x90 fits "top", but 1x1 fits no slot. With "all", that one miss keeps the other companion out
// too; with "any", one placed companion is enough.
test.each<[string, string, VastAd['id'][], boolean]>([
  ['all of them', 'all', ['728x90', '1x1'], false],
  ['any of them', 'any', ['728x90', '1x1'], true],
])('an ad that needs %s', (_, required, sizes, isShown) => {
  // Set before the manager exists, so the slots can be checked right after the call without
  // advancing the timers.
  correlator = 1;
  manager = new CompanionManager();
  manager.fillCompanionSlots(makeAd(required, ...sizes.map((size): [string] => [size])));
  expect(manager.hasCompanions()).toBe(isShown);
  expect(getFilledSizes()[0]).toBe(isShown ? 'top: 728x90' : 'top: 0x0');
});

test('a page without slots shows no ad that needs them', () => {
  // Only the tag goes away; the page's two slot functions remain installed.
  delete page.vexatag;
  manager = new CompanionManager();
  expect(manager.fillCompanionSlots(makeAd('any', ['728x90']))).toBeUndefined();
  expect(manager.hasCompanions()).toBe(false);
  // After 16 seconds, the manager no longer waits for slots. An ad that needs them still isn't shown.
  vi.advanceTimersByTime(16_000);
  manager.fillCompanionSlots(makeAd('any', ['728x90']));
  expect(manager.hasCompanions()).toBe(false);
  // An ad that doesn't require its companions still gets an events object, even though nothing can
  // be placed.
  expect(manager.fillCompanionSlots(makeAd('none', ['728x90']))).toBeDefined();
});
