/*
 * Checks how an ad and its wrappers together decide what is reported, when skipping is possible,
 * whether the video is interrupted, and what is shown beside or after it. Ads are built in memory
 * as chains linked by `wrapperParent`, then changed step by step within a test, so the order of
 * the assertions matters. Settings and flags are shared by the whole module and are reset before
 * each test.
 */
import { beforeEach, expect, test } from 'vitest';
import { adsSdkSettings, setAdsSdkFlags } from '../core/settings';
import { AdCard } from './ad-cards';
import { getAdSystemChain } from './ad-systems';
import { AdsRequest } from './ads-request';
import { CardTypeCode } from './card-schema';
import { ChannelInfo } from './channel-info';
import type { CompanionEntry } from './companion-entry';
import { LinearCreative } from './creatives';
import { getEndcapCards, getEndcapCountdownSeconds, selectEndcapCompanion } from './end-cap';
import { CompanionCreative } from './resource-creatives';
import { VastAd } from './vast-ad';
import { createExtension } from './vast-extensions';
import { fillWebsiteActionsCard } from './website-cards';

/**
 * Enables just the names of this call. Those of an earlier call are dropped, so a test must pass
 * all the flags it needs at once.
 */
const setFlags = (...names: string[]) =>
  setAdsSdkFlags({ isEnabled: (name) => names.includes(name), getNumber: () => 0, getString: () => '' });

beforeEach(() => {
  adsSdkSettings.servicePlayerMode = true;
  setFlags();
});

/** Makes an ad with wrappers. The first system is that of the outermost wrapper. */
function makeAd(...adSystems: string[]): VastAd {
  // Holds the ad of the previous round, which becomes the wrapper of the next one. The last name
  // therefore belongs to the innermost ad, the one returned.
  let ad: VastAd | undefined;
  for (const adSystem of adSystems) {
    ad = Object.assign(new VastAd(), { adSystem, wrapperParent: ad, id: adSystem, adTitle: 'video' });
    const creative = Object.assign(new LinearCreative(), { ad, duration: 15 });
    ad.creatives.push(creative);
    // Set directly, not with `setSelectedCreative()`, so no linearity is stored and `isLinear()`
    // still derives it from `creatives`.
    ad.selectedCreative = creative;
  }
  // Needs at least one name: without any, the loop doesn't run and the result is undefined despite
  // the type.
  return ad!;
}

// `told` depends on the full chain flag being off. In the third row, the wrapper next to the ad is
// the service's own, so it and BRENTA above it are left out and only the ad's empty name remains.
test.for<[chain: string[], known: string[], format: string, told: string[]]>([
  [['ZV:ADLUME', 'adlume'], ['ADLUME'], '2_2', ['adlume']],
  [['Adlume', 'other'], ['ADLUME', 'UNKNOWN'], '2_2', ['Adlume', 'other']],
  [['BRENTA', 'ZV:TAPWELL', ''], ['BRENTA', 'ZV:TAPWELL', 'UNKNOWN'], '0_2', ['']],
  [['rondel', 'tresk'], ['RONDEL', 'TRESK'], '4_2', ['rondel', 'tresk']],
  [['402'], ['402'], '2_2_3', ['402']],
])('ads of %o', ([systems, known, format, told]) => {
  const ad = makeAd(...systems);
  expect(getAdSystemChain(ad)).toEqual(known);
  expect(ad.getAdFormat()).toBe(format);
  expect(ad.getAdSystemList()).toEqual(told);
});

test('who may skip an ad, and when', () => {
  const ad = makeAd('tresk', 'adlume');
  const creative = ad.selectedCreative as LinearCreative;
  const getOffset = () => ad.getSkipOffsetSeconds(20);
  expect(getOffset()).toBeNaN();
  creative.skipOffset = { value: 50, isPercent: true };
  // Half of 20 seconds would be 10, but in the service's player the default of 5 replaces the ad's
  // own time until the flag is set.
  expect(getOffset()).toBe(5);
  setFlags('enable_skip_button_offset_mutation');
  expect(getOffset()).toBe(10);
  expect(ad.getAdFormat()).toBe('2_2_2');
  ad.adsRequest = new AdsRequest();
  expect(ad.getAdFormat()).toBe('2_2_1');
  // In the ad itself, this extension has no effect: it only counts in wrappers.
  ad.extensions.adquix = createExtension({ kind: 'nonskippable' as const });
  expect(getOffset()).toBe(10);
  // The wrapper's ruling is read before the creative's offset, so the 50% set above no longer
  // counts.
  ad.wrapperParent!.extensions = ad.extensions;
  expect(ad.isSkippable()).toBe(false);
});

