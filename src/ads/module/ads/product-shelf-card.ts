/*
 * Builds the elements for one product on an ad shelf and works out which URLs to request once that
 * product is seen. Small helpers turn an offer's links and images into templates, with URLs
 * passing through the sanitizers, while its texts go into ready-made elements. The constructor
 * reads what it displays from the card first and hands the finished tree to the base class. It
 * keeps only the offer, from which the impression URLs are worked out when they are sent.
 */
import { MAX_SHOWN_LENGTH } from '../../../base/dom/html-text';
import { sendPings } from '../../../base/net/pings';
import { fillUrlMacros } from '../../../base/net/url-macros';
import { type UiChild, UiElement, type UiTemplate } from '../../../ui/ui-component';
import { sanitizeTemplateMediaUrl, sanitizeTemplateUrl } from '../../toolkit/core/templates';
import type { AdCard, ProductOffer } from '../../toolkit/model/ad-cards';
import { CardEventTypeCode } from '../../toolkit/model/card-schema';

/**
 * Lowest rating that gets stars. A rating of 0 falls below it, so such a product shows none.
 */
const MIN_RATING = 0.01;

/** Returns the URLs to request when the offer is seen on the shelf. */
export function getShelfImpressionUrls(offer: ProductOffer): string[] {
  // Other kinds of events on the offer are ignored. Without a matching one the result is an empty
  // list.
  const events = offer
    .getCardEvents()
    .filter((event) => event.getCardType() === CardEventTypeCode.TYPE_IMPRESSION_GALLERY);
  return events.map((event) => fillUrlMacros(event.getCardText('base_url'), { TRIGGER_TYPE: 'ZUVIO_SHELF_SHOW' }));
}

/**
 * Splits the class string at each single space, so "a b" gives two classes, and a doubled space
 * would give an empty one.
 */
const div = (classes: string, ...children: UiChild[]): UiTemplate => ({
  tag: 'div',
  classes: classes.split(' '),
  children,
});

/** Creates the element without a template, which would replace placeholders such as "{{x}}" in the text. */
function makeText(tag: string, classes: string, text: string): UiChild {
  const element = document.createElement(tag);
  element.className = classes;
  // Lets the browser take the direction from the text itself, so a right-to-left product name
  // reads correctly on a left-to-right page.
  element.dir = 'auto';
  // Markup in the text shows as plain characters. Longer texts are cut without an ellipsis.
  element.textContent = text.slice(0, MAX_SHOWN_LENGTH);
  return { element };
}

const makeLink = (classes: string, url: string, ...children: UiChild[]): UiTemplate => ({
  tag: 'a',
  class: classes,
  attributes: { href: sanitizeTemplateUrl(url), target: '_blank', rel: 'noopener' },
  children,
});

const makeImage = (url: string) =>
  div('iv-btp-card-image-aligned', { tag: 'img', attributes: { src: sanitizeTemplateMediaUrl(url), alt: '' } });

const makeMerchant = (offer: ProductOffer) =>
  div('iv-btp-card-merchant', makeText('span', 'iv-btp-card-merchant-text', offer.getOfferMerchant()));

function makeRating(offer: ProductOffer): UiTemplate {
  const rating = offer.getCardField('rating', 0);
  // The negated comparison also catches NaN, which "rating < MIN_RATING" would let through. The
  // empty div keeps the result a valid child for the caller.
  if (!(rating >= MIN_RATING)) return { tag: 'div' };
  // Width of the filled stars over the empty ones, with 5 as the full width: 4.5 gives 90%, and
  // 3.33 gives 66.6, rounded down to 66%.
  const style = `width: ${Math.floor((100 * rating) / 5)}%;`;
  const stars: UiTemplate = {
    tag: 'span',
    class: 'iv-btp-card-rating-bg',
    attributes: { role: 'img', 'aria-label': `${rating} / 5` },
    children: [{ tag: 'span', class: 'iv-btp-card-rating-fg', attributes: { style } }],
  };
  return div(
    'iv-btp-card-review',
    div('iv-btp-card-rating', stars),
    makeText('span', 'iv-btp-card-reviews', offer.getCardText('review_text')),
  );
}

/** A product with its price, in a small and a large version. The page's style sheet shows one of them. */
export class ProductShelfCard extends UiElement {
  private readonly offer: ProductOffer;

  constructor(card: AdCard) {
    const product = card.getProductCard();
    const offer = product.getFirstOffer();
    const headline = product.getCardHeadline();
    const image = product.getCardImage().getImageUrl();
    const url = offer.getOfferAction().getCardTarget();
    // A function, not one shared element, because a DOM node can be in only one place, and the
    // headline appears both in the hovercard and in the large card. The same goes for the price.
    const makeHeadline = (name: string) => makeText('div', `zv-ui-ellipsis zv-ui-ellipsis-4 ${name}`, headline);
    const makePrice = (name: string) => makeText('span', name, offer.getOfferPrice());
    // Details of the product. The host page's script shows them while the pointer is over the card.
    const hovercard = div(
      'zv-uix-hovercard-content iv-btp-hovercard',
      div(
        'iv-btp-hovercard-text-box',
        makeLink('iv-btp-hovercard-link', url, makeHeadline('iv-btp-hovercard-headline')),
        div('iv-btp-hovercard-info', makePrice('iv-btp-hovercard-action'), makeMerchant(offer)),
        makeRating(offer),
      ),
    );
    super(
      div(
        'iv-btp-card',
        makeLink(
          'iv-btp-card-content',
          url,
          {
            ...div(
              'iv-btp-small-card zv-uix-hovercard-target',
              div('iv-btp-card-image zv-uix-hovercard-anchor', { tag: 'span' }, makeImage(image)),
              div('iv-btp-card-info', makePrice('iv-btp-card-action'), makeMerchant(offer)),
              hovercard,
            ),
            attributes: { 'data-position': 'bottomright', 'data-orientation': 'vertical' },
          },
          div(
            'iv-btp-large-card',
            div('iv-btp-card-image', { tag: 'span' }, makeImage(image)),
            div(
              'iv-btp-card-info',
              div('iv-btp-card-text-box', div('iv-btp-card-text-valign', makeHeadline('iv-btp-card-headline'))),
              makePrice('iv-btp-card-action'),
              makeMerchant(offer),
              makeRating(offer),
            ),
          ),
        ),
      ),
    );
    // Set on the finished element, so that braces in a product name aren't taken for placeholders.
    // Unlike the visible headline, this text isn't cut.
    this.namedElements['iv-btp-card-content'].title = headline;
    this.offer = offer;
  }

  /**
   * Nothing here remembers an earlier call, so each call requests the URLs again.
   */
  sendImpressions(): void {
    sendPings(getShelfImpressionUrls(this.offer));
  }
}
