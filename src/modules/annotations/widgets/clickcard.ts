/*
 * Toggles a card on clicks on its target and closes it on events outside. While a card is open, it
 * has its own listeners for resizing, clicks and loss of focus, kept by root element. `show` adds
 * them and `hide` releases them, so they exist once for each open card.
 */
import { listenDomEvent, unlistenDomEvent } from '../../../base/dom/dom-events';
import type { DomEvent } from '../../../base/dom/normalized-event';
import { makeSingleton } from '../../../base/events/disposable';
import { publishGlobalTopic } from '../../../base/events/global-topics';
import { type CardElement, CardWidget } from './card';
import { findAtOrAbove, isDisabled } from './element-functions';
import { MenuWidget } from './menu';

/** Cards that open by a click on their target. Another click there, or one outside, closes them. */
export class ClickcardWidget extends CardWidget {
  static readonly getInstance = /* @__PURE__ */ makeSingleton(ClickcardWidget);
  /** The listeners of open cards. Keys are the cards' root elements. */
  private readonly listenerKeys = new Map<Element, string[]>();

  constructor() {
    super('clickcard');
  }

  override register(): void {
    super.register();
    this.addBehavior('click', this.onCardTargetClick, 'target');
    this.addBehavior('click', this.onCardCloseClick, 'close');
  }

  /**
   * The base class closes the card shown last, which releases its listeners. The loop handles
   * roots whose cards were left open; deleting keys of a `Map` while iterating over them is
   * allowed.
   */
  override unregister(): void {
    super.unregister();
    for (const root of this.listenerKeys.keys()) this.releaseListeners(root);
  }

  override show(target: HTMLElement): void {
    super.show(target);
    const root = this.getRoot(target);
    // A repeated `show` without `hide` would otherwise overwrite the keys, and the earlier
    // listeners could no longer be removed.
    if (this.listenerKeys.has(root)) return;
    const keys = [listenDomEvent(window, 'resize', () => this.refreshCard(target))];
    // The mere presence of the attribute counts, so the value "false" also keeps the card open.
    if (!root.hasAttribute('data-click-outside-persists')) {
      const onOutsideEvent = (event: DomEvent) => this.onCardOutsideEvent(target, event);
      // The click that opens the card doesn't reach this new listener, as the document is already
      // handling that click. On a later click on the target, the widget's handler runs first and
      // releases the listener. In the other order, the card would close here and then open again.
      keys.push(listenDomEvent(document, 'click', onOutsideEvent), listenDomEvent(window, 'blur', onOutsideEvent));
    }
    this.listenerKeys.set(root, keys);
  }

  override hide(target: HTMLElement): void {
    super.hide(target);
    this.releaseListeners(this.getRoot(target));
  }

  /**
   * Waits for the end of the show delay, because an element that isn't displayed can't receive the
   * focus.
   */
  protected override onCardVisible(card: HTMLElement): void {
    publishGlobalTopic('zv-uix-kbd-nav-move-in-to', card);
  }

  private releaseListeners(root: Element): void {
    unlistenDomEvent(this.listenerKeys.get(root) ?? []);
    this.listenerKeys.delete(root);
  }

  private onCardTargetClick(element: HTMLElement, _type: string, event: DomEvent): void {
    // Comes before the checks, so a link isn't followed even if its card is disabled.
    event.preventDefault();
    if (isDisabled((event.target as Element).closest('button'))) return;
    // The clicked element can open the card of another one, whose id is in `card-target`. Without
    // a match it is the target itself.
    const target = document.getElementById(this.getData(element, 'card-target') || '') ?? element;
    if (this.getData(this.getRoot(target), 'disabled')) return;
    if (this.isActive(target)) this.hide(target);
    else this.show(target);
  }

  /**
   * Closes the card if an event is outside it. A menu that was opened from the card counts as part of it, even if the
   * menu is elsewhere in the page.
   */
  private onCardOutsideEvent(target: HTMLElement, event: DomEvent): void {
    const isInCard = (element: unknown) => findAtOrAbove(element, this.getClassName('card')) !== null;
    // The active element matters for "blur" of the window, whose target is no element. If the user
    // clicks into a frame in the card, the window loses the focus, the frame becomes the active
    // element and the card stays open.
    const isKept = [event.target, document.activeElement].some(
      (element) => isInCard(element) || isInCard(MenuWidget.getInstance().findMenu(element)),
    );
    if (!isKept) this.hide(target);
  }

  private onCardCloseClick(element: HTMLElement): void {
    const card = findAtOrAbove(element, this.getClassName('card')) as CardElement | null;
    // The target is null if the card is already closed.
    if (card?.cardTargetNode) this.hide(card.cardTargetNode);
  }
}
