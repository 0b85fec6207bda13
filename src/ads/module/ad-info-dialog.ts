/*
 * Explains on the page why an ad is shown, with a button that has a hover text and a dialog that
 * the button opens. The button's `bind` takes the dialog's data out of its own renderer and hands
 * it on to the dialog, which fills in its texts and stores the addresses to request. Opening and
 * closing each use up their addresses, so they are requested once per `bind`, however often the
 * viewer reopens the dialog.
 */
import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import { logError } from '../../base/logging/error-log';
import { sendPings } from '../../base/net/pings';
import { getLocalizedMessage } from '../../player/view/messages';
import { UiElement } from '../../ui/ui-component';
import {
  type AdFormattedText,
  type AdHoverTextButtonRenderer,
  type AdInfoDialogRenderer,
  getPingUrls,
  renderAdFormattedText,
} from './why-this-ad';

const DIALOG = 'zvp-ad-info-dialog';
const MARGIN = 8;

/** A dialog on the page, outside the player, that explains why an ad is shown. It opens below the element `anchor`. */
export class AdInfoDialog extends UiElement {
  /** Addresses to request when the dialog opens for the first time after a `bind`. */
  private impressionUrls: readonly (string | undefined)[] = [];
  /**
   * Addresses to request at the first closing after a `bind`, whether by the confirm button,
   * Escape or a click elsewhere.
   */
  private closeUrls: readonly (string | undefined)[] = [];
  private readonly parts = this.namedElements;
  /** Listens only while the dialog is open, because a page may hold many closed dialogs. */
  private readonly documentEvents = this.registerDisposable(new DomListenerGroup(this));

  constructor(private readonly anchor: HTMLElement) {
    super({
      tag: 'div',
      class: `${DIALOG}-relative-container`,
      attributes: { role: 'dialog', tabindex: -1, 'aria-label': getLocalizedMessage('ZVP_WHY_THIS_AD_TITLE') },
      children: [
        {
          tag: 'div',
          class: `${DIALOG}-form`,
          children: [
            { tag: 'div', class: `${DIALOG}-title`, text: '{{title}}' },
            { tag: 'ul', class: `${DIALOG}-ad-reasons`, text: '{{reasons}}' },
            { tag: 'div', class: `${DIALOG}-message`, text: '{{message}}' },
            {
              tag: 'div',
              class: `${DIALOG}-confirm-container`,
              children: [
                {
                  tag: 'button',
                  class: `${DIALOG}-confirm-button`,
                  attributes: { type: 'button' },
                  text: '{{confirm}}',
                },
              ],
            },
          ],
        },
      ],
    });
    // The dialog starts closed. `closeUrls` is still empty here, so this requests nothing.
    this.hide();
  }

  bind(renderer: AdInfoDialogRenderer): void {
    const {
      adReasons = [],
      confirmLabel,
      confirmServiceEndpoint,
      dialogMessage,
      impressionEndpoints,
      title,
    } = renderer;
    this.update({
      title: renderText(title),
      reasons: adReasons.map((reason) =>
        this.buildTemplateElement({ tag: 'li', children: [{ element: renderText(reason) as Element }] }),
      ),
      message: renderText(dialogMessage),
      confirm: renderText(confirmLabel),
    });
    this.parts[`${DIALOG}-title`].hidden = !title;
    // Without a label there is no confirm button, and the viewer closes the dialog with Escape or
    // a click outside it.
    this.parts[`${DIALOG}-confirm-container`].hidden = !confirmLabel;
    // Only the first impression endpoint is used.
    this.impressionUrls = getPingUrls(impressionEndpoints?.[0]);
    this.closeUrls = getPingUrls(confirmServiceEndpoint);
  }

  override show(): void {
    // Without this check, a click on the button while the dialog is open would add the document
    // listeners a second time.
    if (this.visible) return;
    super.show();
    this.documentEvents.listen(document, 'click', this.onDocumentClick);
    this.documentEvents.listen(document, 'keydown', ({ key }: KeyboardEvent) => key === 'Escape' && this.hide());
    // Needs the dialog to be visible already, because an element that isn't rendered measures 0.
    this.placeBelowAnchor();
    this.focus();
    sendPings(this.impressionUrls);
    this.impressionUrls = [];
  }