const makeOverlay = (height: number) => new CompanionCreative('', { width: 300, height }, 'Html', undefined, '');

// The heights 90 and 91 lie on either side of the limit for overlays of the contextual network.
test.each([
  ['a video of the contextual network', 'adlume', new LinearCreative(), true],
  ['an overlay, whatever else the ad has', 'adlume', makeOverlay(90), false],
  ['one that would cover too much', 'adlume', makeOverlay(91), true],
  ['as high a one of others', 'tresk', makeOverlay(91), false],
])('what was chosen decides whether the video is interrupted: %s', (_, adSystem, creative, isLinear) => {
  const ad = makeAd(adSystem);
  ad.setSelectedCreative(creative);
  // At its end, an ads manager releases the creative in this way.
  ad.setSelectedCreative(undefined);
  // `creatives` still has only the video from `makeAd()`, so deriving the answer from it would
  // give true in every row. The false rows pass only because releasing the creative keeps the
  // stored linearity.
  expect(ad.isLinear()).toBe(isLinear);
  // The opposite value shows that a report wins over the stored linearity, even when it is false.
  ad.reportedLinearity = !isLinear;
  expect(ad.isLinear()).toBe(!isLinear);
});

const makeEntry = (width: number, height: number): CompanionEntry => ({
  creative: new CompanionCreative('', { width, height }, 'Static', 'image/png', 'https://ads.example/a.png'),
  alternatives: [],
  builtByToolkit: false,
});

const makeCard = (type: CardTypeCode, data = {}) => new AdCard({ type, ...data });
const products = [CardTypeCode.TYPE_PRODUCT, CardTypeCode.TYPE_PRODUCT].map((type) => makeCard(type));

test('below a video there is room only for flat companions', () => {
  const ad = makeAd('tresk');
  // Goes through the setter because that also runs `prepareCompanions()`; assigning
  // `companionEntries` directly would skip this step.
  ad.setCompanionGroups([{ entries: [makeEntry(300, 60), makeEntry(300, 90)], required: 'none' }]);
  expect(ad.companionEntries.map(({ creative }) => creative.height)).toEqual([60]);
});

test("a website's card takes from the channel what it lacks", () => {
  const ad = makeAd('tresk');
  const website_card = { headline: 'Shoes' };
  ad.adCards = [makeCard(CardTypeCode.TYPE_WEBSITE, { website_card, placement: { show_in_companion: true } })];
  const thumbnails = { default: { url: 'icon' } };
  const image = { bannerImageUrl: 'banner' };
  // The channel has a title too, so "Shoes" in the result shows that the card's own headline is
  // kept.
  const channel = new ChannelInfo({ items: [{ snippet: { title: 'Shop', thumbnails }, brandingSettings: { image } }] });
  const card = fillWebsiteActionsCard(ad, channel)!.getWebsiteCard();
  const pictures = [card.getCardIcon(), card.getCardBanner()].map((picture) => picture.getImageUrl());
  expect([card.getCardHeadline(), ...pictures]).toEqual(['Shoes', 'icon', 'banner']);
});

test('what stays when the video is over', () => {
  const ad = makeAd('tresk');
  expect(getEndcapCards(products)).toEqual([]);
  setFlags('enable_ad_video_end_renderers');
  ad.endcapCards = getEndcapCards(products);
  expect(ad.endcapCards).toEqual([products[1]]);
  expect(getEndcapCountdownSeconds(ad)).toBe(7);
  // Just under the 15 seconds from `makeAd()`, which is enough to drop the countdown from 7 to 0.
  ad.selectedCreative!.duration = 14.9;
  expect(getEndcapCountdownSeconds(ad)).toBe(0);

  const entries = [makeEntry(300, 250), makeEntry(600, 340), makeEntry(900, 600)];
  ad.companionEntries = entries;
  // The slot is 640x360: 900x600 exceeds it, while 300x250 and 600x340 both fit and the larger is
  // expected.
  ad.adsRequest = Object.assign(new AdsRequest(), { adTagUrl: 'https://ads.example/?sz=640x360&a' });
  expect(selectEndcapCompanion(ad)).toBe(entries[1]);
});
