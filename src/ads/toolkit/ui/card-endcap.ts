/*
 * Shows one card with a countdown ring for a limited time after a video. A renderer chosen by card
 * type reduces the card to an EndcapCard, from which renderEndcapCard builds the element. The
 * timing comes from TimedAdDisplay, and showProgress turns the elapsed time into the ring's dash.
 * A card type without a renderer gets no element, and such a display stops as soon as it is
 * started.
 */
import type { UiTemplate } from '../../../ui/ui-component';
import { getAdsSdkFlags } from '../core/settings';
import { renderTemplateToElement, sanitizeTemplateMediaUrl } from '../core/templates';
import { makeLink } from '../creatives/creative-templates';
import type { AdVideoPlayer } from '../display/ad-video-player';
import type { AdCard } from '../model/ad-cards';
import { CardTypeCode } from '../model/card-schema';
import { ClickCapture } from './click-capture';
import { div, keepClicksFromPage } from './template-parts';
import { TimedAdDisplay } from './timed-display';

/** Length in pixels of the inner circle of the countdown ring. */
const ENDCAP_RING_LENGTH = 32;
/** If the player has at least this width in pixels, the ad's other cards are shown, too. */
const DRAWER_WIDTH = 780;

interface EndcapCard {
  readonly headline: string;
  readonly description: string;
  readonly imageUrl: string;
  /** Whether a click beside the card opens the card's link, too. */
  readonly isBackgroundClickable?: boolean;
}

/**
 * A card type is supported exactly if it has an entry here. Both canShowCardEndcap and the
 * constructor rely on this table, so a new type needs no other registration.
 */
const endcapRenderers: Partial<Record<CardTypeCode, (card: AdCard) => EndcapCard>> = {
  [CardTypeCode.TYPE_PRODUCT]: (card) => {
    const product = card.getProductCard();
    return {
      headline: product.getCardHeadline(),
      description: product.getCardDescription(),
      imageUrl: product.getCardImage().getImageUrl(),
    };
  },
  [CardTypeCode.TYPE_WEBSITE]: (card) => {
    const website = card.getWebsiteCard();
    return {
      headline: website.getCardHeadline(),
      description: website.getCardDescription(),
      imageUrl: website.getCardIcon().getImageUrl(),
      isBackgroundClickable: getAdsSdkFlags().isEnabled('desktop_pxn_action_endcap_background_clickable'),
    };
  },
};

export const canShowCardEndcap = (card: AdCard) => endcapRenderers[card.getCardType()] !== undefined;

/** Shows a card and a countdown ring after an ad's video. Raises "click" if the card is clicked. */
export class VideoCardEndcap extends TimedAdDisplay {
  private readonly element: HTMLElement | undefined;
  private readonly ring: HTMLElement | null | undefined;

  constructor(
    private readonly player: AdVideoPlayer,
    private readonly container: HTMLElement,
    private readonly card: AdCard,
    duration: number,
  ) {
    super(duration);
    const description = endcapRenderers[card.getCardType()]?.(card);
    // Leaves both element and ring undefined and the container untouched. The methods below have
    // to allow for that.
    if (!description) return;
    this.element = renderEndcapCard(description, card);
    this.ring = this.element.querySelector<HTMLElement>('.iv-endcap-countdown-inner');
    this.showProgress(0);
    // Both layouts in renderEndcapCard must contain these three class names, or attaching would
    // find no element.
    for (const name of ['action', 'text', 'image']) {
      const clicks = this.registerDisposable(new ClickCapture());
      clicks.listen('click', () => this.dispatchEvent('click'));
      clicks.attach(this.element.querySelector<HTMLElement>(`.iv-endcap-${name}`)!);
    }
    keepClicksFromPage(this.element);
    container.appendChild(this.element);
  }

  override start(): void {
    super.start();
    // Without a ring there is nothing to show, so the display ends at once and the player's
    // controls and cards stay as they are.
    if (!this.ring) {
      this.stop();
      return;
    }
    const isProduct = this.card.getCardType() === CardTypeCode.TYPE_PRODUCT;
    // At a width of 780 the other cards appear, at 779 they don't. Website cards never cause this.
    if (isProduct && this.container.clientWidth >= DRAWER_WIDTH) this.player.setCardsVisible(true);
    this.player.hideControls();
  }

  protected showProgress(elapsed: number): void {
    if (!this.ring) return;
    // Halfway through, the dash is "16 32", about half the circle. The circumference is 2π × 5,
    // about 31.4, so at the start the gap of 32 covers all of it and no arc is visible.
    this.ring.style.strokeDasharray = `${(elapsed / this.duration) * ENDCAP_RING_LENGTH} ${ENDCAP_RING_LENGTH}`;
  }

  protected override releaseResources(): void {
    this.element?.remove();
    super.releaseResources();
  }
}

/**
 * Taking the image and the flag out leaves the headline and description in texts, which fill the
 * placeholders of the same names.
 */
function renderEndcapCard({ imageUrl, isBackgroundClickable, ...texts }: EndcapCard, card: AdCard): HTMLElement {
  const action = card.getCardAction();
  const target = action.getCardTarget() || action.getCardText('link_url');
  const image = { tag: 'img', attributes: { src: sanitizeTemplateMediaUrl(imageUrl), alt: '' } };
  const lines = [div('iv-endcap-headline', ['{{headline}}']), div('iv-endcap-description', ['{{description}}'])];
  // HTML doesn't allow links inside links. So either one link encloses the whole slot, or the
  // image, text and action each get their own. In the second case the image link is kept from
  // keyboard and screen reader users, who reach the same target through the other two.
  const slot = isBackgroundClickable
    ? makeLink(target, {
        class: 'iv-endcap-slot',
        children: [
          div('iv-endcap-card', [
            div('iv-endcap-image', [image]),
            div('iv-endcap-text', [div('iv-endcap-lines', lines)]),
            div('iv-endcap-action', ['{{action}}']),
          ]),
        ],
      })
    : div('iv-endcap-slot', [
        div('iv-endcap-card', [
          makeLink(target, {
            class: 'iv-endcap-image',
            children: [image],
            attributes: { tabindex: -1, 'aria-hidden': true },
          }),
          div('iv-endcap-text', [makeLink(target, { children: lines })]),
          makeLink(target, { class: 'iv-endcap-action', text: '{{action}}' }),
        ]),
      ]);
  return renderTemplateToElement(div('iv-endcap-background', [slot, div('iv-endcap-bottom', [countdownRing])]), {
    ...texts,
    action: action.getCardTitle() || renderTemplateToElement({ tag: 'span', class: 'iv-endcap-action-icon' }),
  });
}

const makeCircle = (name: string, r: number): UiTemplate => ({
  tag: 'circle',
  class: `iv-endcap-countdown-${name}`,
  attributes: { r, cx: 10, cy: 10 },
});

/**
 * The inner radius of 5 determines ENDCAP_RING_LENGTH, so change them together.
 */
const countdownRing: UiTemplate = {
  tag: 'svg',
  class: 'iv-endcap-countdown',
  attributes: { viewBox: '0 0 20 20' },
  children: [makeCircle('inner', 5), makeCircle('outer', 10)],
};
