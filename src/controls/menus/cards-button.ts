import { hasElementClass, setElementClass } from '../../base/dom/element-classes';
import { publishGlobalTopic } from '../../base/events/global-topics';
import type { Size } from '../../base/values/geometry';
import {
  areCardsAvailable,
  getPlayerConfig,
  getPresentingPlayerState,
  isCardsDrawerOpen,
} from '../../player/modules/player-facade';
import { StateFlag } from '../../player/state/player-state';
import { getLocalizedMessage } from '../../player/view/messages';
import { FadeAnimation } from '../../ui/fade-animation';
import { makeInfoCardIcon, makeShoppingCardIcon } from '../../ui/icons';
import type { UiTemplate } from '../../ui/ui-component';
import { ControlButton, hasButtonLabels } from '../buttons/control-button';
import type { ControlsHost } from '../controls-host';

/** The player's root has this class while a short text ("teaser") beside the button points to one of the cards. */
export const TEASER_CLASS = 'zvp-cards-teaser-shown';

/** Tells the cards module that the viewer has opened the drawer with this button. */
export const OPENED_BY_VIEWER = 'ZUVIO_DRAWER_MANUAL_OPEN';

/** Duration of the fade in the style sheet. */
const HIDE_MS = 100;

const makeForm = (name: 'default' | 'shopping', icon: UiTemplate, messageKey: string): UiTemplate => ({
  tag: 'span',
  class: `zvp-cards-button-icon-${name}`,
  children: [
    { tag: 'div', class: 'zvp-cards-button-icon', children: [icon] },
    { tag: 'div', class: 'zvp-cards-button-title', text: getLocalizedMessage(messageKey) },
  ],
});

/**
 * Opens and closes the drawer with the video's cards. The button has two forms, one of them for cards with products;
 * the style sheet shows one.
 */
export class CardsButton extends ControlButton {
  private readonly fade = this.registerDisposable(new FadeAnimation(this, HIDE_MS, true));

  constructor(
    host: ControlsHost,
    private readonly topBar: Element,
  ) {
    const label = getLocalizedMessage('ZVP_CARDS_BUTTON_ARIA_LABEL');
    super(host, {
      tag: 'button',
      classes: ['zvp-button', 'zvp-cards-button'],
      attributes: {
        title: label,
        'aria-label': label,
        'aria-owns': 'iv-drawer',
        'aria-haspopup': 'true',
        'data-tooltip-opaque': String(getPlayerConfig(host.api).useNewInfoBar),
      },
      children: [
        makeForm('default', makeInfoCardIcon(), 'ZVP_CARDS_BUTTON_INFO'),
        makeForm('shopping', makeShoppingCardIcon(), 'ZVP_CARDS_BUTTON_SHOPPING'),
      ],
    });
    this.listen('click', this.onCardsButtonClick);
    this.listen('mouseover', this.onCardsButtonMouseOver);
    this.playerEvents.listen('appresize', (size) => this.fitWidth(size));
    this.fitWidth(this.api.getPlayerSize());
    this.hide();
  }

  private fitWidth({ width }: Size): void {
    const config = getPlayerConfig(this.api);
    const hasLabel = config.isEmbeddedPage() && hasButtonLabels(config, width);
    setElementClass(this.topBar, 'zvp-show-cards-title', hasLabel);
  }

  /** Must be called whenever the bars are shown or hidden, the cards change, or the video ends. */
  setControlsShown(shown: boolean): void {
    const { api, fade } = this;
    const isEnded = getPresentingPlayerState(api).hasStateFlag(StateFlag.Ended);
    if (shown && areCardsAvailable(api) && !isEnded) fade.show();
    else fade.hide();
  }

  /**
   * Switches the button's tooltip on or off. It is off while a short text about one of the cards is shown in its place.
   */
  setTooltipAttached(attached: boolean): void {
    this.setTooltip(attached);
  }

  private onCardsButtonMouseOver(): void {
    publishGlobalTopic('iv-button-mouseover');
  }

  private onCardsButtonClick({ screenX, screenY }: MouseEvent): void {
    const { api } = this;
    const root = api.getRootNode();
    publishGlobalTopic('iv-teaser-clicked', hasElementClass(root, TEASER_CLASS), root);
    const isByKeyboard = screenX === 0 && screenY === 0;
    api.setCardsVisible(!isCardsDrawerOpen(api), isByKeyboard, OPENED_BY_VIEWER);
  }
}
