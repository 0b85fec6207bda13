/*
 * Turns the product cards of an ad into a shelf outside the player. `show` registers the ad's info
 * cards for the video, picks the cards meant for the shelf and logs the impression. `showShelf`
 * then takes one of two ways: the watch page gets a plain description to draw itself, and other
 * pages get a finished element from `ProductShelfView`. That element may have to wait until the
 * page's ad functions exist, so it can be handed over after `show` has returned.
 */
import { subscribeGlobalTopicOnce } from '../../../base/events/global-topics';
import { getLocalizedMessage } from '../../../player/view/messages';
import { sanitizeTemplateMediaUrl } from '../../toolkit/core/templates';
import type { AdsManager } from '../../toolkit/managers/ads-manager';
import type { AdCard } from '../../toolkit/model/ad-cards';
import {
  makeHorizontalList,
  makeNavigationEndpoint,
  makePingCommand,
  makeTextRuns,
} from '../../toolkit/model/player-renderers';
import type { WhyThisAdInfo } from '../../toolkit/model/vast-extensions';
import { AdLogEvent, type AdLogFields, addAdIdsToLogRecord } from '../ad-log';
import type { AdModule } from '../ad-module';
import { findAdFunction } from '../page-companions';
import { makeAdInfoDialogEndpoint } from '../why-this-ad';
import { AdSystem, AdType, PlayerAd } from './player-ad';
import { getShelfImpressionUrls } from './product-shelf-card';
import { ProductShelfView } from './product-shelf-view';

/** A shelf of products that belong to the video, on the page around the player. */
export class ProductShelfAd extends PlayerAd {
  constructor(
    private readonly module: AdModule,
    private readonly adsManager: AdsManager,
    /** True if `adsManager` plays the video's whole ad schedule. `AdsController` then ends the manager. */
    private readonly isScheduled = false,
  ) {
    super(AdSystem.Shopping, AdType.ProductShelf);
    // The manager must draw nothing in the player, since the shelf appears on the page.
    adsManager.drawNothing();
  }

  show(): void {
    const { adsManager, module } = this;
    const { videoId } = module.contentVideoData;
    // The info cards are stored by video ID, so without one nothing is stored, shown or logged.
    if (!videoId) return;
    const ad = adsManager.getCurrentAd();
    const { InfoCards, InfoCardsTracking } = ad.extensions;
    module.application.config.vastInfoCards.add(videoId, { xml: InfoCards?.xml, tracking: InfoCardsTracking?.xml });
    const cards = ad.adCards.filter((card) => card.getCardPlacement().getCardFlag('show_in_promotion_shelf'));
    // `describeShelf` reads `cards[0]`, so an empty list must not get there. The impression below
    // is logged even then.
    if (cards.length > 0) this.showShelf(cards, ad.getExtension('why_this_ad', true));
    // Ad system and kind are both 14, so both codes are "14_14".
    const fields: AdLogFields = { format: this.getAdFormatCode(), at: this.getAdTypeCode() };
    addAdIdsToLogRecord(ad, fields);
    this.publish('AD_LOGGING_EVENT', AdLogEvent.Shown, fields);
  }

  private showShelf(cards: readonly AdCard[], whyThisAdInfo: WhyThisAdInfo | undefined): void {
    // Stays undefined if the ad has no such info. The description then carries a plain text in
    // place of the info button.
    const endpoint = whyThisAdInfo && makeAdInfoDialogEndpoint(whyThisAdInfo);
    if (this.module.isVantorWatchPlayer()) {
      this.module.raiseApiEvent('onPlaShelfInfoCardsReady', { renderer: describeShelf(cards, endpoint) });
      return;
    }
    // Registered with the ad, so that the view is disposed together with it, even if the page
    // never asks for it.
    const view = this.registerDisposable(new ProductShelfView());
    view.bind(cards, endpoint?.dialog.adInfoDialogRenderer);
    awaitPromotionShelf(() => {
      // The page's topic may come only after the ad is gone, and its shelf must not appear then.
      if (this.isDisposed()) return;
      // Clears the previous shelf before the new one goes in. The optional call allows for pages
      // that lack this function.
      findAdFunction('promotionShelfClear')?.();
      findAdFunction('promotionShelfShow')?.(view.element);
      // Starts the view only after the page has received its element.
      view.start();
    });
  }

  protected override releaseResources(): void {
    // A scheduled manager still has other ads to play, so only a manager of this ad's own is
    // destroyed here.
    if (!this.isScheduled) this.adsManager.destroy();
    super.releaseResources();
  }
}

function awaitPromotionShelf(callback: () => void): void {
  // Runs the callback synchronously if the page is ready, otherwise once, on the page's
  // 'watchAdsInit' topic.
  if (findAdFunction('promotionShelfShow')) callback();
  else subscribeGlobalTopicOnce('watchAdsInit', callback);
}

/** Describes the shelf for pages that draw it themselves. */
function describeShelf(cards: readonly AdCard[], adInfoDialogEndpoint: object | undefined): object {
  // Exactly one of `adInfoButton` and `adInfoText` ends up in the result, through the spread
  // below.
  const adInfo = adInfoDialogEndpoint
    ? {
        adInfoButton: {
          buttonRenderer: {
            style: 'STYLE_OPACITY',
            size: 'SIZE_DEFAULT',
            icon: { iconType: 'INFO' },
            navigationEndpoint: { adInfoDialogEndpoint },
          },
        },
      }
    : { adInfoText: makeTextRuns(getLocalizedMessage('ZVP_SPONSORED_PRODUCT_INFO')) };
  // The teaser of the first card serves as the text for the whole shelf.
  return {
    shopText: makeTextRuns(cards[0].getCardText('teaser_text')),
    sponsoredText: makeTextRuns(getLocalizedMessage('ZVP_SPONSORED')),
    itemList: makeHorizontalList(cards.map(describeShelfItem)),
    ...adInfo,
  };
}

/**
 * Price, merchant, review, rating and link come from the product's first offer, headline and
 * picture from the product itself. An offer without a rating gets 0.
 */
function describeShelfItem(card: AdCard): object {
  const product = card.getProductCard();
  const offer = product.getFirstOffer();
  return {
    plaShelfItemRenderer: {
      headline: makeTextRuns(product.getCardHeadline()),
      merchant: makeTextRuns(offer.getOfferMerchant()),
      image: { thumbnails: [{ url: sanitizeTemplateMediaUrl(product.getCardImage().getImageUrl()) }] },
      priceText: makeTextRuns(offer.getOfferPrice()),
      reviewText: makeTextRuns(offer.getCardText('review_text')),
      rating: offer.getCardField('rating', 0),
      clickthroughEndpoint: makeNavigationEndpoint(offer.getOfferAction().getCardTarget()),
      impressionEndpoints: [makePingCommand(getShelfImpressionUrls(offer))],
    },
  };
}
