/*
 * Checks where the companion made from product cards ends up: among an ad's companion entries, or
 * as renderer data if the page draws companions itself. Each ad has one product card and a
 * selected linear creative. The settings are one object shared by the tests, so hooks set and
 * reset them.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { adsSdkSettings } from '../core/settings';
import { AdCard } from '../model/ad-cards';
import { CardTypeCode } from '../model/card-schema';
import { LinearCreative } from '../model/creatives';
import { VastAd } from '../model/vast-ad';
import { addCardCompanions } from './card-companions';
import { CardsSliderCompanion } from './cards-slider-companion';

// Outside this mode, `addCardCompanions` makes nothing.
beforeEach(() => {
  adsSdkSettings.servicePlayerMode = true;
});
afterEach(() => {
  adsSdkSettings.pageRendersCompanions = false;
});

/**
 * The creative must be selected, because `addCardCompanions` skips the wrapper of an ad without
 * one.
 */
function makeAd(wrapperParent?: VastAd): VastAd {
  const adCards = [new AdCard({ type: CardTypeCode.TYPE_PRODUCT })];
  const ad = Object.assign(new VastAd(), { adCards, wrapperParent });
  ad.creatives.push(new LinearCreative());
  ad.setSelectedCreative(ad.creatives[0]);
  return ad;
}

// `addCardCompanions` calls itself for the wrapper before it looks at the ad's own cards.
test('the cards of a wrapper take the place of those of its ad', () => {
  const wrapper = makeAd();
  const ad = makeAd(wrapper);
  addCardCompanions(ad);
  expect(wrapper.companionEntries).toMatchObject([{ creative: expect.any(CardsSliderCompanion) }]);
  expect(ad.companionEntries).toEqual([]);
});

test('a page may draw them by itself', () => {
  adsSdkSettings.pageRendersCompanions = true;
  const ad = makeAd();
  addCardCompanions(ad);
  expect(ad.companionEntries).toEqual([]);
  expect(ad.playerRenderer).toHaveProperty('shoppingCompanionCarouselRenderer.itemList');
});
