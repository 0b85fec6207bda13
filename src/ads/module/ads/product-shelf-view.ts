/*
 * Shows ad products in a carousel, below a title line with a button that explains the ad. The
 * order of calls matters: bind fills the shelf and covers it with a layer that catches clicks,
 * then start begins the countdown that lifts this layer, lays out the carousel and reports the
 * impressions. The cards are shared between the two, so start reports nothing before the first
 * bind.
 */
import { OneShotTimer } from '../../../base/timing/timers';
import { getLocalizedMessage } from '../../../player/view/messages';
import { UiElement } from '../../../ui/ui-component';
import type { AdCard } from '../../toolkit/model/ad-cards';
import { makeTextRuns } from '../../toolkit/model/player-renderers';
import { AdInfoDialog } from '../ad-info-dialog';
import type { AdInfoDialogRenderer } from '../why-this-ad';
import { AdCarousel } from './ad-carousel';
import { ProductShelfCard } from './product-shelf-card';

const LAYOUT_DELAY = 200;
/** A new shelf ignores clicks for this many milliseconds, because they may be meant for what was there before. */
const BLOCKED_TIME = 1000;

/** A shelf of products for the page around the player. */
export class ProductShelfView extends UiElement {
  private readonly carousel = this.registerDisposable(new AdCarousel());
  /**
   * Field initializers run after super has returned, so the elements of the template already exist
   * here.
   */
  private readonly clickBlock = this.namedElements['iv-btp-block-clicks'];
  private cards: ProductShelfCard[] = [];
  private dialog: AdInfoDialog | undefined;
  /**
   * Stays undefined if bind gets none. The dialog then shows a general message.
   */
  private dialogRenderer: AdInfoDialogRenderer | undefined;
  private readonly layoutTimer = this.registerDisposable(new OneShotTimer(() => this.carousel.layout(), LAYOUT_DELAY));
  private readonly unblockTimer = this.registerDisposable(
    new OneShotTimer(() => {
      this.clickBlock.hidden = true;
    }, BLOCKED_TIME),
  );

  constructor() {
    super({
      tag: 'div',
      class: 'iv-btp-companion',
      children: [
        { tag: 'div', class: 'iv-btp-block-clicks' },
        {
          tag: 'div',
          class: 'iv-btp-attribution',
          children: [
            { tag: 'span', class: 'iv-btp-title', attributes: { dir: 'auto' }, text: '{{title}}' },
            {
              tag: 'div',
              class: 'ad-info-container',
              children: [
                { tag: 'span', class: 'iv-btp-sponsored', text: getLocalizedMessage('ZVP_SPONSORED') },
                {
                  tag: 'button',
                  class: 'ad-info-icon',
                  attributes: { type: 'button', 'aria-label': getLocalizedMessage('ZVP_WHY_THIS_AD_TITLE') },
                },
              ],
            },
          ],
        },
      ],
    });
    this.carousel.attachTo(this.element);
    this.listenOn(window, 'resize', () => this.layoutTimer.start());
    this.listenOn(this.namedElements['ad-info-icon'], 'click', this.showAdInfo);
  }

  bind(cards: readonly AdCard[], dialogRenderer?: AdInfoDialogRenderer): void {
    // A countdown from an earlier start must not lift the new block too soon. If the shelf is
    // bound again 900 ms after start, the old timer would allow clicks only 100 ms later.
    this.unblockTimer.stop();
    this.clickBlock.hidden = false;
    this.cards = cards.map((card) => new ProductShelfCard(card));
    // The first card's teaser serves as the title of the whole shelf. An empty list passes
    // undefined.
    this.updateValue('title', cards[0]?.getCardText('teaser_text'));
    this.carousel.setItems(this.cards);
    this.dialogRenderer = dialogRenderer;
  }

  /** Must be called when the page shows the shelf: reports that it is seen, and soon allows clicks. */
  start(): void {
    this.unblockTimer.start();
    this.carousel.layout();
    // Calling start twice for the same cards reports them twice.
    for (const card of this.cards) card.sendImpressions();
  }

  private showAdInfo({ currentTarget }: MouseEvent): void {
    // The dialog is created on the first click and reused after that, but filled anew each time,
    // because bind may have changed the renderer since.
    if (!this.dialog) {
      this.dialog = this.registerDisposable(new AdInfoDialog(currentTarget as HTMLElement));
      this.dialog.attachTo(this.element);
    }
    const message = makeTextRuns(getLocalizedMessage('ZVP_SPONSORED_PRODUCT_INFO'));
    this.dialog.bind(this.dialogRenderer ?? { dialogMessage: message });
    this.dialog.show();
  }
}