  override hide(): void {
    if (!this.visible) return;
    // Read before hiding, since an element that is no longer rendered can lose the focus.
    const hadFocus = this.element.contains(document.activeElement);
    super.hide();
    this.documentEvents.removeAllDomListeners();
    // Gives the focus back to the button that opened the dialog. If the viewer has already moved
    // it elsewhere on the page, it stays there.
    if (hadFocus) (this.anchor.querySelector('button') ?? this.anchor).focus();
    sendPings(this.closeUrls ?? []);
    this.closeUrls = [];
  }

  /** Moves the dialog below its anchor, but never beyond the page's left edge. Works inside any parent element. */
  private placeBelowAnchor(): void {
    const { element } = this;
    const { style } = element;
    // With both offsets at 0, the measured position is the origin from which `left` and `top`
    // count.
    style.left = style.top = '0';
    const own = element.getBoundingClientRect();
    const anchor = this.anchor.getBoundingClientRect();
    // Aligns the right edges. With the anchor's right edge at 500, a dialog 360 wide and its
    // origin at 20, `left` is 140 - 20 = 120px. With the anchor's right edge at 300, the result of
    // -60 is raised to 8, and `left` is -12px.
    style.left = `${Math.max(anchor.right - own.width, MARGIN) - own.left}px`;
    style.top = `${anchor.bottom - own.top}px`;
  }

  private onDocumentClick({ target }: MouseEvent): void {
    const isIn = (element: Element) => element.contains(target as Node);
    // The click that opens the dialog goes on to the document, where `show` has just added this
    // listener. Without this line it would close the dialog at once.
    if (isIn(this.anchor)) return;
    // Clicks on the dialog's other parts leave it open.
    if (isIn(this.parts[`${DIALOG}-confirm-button`]) || !isIn(this.element)) this.hide();
  }
}

const renderText = (text: AdFormattedText | undefined) => text && renderAdFormattedText(text);

const HOVER_TEXT = 'zvp-out-of-player-hover-container';
const BUTTON = 'zvp-out-of-player-ad-info-button';

/** A button on the page around the player. It opens a dialog that explains why the ad beside it is shown. */
export class OutOfPlayerAdInfo extends UiElement {
  private readonly hoverText = this.namedElements[HOVER_TEXT];
  private readonly dialog = this.registerDisposable(new AdInfoDialog(this.namedElements[`${BUTTON}-container`]));

  constructor() {
    super({
      tag: 'div',
      class: 'zvp-out-of-player-ad-info',
      children: [
        { tag: 'div', class: HOVER_TEXT, text: '{{hoverText}}' },
        {
          tag: 'div',
          class: `${BUTTON}-container`,
          children: [
            {
              tag: 'button',
              class: BUTTON,
              attributes: { type: 'button', 'aria-label': getLocalizedMessage('ZVP_WHY_THIS_AD_TITLE') },
              children: [{ tag: 'span', class: 'ad-info-icon' }],
            },
          ],
        },
      ],
    });
    // The dialog goes beside the button's container, not into it. Inside, its clicks would count
    // as clicks on the anchor, and the confirm button couldn't close it.
    this.dialog.attachTo(this.element);
    this.hoverText.hidden = true;
    const button = this.namedElements[BUTTON];
    // The hover text stays away while the dialog is open.
    this.listenOn(button, 'mouseenter', () => this.showHoverText(!this.dialog.visible));
    this.listenOn(button, 'mouseleave', () => this.showHoverText(false));
    this.listenOn(this.namedElements[`${BUTTON}-container`], 'click', () => {
      this.dialog.show();
      // The pointer is usually still over the button, so no "mouseleave" has hidden the text yet.
      this.showHoverText(false);
    });
  }

  bind({ button, hoverText }: AdHoverTextButtonRenderer): void {
    const dialog = button?.buttonRenderer?.navigationEndpoint?.adInfoDialogEndpoint?.dialog?.adInfoDialogRenderer;
    if (!dialog) {
      // Without a dialog the call changes nothing, so texts and addresses from an earlier `bind`
      // stay.
      logError(new Error('adInfoDialogRenderer is missing in AdHoverTextButtonRenderer'));
      return;
    }
    this.updateValue('hoverText', renderText(hoverText));
    this.dialog.bind(dialog);
  }

  private showHoverText(isShown: boolean): void {
    // An empty hover text stays hidden even when it is asked for.
    this.hoverText.hidden = !isShown || !this.hoverText.hasChildNodes();
  }
}
