import { translateMessage } from '../../../base/page/message-table';
import { getPageGlobal } from '../../../base/page/page-globals';
import { toggleFullscreen } from '../../../player/modules/player-facade';
import { makeBackgroundStyle } from '../../../ui/background-image';
import { type UiChild, UiElement, type UiTemplate } from '../../../ui/ui-component';
import type { CustomOverlay } from '../custom-overlay';
import { makeTextElement } from '../outside-text';
import type { OverlayContext } from '../overlay-context';
import {
  describeActionLine,
  describeLiveBadge,
  describeMetaInfo,
  describeSignIn,
  getHref,
  UNAVAILABLE,
} from './card-pieces';
import {
  CollaboratorCard,
  DonationCard,
  type InfoCard,
  MovieCard,
  PlaylistCard,
  PollCard,
  ProductListingCard,
  SimpleCard,
  TipCard,
  VideoCard,
} from './info-card';
import { PollElement } from './poll-card';

/** Functions for purchases that the host page may provide. Without them, cards open their links. */
type PurchaseFlows = Partial<
  Record<'loadOffersForCorewireRequestParams' | 'loadOffers', (...args: readonly unknown[]) => void>
>;

const SPONSORED_REASON =
  'You are seeing this product because we think it is relevant to the video. ' +
  'Norbix may be compensated by the merchant.';

/** Creates the elements of cards, with their links. `drawer` opens the links. */
export class CardRenderer {
  constructor(
    private readonly context: OverlayContext,
    private readonly drawer: CustomOverlay,
  ) {}

  renderCard(card: InfoCard): UiElement {
    if (card instanceof PollCard) return new PollElement(this.context, this.drawer, card);
    const element = new UiElement(card instanceof ProductListingCard ? describeProduct(card) : describeCard(card));
    for (const [className, action] of [
      ['iv-click-target', card.action],
      ['iv-card-sign-in-button', card.signInAction],
    ] as const) {
      for (const target of Array.from(element.element.getElementsByClassName(className))) {
        if (card instanceof DonationCard || card instanceof TipCard) {
          element.listenOn(target, 'click', (event: Event) => this.onPurchaseClick(card, event));
        } else {
          this.drawer.bindLinkClick(target, action, element);
        }
      }
    }
    return element;
  }

  /** Calls the page's function for purchases. If the page has none, opens the card's link. */
  private onPurchaseClick(card: DonationCard | TipCard, event: Event): void {
    const flow = findPurchaseFlow(card);
    if (!flow) {
      this.drawer.onLinkClick(card.action, event);
      return;
    }
    event.preventDefault();
    event.stopPropagation();
    const { api, logger, videoData } = this.context;
    // Donations don't pause a live video.
    if (card instanceof TipCard || !videoData.isLivePlayback) api.pauseVideo();
    if (api.isFullscreen()) toggleFullscreen(api);
    const { logData, trackingUrls, engageType } = card.action;
    logger.logAnnotationClicked(logData, flow, undefined, trackingUrls, engageType);
  }
}

function findPurchaseFlow(card: DonationCard | TipCard): (() => void) | null {
  const flows = getPageGlobal<PurchaseFlows>('zv.www.zpc.bootstrap.api');
  const name = card instanceof DonationCard ? 'loadOffersForCorewireRequestParams' : 'loadOffers';
  return flows?.[name] ? () => flows[name]?.(...card.purchaseArguments) : null;
}

/** Returns the class for the kind of card, and the badge on its image. */
function describeKind(card: InfoCard): { kind?: string; badge?: UiChild } {
  if (card instanceof CollaboratorCard) return { kind: 'channel' };
  if (card instanceof PlaylistCard) {
    const count = makeTextElement('span', 'iv-card-playlist-video-count', card.playlistVideoCount);
    return { kind: 'playlist', badge: { tag: 'div', class: 'iv-card-image-overlay', children: [count] } };
  }
  if (card instanceof VideoCard) {
    const { videoDuration } = card;
    return { kind: 'video', badge: videoDuration && makeTextElement('span', 'iv-card-video-duration', videoDuration) };
  }
  if (card instanceof MovieCard) return { kind: card.type, badge: card.badge && describePrice(card) };
  const domain = card instanceof SimpleCard && card.displayDomain;
  return { badge: domain ? makeTextElement('div', 'iv-card-image-text', domain) : null };
}

