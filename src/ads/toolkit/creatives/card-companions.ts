import { adsSdkSettings, getAdsSdkFlags } from '../core/settings';
import type { AdCard } from '../model/ad-cards';
import { CardTypeCode } from '../model/card-schema';
import { setSingleCompanion } from '../model/companions';
import { makeShoppingCarouselRenderer, makeWebsiteActionsRenderer } from '../model/player-renderers';
import type { VastAd } from '../model/vast-ad';
import { findCompanionWebsiteCard } from '../model/website-cards';
import { CardsSliderCompanion } from './cards-slider-companion';
import { WebsiteActionsCompanion } from './website-actions-companion';

/**
 * If an ad has no companion (a banner beside the player), makes one from the ad's cards: products, websites and the
 * like. Cards of the ad's wrappers are preferred.
 */
export function addCardCompanions(ad: VastAd): void {
  const { adCards, selectedCreative, wrapperParent } = ad;
  if (selectedCreative && wrapperParent) addCardCompanions(wrapperParent);
  if (!adsSdkSettings.servicePlayerMode || adCards.length === 0 || ad.getCompanionEntries().length > 0) return;
  if (hasOnlyProductCards(ad)) {
    if (adsSdkSettings.pageRendersCompanions) ad.playerRenderer = makeShoppingCarouselRenderer(ad, adCards);
    else buildCardsSliderCompanion(ad, adCards);
  } else if (!getAdsSdkFlags().isEnabled('website_actions_holdback')) {
    buildWebsiteActionsCompanion(ad, adCards);
  }
}

function hasOnlyProductCards(ad: VastAd): boolean {
  return ad.isLinear() && ad.adCards.every((card) => card.getCardType() === CardTypeCode.TYPE_PRODUCT);
}

function buildCardsSliderCompanion(ad: VastAd, cards: readonly AdCard[]): void {
  const placed = cards.filter((card) => card.getCardPlacement().isShownInCompanion());
  const shown = placed.length > 0 ? placed : cards;
  const clickUrls = ad.getAllExtensionTrackingUrls('companionClick');
  setSingleCompanion(ad, new CardsSliderCompanion(shown, ad.getClickThroughUrl(), clickUrls));
}

/**
 * Makes a companion from the ad's website card. Does nothing if there is no such card, or if it lacks a picture or
 * headline.
 */
export function buildWebsiteActionsCompanion(ad: VastAd, cards: readonly AdCard[]): void {
  const card = findCompanionWebsiteCard(cards);
  const website = card?.getWebsiteCard();
  if (!card || !website?.getCardIcon().getImageUrl() || !website.getCardBanner().getImageUrl()) return;
  if (!website.getCardHeadline()) return;
  if (adsSdkSettings.pageRendersCompanions) ad.playerRenderer = makeWebsiteActionsRenderer(ad, card);
  else setSingleCompanion(ad, new WebsiteActionsCompanion(card));
}
