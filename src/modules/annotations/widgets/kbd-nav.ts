/*
 * Lets keys move the focus into a panel elsewhere in the page, through the lists in it, and back
 * to where it came from. Entering a panel stores the id of the origin on it and gives it this
 * widget's class, so that Escape inside it can follow the id back. Other widgets start the same
 * moves through global topics. After a return, a further topic names the origin, and menus use it
 * to close themselves.
 */
import { listenDomEventOnce, unlistenDomEvent } from '../../../base/dom/dom-events';
import { getNextDomId } from '../../../base/dom/element-data';
import type { DomEvent } from '../../../base/dom/normalized-event';
import { makeSingleton } from '../../../base/events/disposable';
import { publishGlobalTopic } from '../../../base/events/global-topics';
import { canTakeFocus, findAtOrAbove, findFocusable, isElementVisible } from './element-functions';
import { KEYS } from './menu-keys';
import { WidgetBehavior } from './widget-behavior';

/**
 * Makes panels that open elsewhere in the page usable by keyboard: moves the focus into a panel, through its lists, and
 * back.
 */
export class KbdNavWidget extends WidgetBehavior {
  static readonly getInstance = /* @__PURE__ */ makeSingleton(KbdNavWidget);
  /**
   * Key of the blur listener for the item focused last, kept so that `unregister` can remove it.
   */
  private blurKey = '';

  constructor() {
    super('kbd-nav');
  }

  register(): void {
    this.addBehavior('keydown', this.onKbdNavKeyDown);
    this.subscribeTopic('zv-uix-kbd-nav-move-in', this.moveIn);
    this.subscribeTopic('zv-uix-kbd-nav-move-in-to', this.moveInTo);
    this.subscribeTopic('zv-uix-kbd-move-next', this.moveNext);
    this.subscribeTopic('zv-uix-kbd-nav-move-to', this.focusInto);
  }

  override unregister(): void {
    super.unregister();
    unlistenDomEvent(this.blurKey);
  }

  private onKbdNavKeyDown(container: HTMLElement, _type: string, event: DomEvent): void {
    const { keyCode } = event;
    // Enter and Space keep their default action, unlike the other keys handled here, so a button
    // still does what it does without this widget.
    if (keyCode === KEYS.enter || keyCode === KEYS.space) {
      this.moveIn(container);
    } else if (keyCode === KEYS.escape) {
      // Keeps later listeners from acting on the same Escape, so that one press leaves one panel.
      event.preventDefault();
      event.stopImmediatePropagation();
      this.moveOut(container);
    } else if ((keyCode === KEYS.down || keyCode === KEYS.up) && this.isList(container)) {
      this.moveBy(event.target as Element, container, keyCode === KEYS.down ? 1 : -1);
      event.preventDefault();
    }
  }

  private moveIn(container: HTMLElement): void {
    const element = document.getElementById(this.getData(container, 'kbd-nav-move-in') || '');
    if (!element) return;
    this.linkBack(container, element);
    this.focusInto(element);
  }

  /**
   * The caller names no origin, so the element that has the focus becomes it. It must be linked
   * first, because `focusInto` changes `document.activeElement`.
   */
  private moveInTo(element: HTMLElement): void {
    if (document.activeElement) this.linkBack(document.activeElement, element);
    this.focusInto(element);
  }

  /**
   * Moves the focus out of the container, back to the element from which it came. If that isn't stored in the
   * container, uses the nearest container around it that has such an element.
   */
  private moveOut(container: HTMLElement): void {
    let current: HTMLElement | null = container;
    while (current && !this.getData(current, 'kbd-nav-move-out')) {
      // Goes on from the parent, because the search includes the element it starts at and would
      // otherwise find the same container forever.
      current = findAtOrAbove(current.parentElement, this.getClassName());
    }
    const origin = current && document.getElementById(this.getData(current, 'kbd-nav-move-out')!);
    if (!origin) return;
    this.focusInto(origin);
    publishGlobalTopic('zv-uix-kbd-nav-move-out-done', origin);
  }

  private linkBack(origin: Element, element: HTMLElement): void {
    element.classList.add(this.getClassName());
    // The way back looks the origin up by id, so an origin without one gets a new one. An existing
    // id is kept.
    origin.id ||= `kbd-nav-${getNextDomId()}`;
    this.setData(element, 'kbd-nav-move-out', origin.id);
  }

  private focusInto(element: HTMLElement): void {
    const focusable = canTakeFocus(element) ? element : findFocusable(element);
    // A tab index of -1 lets a script focus the element without adding it to the Tab order.
    if (!focusable) element.tabIndex = -1;
    (focusable ?? element).focus();
  }

  private moveNext(item: HTMLElement, list: HTMLElement): void {
    this.moveBy(item, list, 1);
  }

  private isList(container: HTMLElement): boolean {
    return container.classList.contains(this.getClassName('list'));
  }

  /**
   * Moves the focus to the next or the previous item. If the list itself has the focus, moves it to the first or the
   * last.
   */
  private moveBy(current: Element, list: HTMLElement, step: 1 | -1): void {
    const items = listItems(list);
    const index = items.indexOf(current as HTMLElement);
    // Wraps at both ends. With 4 items, down from index 3 gives (3 + 1 + 4) % 4 = 0, and up from 0
    // gives (0 - 1 + 4) % 4 = 3. An empty list yields `undefined`, which `focusItem` ignores.
    if (document.activeElement === list) this.focusItem(items[step > 0 ? 0 : items.length - 1]);
    else if (index >= 0) this.focusItem(items[(index + step + items.length) % items.length]);
  }

  private focusItem(item: HTMLElement | undefined): void {
    const row = item?.closest('li');
    if (!item || !row) return;
    item.focus();
    const highlight = this.getClassName('highlight');
    row.classList.add(highlight);
    this.blurKey = listenDomEventOnce(item, 'blur', () => row.classList.remove(highlight));
  }
}

/**
 * Only visible rows directly in a `ul` count, and rows without a focusable element are dropped, so
 * the indexes in `moveBy` skip both.
 */
function listItems(list: HTMLElement): HTMLElement[] {
  if (!(list instanceof HTMLUListElement)) return [];
  const rows = Array.from(list.children).filter((row) => row.matches('li') && isElementVisible(row));
  return rows.map(findFocusable).filter((item): item is HTMLElement => item !== undefined);
}
