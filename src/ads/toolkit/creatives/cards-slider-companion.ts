/*
 * Builds a banner with a row of product cards, which two buttons shift by one card at a time.
 * `buildElement` renders the template and then finds the list and the buttons by their class
 * names, so the names in both places must agree. Each shift goes through `move`, which derives the
 * row's offset, the visible cards and the state of the buttons from the single field `index`. A
 * separate listener on the outer element sends the tracking pings.
 */
import { DomListenerGroup } from '../../../base/dom/dom-listener-group';
import { translateMessage } from '../../../base/page/message-table';
import { clamp } from '../../../base/values/geometry';
import type { UiTemplate } from '../../../ui/ui-component';
import { renderTemplateToElement, sanitizeTemplateMediaUrl } from '../core/templates';
import type { AdCard } from '../model/ad-cards';
import { CompanionCreative } from '../model/resource-creatives';
import { sendTrackingPings } from '../tracking/tracking-urls';
import { CARDS_SIZE, makeAdBadge, makeAdInfoCard } from './card-templates';
import { makeLink } from './creative-templates';

const VISIBLE_CARDS = 3;

/** A row of an ad's products, of which three are visible at a time. */
export class CardsSliderCompanion extends CompanionCreative {
  private readonly domListeners = new DomListenerGroup(this);
  /** Index of the first visible card. */
  private index = 0;

  constructor(
    private readonly cards: readonly AdCard[],
    private readonly advertiserUrl: string | undefined,
    private readonly clickUrls: readonly string[],
  ) {
    // The listener group is a field, and fields are initialized only after `super` returns. It
    // can't be handed over any earlier.
    super('1', CARDS_SIZE, 'Html', undefined, 'cards');
    this.setCreativeEventHandler(this.domListeners);
  }

  protected override buildElement(): HTMLElement {
    const element = renderTemplateToElement(this.makeTemplate());
    const find = (part: string) => element.querySelector<HTMLElement>(`.iv-cards-slider-${part}`);
    // The buttons are null if the template has none, which is the case for up to three cards.
    const [list, previous, next] = ['list', 'prev', 'next'].map(find);
    const move = (step: number) => {
      // With 5 cards the last index is 2, which shows the cards 2 to 4. With 2 cards it is 0, and
      // the row can't move.
      const lastIndex = Math.max(this.cards.length - VISIBLE_CARDS, 0);
      this.index = clamp(this.index + step, 0, lastIndex);
      // A card takes a third of the visible width, so index 2 gives about -66.7%.
      list!.style.left = `${(-100 * this.index) / VISIBLE_CARDS}%`;
      // Hides the cards that aren't in view, so that the keyboard can't reach them: a focus there would scroll the row.
      Array.from(list!.children).forEach((item, i) => {
        const isInView = i >= this.index && i < this.index + VISIBLE_CARDS;
        (item as HTMLElement).style.visibility = isInView ? '' : 'hidden';
      });
      // Must be read before the buttons are hidden, because a button that isn't displayed loses
      // the focus.
      const hadFocus = [previous, next].some((button) => button && button === document.activeElement);
      if (previous) previous.style.display = this.index > 0 ? '' : 'none';
      if (next) next.style.display = this.index < lastIndex ? '' : 'none';
      // At an end of the row, one button has just disappeared, so the keyboard's focus goes to the
      // other. That one is displayed: buttons exist only for more than three cards, so the two
      // ends are never the same index.
      if (hadFocus && this.index === 0) next!.focus();
      if (hadFocus && this.index === lastIndex) previous!.focus();
    };
    if (previous) this.domListeners.listen(previous, 'click', () => move(-1));
    if (next) this.domListeners.listen(next, 'click', () => move(1));
    // Applies the starting state: hides the cards after the visible ones and the button that has
    // nowhere to go.
    move(0);
    // Reports clicks on the cards, but not on the link to the advertiser's page.
    this.domListeners.listen(element, 'click', ({ target }: MouseEvent) => {
      if (!(target as Element).classList.contains('ad-companion-clickthrough')) sendTrackingPings(this.clickUrls);
    });
    return element;
  }

  private makeTemplate(): UiTemplate {
    const hasButtons = this.cards.length > VISIBLE_CARDS;
    // The merchant of the first card's offer stands for the whole row. If its name or the
    // advertiser's address is missing, the template leaves out the link.
    const advertiserName = this.cards[0]?.getProductCard().getFirstOffer().getOfferMerchant();
    const link = makeLink(this.advertiserUrl, {
      class: 'ad-companion-clickthrough',
      text: translateMessage('Shop products from {$advertiserName}', { advertiserName }),
    });
    return {
      tag: 'div',
      class: 'iv-cards-companion',
      children: [
        {
          tag: 'div',
          class: 'iv-cards-attribution',
          children: [makeAdBadge(), advertiserName && this.advertiserUrl ? link : null, makeAdInfoCard()],
        },
        {
          tag: 'div',
          class: 'iv-cards-slider',
          children: [
            {
              tag: 'div',
              class: 'iv-cards-slider-body',
              children: [
                {
                  tag: 'ul',
                  class: 'iv-cards-slider-list',
                  children: this.cards.map((card) => ({ element: renderCard(card) })),
                },
              ],
            },
            hasButtons ? makeButton('prev', translateMessage('Previous')) : null,
            hasButtons ? makeButton('next', translateMessage('Next')) : null,
          ],
        },
      ],
    };
  }
}

function renderCard(card: AdCard): HTMLElement {
  const product = card.getProductCard();
  // `makeLink` checks only the link's own address, so the picture's address must be checked here.
  const src = sanitizeTemplateMediaUrl(product.getCardImage().getImageUrl());
  const link = makeLink(card.getCardAction().getCardTarget(), {
    children: [
      {
        tag: 'div',
        class: 'iv-cards-slider-image',
        children: [
          { tag: 'span', class: 'iv-cards-image-helper' },
          { tag: 'img', attributes: { src, alt: '' } },
        ],
      },
      { tag: 'div', classes: ['zv-ui-ellipsis', 'zv-ui-ellipsis-4', 'iv-cards-slider-text'], text: '{{headline}}' },
      { tag: 'span', class: 'iv-cards-slider-action', text: '{{price}}' },
    ],
  });
  // The headline and the price are passed as data. If they were written into the template, a
  // headline that contains "{{price}}" would be taken for a placeholder.
  return renderTemplateToElement(
    {
      tag: 'li',
      class: 'iv-cards-slider-item',
      children: [{ tag: 'div', class: 'iv-cards-slider-unit', children: [link] }],
    },
    { headline: product.getCardHeadline(), price: product.getFirstOffer().getOfferPrice() },
  );
}

/**
 * `direction` becomes part of the class name by which `buildElement` finds the button.
 */
function makeButton(direction: 'prev' | 'next', label: string): UiTemplate {
  return {
    tag: 'button',
    classes: ['iv-cards-slider-button', `iv-cards-slider-${direction}`],
    attributes: { type: 'button', 'aria-label': label },
    children: [
      {
        tag: 'span',
        classes: [`iv-cards-slider-${direction}-icon`, 'zv-uix-tooltip', 'zv-sprite'],
        attributes: { 'data-tooltip-text': label, title: label },
      },
    ],
  };
}