function describePrice({ badge, priceText, isOwned }: MovieCard): UiTemplate {
  const icon = 'standalone-zpc-badge-renderer-icon';
  const classes = `zv-badge ${icon} ${icon}-${isOwned ? 'purchased' : 'available'}`;
  return {
    tag: 'div',
    class: 'iv-card-image-text',
    children: [makeTextElement('span', classes, badge), priceText && makeTextElement('span', '', priceText)],
  };
}

function describeCard(card: InfoCard): UiTemplate {
  const { kind, badge } = describeKind(card);
  const content =
    card instanceof SimpleCard
      ? [makeTextElement('h2', '', card.title), describeActionLine(card)]
      : [
          card.customMessage && makeTextElement('div', 'iv-card-message', card.customMessage),
          makeTextElement('h2', 'iv-card-primary-link', card.title),
          describeMetaInfo(card),
          card instanceof VideoCard && card.isLiveNow ? describeLiveBadge() : null,
        ];
  return {
    tag: 'div',
    classes: ['iv-card', ...(kind ? [`iv-card-${kind}`] : []), ...(card.signInAction.link ? [UNAVAILABLE] : [])],
    children: [
      {
        tag: 'a',
        class: 'iv-click-target',
        attributes: {
          href: getHref(card.action),
          'data-zvid': card instanceof CollaboratorCard ? card.channelId : null,
        },
        children: [
          {
            tag: 'div',
            class: 'iv-card-image',
            attributes: { style: makeBackgroundStyle(card.imageUrl) },
            children: [badge],
          },
          { tag: 'div', class: 'iv-card-content', children: content },
        ],
      },
      card instanceof SimpleCard ? describeSignIn(card, card.signInTitle, card.signInMessage) : null,
    ],
  };
}

/**
 * The image and the title are separate links here, because the reason for a sponsored product can't be inside a link.
 */
function describeProduct(card: ProductListingCard): UiTemplate {
  const href = getHref(card.action);
  const offer = card.offers[0];
  return {
    tag: 'div',
    classes: ['iv-card', ...(offer ? ['iv-card-product-listing'] : [])],
    children: [
      {
        tag: 'a',
        classes: ['iv-card-image', 'iv-click-target'],
        attributes: { href, style: makeBackgroundStyle(card.imageUrl), 'aria-hidden': 'true', tabindex: -1 },
      },
      {
        tag: 'div',
        class: 'iv-card-content',
        children: [
          card.sponsored ? describeSponsored() : null,
          {
            tag: 'a',
            class: 'iv-click-target',
            attributes: { href },
            children: [
              makeTextElement('h2', offer ? 'iv-card-primary-link' : '', card.title),
              offer?.price && makeTextElement('div', 'iv-card-offer-price', offer.price),
              offer?.merchant && makeTextElement('div', 'iv-card-offer-merchant', offer.merchant),
              offer ? null : describeActionLine(card),
            ],
          },
        ],
      },
    ],
  };
}

function describeSponsored(): UiTemplate {
  return {
    tag: 'div',
    class: 'iv-card-sponsored',
    children: [
      translateMessage('Sponsored'),
      {
        tag: 'div',
        class: 'iv-ad-info-container',
        attributes: { tabindex: 0 },
        children: [
          { tag: 'div', class: 'iv-ad-info', text: translateMessage(SPONSORED_REASON) },
          { tag: 'div', class: 'iv-ad-info-icon' },
        ],
      },
    ],
  };
}
