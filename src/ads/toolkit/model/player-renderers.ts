/*
 * Turns a companion creative or the cards of an ad into nested plain objects. Small helpers build
 * the parts that recur, such as text runs, links and lists of addresses, and the larger functions
 * combine them with data from the ad. Addresses to call come from the ad's extension tracking,
 * under the event names for companion clicks and impressions. Links and pictures pass through the
 * template sanitizers on their way into the result.
 */
import { translateMessage } from '../../../base/page/message-table';
import { sanitizeTemplateMediaUrl, sanitizeTemplateUrl } from '../core/templates';
import type { AdCard } from './ad-cards';
import type { CompanionCreative } from './resource-creatives';
import type { VastAd } from './vast-ad';

/*
 * Descriptions of companions for the service's pages, which draw them by themselves. These pages define the names of
 * the fields.
 */

export const makeTextRuns = (text: string) => ({ runs: [{ text }] });

/**
 * Wraps each address in an object of its own, in the given order. An empty list gives an empty
 * `loggingUrls`.
 */
const makeLoggingUrls = (urls: readonly string[]) => ({ loggingUrls: urls.map((baseUrl) => ({ baseUrl })) });

export const makePingCommand = (urls: readonly string[]) => ({
  ...makeLoggingUrls(urls),
  pingingEndpoint: { hack: true },
});

/**
 * A missing or empty address gives an empty string without reaching the sanitizer, so the field
 * stays a string and callers can test it for truth.
 */
const getLink = (url: string | undefined) => (url ? sanitizeTemplateUrl(url) : '');

/**
 * Both fields carry the same sanitized link. Without an address the structure stays complete, with
 * empty strings as links.
 */
export function makeNavigationEndpoint(url?: string) {
  const link = getLink(url);
  return { webNavigationEndpointData: { url: link }, urlEndpoint: { url: link, target: 'TARGET_NEW_WINDOW' } };
}

/**
 * The resource is used as the address of a picture, so the creative must be of type "Static";
 * `prepareCompanions` checks this before it calls.
 */
export function makeImageCompanionRenderer(ad: VastAd, creative: CompanionCreative): Record<string, unknown> {
  const { width, height, clickThroughUrl, clickTrackingUrls } = creative;
  // The creative's own addresses come first, then those of the ad. Spreading them into a new array
  // leaves the creative's list unchanged.
  const clickUrls = [...clickTrackingUrls, ...ad.getAllExtensionTrackingUrls('companionClick')];
  return {
    imageCompanionAdRenderer: {
      impressionCommands: [makePingCommand(ad.getAllExtensionTrackingUrls('companionImpression'))],
      onClickCommands: [makePingCommand(clickUrls)],
      image: { thumbnail: { thumbnails: [{ url: sanitizeTemplateMediaUrl(creative.resource), width, height }] } },
      clickthroughEndpoint: { urlEndpoint: { url: getLink(clickThroughUrl) } },
    },
  };
}

/** A row of which three items show at a time. */
export function makeHorizontalList(items: readonly object[]) {
  const makeButton = (iconType: string) => ({
    buttonRenderer: { style: 'STYLE_DEFAULT', size: 'SIZE_DEFAULT', icon: { iconType } },
  });
  return {
    horizontalListRenderer: {
      items,
      visibleItemCount: 3,
      webHorizontalListRendererExtensionData: {
        nextButton: makeButton('CHEVRON_RIGHT'),
        previousButton: makeButton('CHEVRON_LEFT'),
      },
    },
  };
}

/**
 * Needs at least one card: the name in the heading is read from the first one, and an empty list
 * would throw there.
 */
export function makeShoppingCarouselRenderer(ad: VastAd, cards: readonly AdCard[]): Record<string, unknown> {
  const advertiserName = cards[0].getProductCard().getFirstOffer().getOfferMerchant();
  return {
    shoppingCompanionCarouselRenderer: {
      shopText: makeTextRuns(translateMessage('Shop products from {$advertiserName}', { advertiserName })),
      itemList: makeHorizontalList(cards.map(toShoppingCarouselItem)),
      adBadgeText: makeTextRuns(translateMessage('Ad')),
      clickToAdvSiteEndpoint: makeNavigationEndpoint(ad.getClickThroughUrl()),
      clickTrackingEndpoints: [makeLoggingUrls(ad.getAllExtensionTrackingUrls('companionClick'))],
      impressionEndpoints: [makeLoggingUrls(ad.getAllExtensionTrackingUrls('companionImpression'))],
    },
  };
}

/**
 * Each item names the merchant of its own offer, which may differ from the one in the heading,
 * because that comes from the first card alone.
 */
function toShoppingCarouselItem(card: AdCard): Record<string, unknown> {
  const product = card.getProductCard();
  const offer = product.getFirstOffer();
  return {
    shoppingCompanionCarouselItemRenderer: {
      headline: makeTextRuns(product.getCardHeadline()),
      merchant: makeTextRuns(offer.getOfferMerchant()),
      image: { thumbnails: [{ url: sanitizeTemplateMediaUrl(product.getCardImage().getImageUrl()) }] },
      priceText: makeTextRuns(offer.getOfferPrice()),
      clickthroughEndpoint: makeNavigationEndpoint(card.getCardAction().getCardTarget()),
    },
  };
}

/**
 * Headline, icon and banner are set in each result, while title, description and link are
 * optional.
 */
export function makeWebsiteActionsRenderer(ad: VastAd, card: AdCard): Record<string, unknown> {
  const website = card.getWebsiteCard();
  const action = card.getCardAction();
  // An empty title, description or link adds no key to the result: the `&&` below then yields the
  // empty string, and spreading that adds nothing.
  const actionTitle = action.getCardTitle();
  const descriptionText = website.getCardDescription();
  const target = getLink(action.getCardTarget());
  return {
    actionCompanionRenderer: {
      headline: website.getCardHeadline(),
      iconImageUrl: sanitizeTemplateMediaUrl(website.getCardIcon().getImageUrl()),
      bannerImageUrl: sanitizeTemplateMediaUrl(website.getCardBanner().getImageUrl()),
      ...(actionTitle && { actionTitle }),
      ...(descriptionText && { descriptionText }),
      ...(target && { target }),
      impressionEndpoints: [makeLoggingUrls(ad.getAllExtensionTrackingUrls('companionImpression'))],
    },
  };
}
