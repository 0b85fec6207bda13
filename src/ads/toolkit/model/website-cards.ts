import type { AdCard, AdCardImage } from './ad-cards';
import { CardTypeCode } from './card-schema';
import type { ChannelInfo } from './channel-info';
import type { VastAd } from './vast-ad';

export const isWebsiteCard = (card: AdCard) => card.getCardType() === CardTypeCode.TYPE_WEBSITE;

export function hasOnlyWebsiteCards({ adCards }: VastAd): boolean {
  return adCards.length > 0 && adCards.every(isWebsiteCard);
}

export function findCompanionWebsiteCard(cards: readonly AdCard[]): AdCard | undefined {
  return cards.find((card) => isWebsiteCard(card) && card.getCardPlacement().isShownInCompanion());
}

/**
 * Returns the ad's website card for the companion. Texts and pictures that the card lacks come from the ad's channel.
 */
export function fillWebsiteActionsCard(ad: VastAd, channel?: ChannelInfo): AdCard | undefined {
  const card = findCompanionWebsiteCard(ad.adCards);
  const picture = ad.companionEntries.find(({ creative }) => creative.creativeKind === 'Image')?.creative.resource;
  if (card) fillWebsiteCard(card, channel, picture || channel?.bannerImageUrl);
  return card;
}

/** Adds the channel's texts and pictures where the card has none of its own. */
export function fillWebsiteCard(card: AdCard, channel?: ChannelInfo, bannerUrl?: string): void {
  const website = card.getWebsiteCard();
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
