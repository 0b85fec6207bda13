/*
 * Makes a companion from an ad's cards and stores the result on the ad itself. Depending on
 * `pageRendersCompanions`, that is either a renderer in `playerRenderer` or a single creative in
 * `companionEntries`. Product cards and website cards take separate paths. The functions that fill
 * in missing texts and pictures change the card in place.
 */
import { adsSdkSettings, getAdsSdkFlags } from '../core/settings';
import { CardsSliderCompanion } from '../creatives/cards-slider-companion';
import { WebsiteActionsCompanion } from '../creatives/website-actions-companion';
import type { AdCard, AdCardImage } from './ad-cards';
import { CardTypeCode } from './card-schema';
import type { ChannelInfo } from './channel-info';
import { makeShoppingCarouselRenderer, makeWebsiteActionsRenderer } from './player-renderers';
import type { CompanionCreative } from './resource-creatives';
import type { VastAd } from './vast-ad';

/** An ad without companions may have cards to make one of. */
export function addCardCompanions(ad: VastAd): void {
  const { adCards } = ad;
  if (!adsSdkSettings.servicePlayerMode || adCards.length === 0 || ad.getCompanionEntries().length > 0) return;
  // A single card of another type, or an ad that isn't linear, leads to the branch for website
  // cards.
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

export function hasOnlyWebsiteCards({ adCards }: VastAd): boolean {
  // `every` is true for an empty list, hence the check of the length.
  return adCards.length > 0 && adCards.every(isWebsiteCard);
}

export const isWebsiteCard = (card: AdCard) => card.getCardType() === CardTypeCode.TYPE_WEBSITE;

const isInCompanion = (card: AdCard) => card.getCardPlacement().isShownInCompanion();

function buildCardsSliderCompanion(ad: VastAd, cards: readonly AdCard[]): void {
  const placed = cards.filter(isInCompanion);
  // If no card is marked for the companion, all are shown. With one marked card out of three, only
  // that one is.
  const shown = placed.length > 0 ? placed : cards;
  const clickUrls = ad.getAllExtensionTrackingUrls('companionClick');
  setSingleCompanion(ad, new CardsSliderCompanion(shown, ad.getClickThroughUrl(), clickUrls));
}

/** Needs a card with all its pictures and a headline. */
export function buildWebsiteActionsCompanion(ad: VastAd, cards: readonly AdCard[]): void {
  // Only the first website card marked for the companion counts. If it lacks a picture or the
  // headline, no later card is tried and the ad stays as it is.
  const card = findCompanionWebsiteCard(cards);
  const website = card?.getWebsiteCard();
  if (!card || !website?.getCardIcon().getImageUrl() || !website.getCardBanner().getImageUrl()) return;
  if (!website.getCardHeadline()) return;
  if (adsSdkSettings.pageRendersCompanions) ad.playerRenderer = makeWebsiteActionsRenderer(ad, card);
  else setSingleCompanion(ad, new WebsiteActionsCompanion(card));
}

function findCompanionWebsiteCard(cards: readonly AdCard[]): AdCard | undefined {
  return cards.find((card) => isWebsiteCard(card) && isInCompanion(card));
}

/**
 * Replaces the whole list, so entries that were there before are lost. The creative also gets a
 * reference back to its ad.
 */
export function setSingleCompanion(ad: VastAd, creative: CompanionCreative): void {
  creative.ad = ad;
  ad.companionEntries = [{ creative, alternatives: [], builtByToolkit: true }];
}

/** Completes the card of the companion from what is known of the ad's channel, if anything is. */
export function fillWebsiteActionsCard(ad: VastAd, channel?: ChannelInfo): AdCard | undefined {
  const card = findCompanionWebsiteCard(ad.adCards);
  // A picture that came with the ad goes before the channel's banner.
  const picture = ad.companionEntries.find(({ creative }) => creative.creativeKind === 'Image')?.creative.resource;
  if (card) fillWebsiteCard(card, channel, picture || channel?.bannerImageUrl);
  return card;
}

/** What the card says itself stays. */
export function fillWebsiteCard(card: AdCard, channel?: ChannelInfo, bannerUrl?: string): void {
  const website = card.getWebsiteCard();
  // The part is assigned anew because `getWebsiteCard` wraps a separate empty object if the card
  // has none. Other fields, such as the description, are carried over. A headline that stays
  // undefined is later read as an empty text.
  card.data.website_card = {
    ...website.data,
    headline: website.getCardHeadline() || channel?.authorName,
    icon: fillImage(website.getCardIcon(), channel?.channelIconThumbnailUrl),
    banner_image: fillImage(website.getCardBanner(), bannerUrl),
  };
}

function fillImage(image: AdCardImage, url: string | undefined) {
  return { ...image.data, image_url: image.getImageUrl() || url };
}
