/*
 * Opens, places and closes the menus that belong to buttons. Opening takes a menu out of its place
 * in the page, appends it to a container together with an iframe as its mask, and listens on the
 * document and the window for events that should close or move it. Closing hides it at once, but
 * returns it to its old parent a moment later. The links between a button, its menu and its mask
 * are kept on the elements, while the object itself remembers the active button, the listeners and
 * the pending return.
 */
import { listenDomEvent, unlistenDomEvent } from '../../../base/dom/dom-events';
import { getNextDomId } from '../../../base/dom/element-data';
import type { DomEvent } from '../../../base/dom/normalized-event';
import { publishGlobalTopic, publishGlobalTopicSync } from '../../../base/events/global-topics';
import { setGuardedTimeout } from '../../../base/timing/timers';
import type { ButtonWidget } from './button';
import {
  findAtOrAbove,
  findInside,
  hideElements,
  isElementVisible,
  isInside,
  listInside,
  setElementContent,
  showElements,
} from './element-functions';
import {
  BOTTOM,
  BOTTOM_START,
  createMask,
  fitMask,
  KEEP_IN_VIEW,
  placeAtAnchor,
  RIGHT,
  TOP_START,
  whileRendered,
} from './placement';

/** Other scripts of the page use these properties, so their names are fixed. */
interface MenuButton extends HTMLElement {
  widgetMenu?: HTMLElement;
  iframeMask?: HTMLIFrameElement;
}
interface MenuElement extends HTMLElement {
  /**
   * Where the menu goes back to after closing. Null again once it is there.
   */
  originalParentNode?: Node | null;
  /**
   * The button that opened the menu. Buttons can share a menu, so its place in the page doesn't
   * tell which one did.
   */
  activeButtonNode?: HTMLElement | null;
}

/** The menus of buttons. Only one is open at a time. While it is open, it is at the end of the page. */
export class ButtonMenu {
  private activeButton: HTMLElement | null = null;
  /**
   * Listeners for the open menu. They must be removed before new ones are stored, or nothing could
   * remove them any more.
   */
  private openMenuKeys: string[] = [];
  /** Open menus that follow their buttons while the page scrolls. */
  private readonly fixedMenus = new Map<HTMLElement, MenuElement>();
  /** Moves the last closed menu back to its original place. */
  private putBack: (() => void) | undefined;

  constructor(private readonly widget: ButtonWidget) {}

  /**
   * Looks for the menu by the id in the button's data, then inside the button, and keeps it on the
   * button. Keeping it matters: an open menu has been moved out of the button, so a new search
   * inside it would find nothing.
   */
  getButtonMenu(button: MenuButton): MenuElement | null {
    if (button.widgetMenu) return button.widgetMenu;
    const external = document.getElementById(this.widget.getData(button, 'button-menu-id') || '');
    external?.classList.add(this.getClassName('menu'), this.getClassName('menu-external'));
    const menu = external ?? findInside(button, this.getClassName('menu'));
    if (menu) button.widgetMenu = menu;
    return menu;
  }

  /**
   * Without a menu, this does nothing and doesn't move the focus. If another button holds the same
   * menu open, that one is closed first.
   */
  toggleButtonMenu(button: HTMLElement): void {
    const menu = this.getButtonMenu(button);
    if (!menu) return;
    const owner = this.getOwner(menu);
    if (owner && owner !== button && isElementVisible(menu)) {
      this.closeButtonMenu(owner);
      // Closing leaves the menu in place for its listeners. The delay keeps it from moving to the
      // new button before they have run.
      setGuardedTimeout(() => this.showButtonMenu(button), 1);
    } else if (isElementVisible(menu)) {
      this.closeButtonMenu(button);
    } else {
      this.showButtonMenu(button);
    }
    // The menu's keys are handled on the button, so the button must have the focus while the menu
    // is open.
    button.focus();
  }

  /**
   * The menu is hidden while it moves and gets its position before it appears, so it doesn't flash
   * up in a wrong place.
   */
  showButtonMenu(button: MenuButton): void {
    const menu = this.getButtonMenu(button);
    if (!menu) return;
    // If this menu has just been closed, it may still be in the container, which would then be
    // recorded as its original parent.
    this.putBack?.();
    button.setAttribute('aria-pressed', 'true');
    button.setAttribute('aria-expanded', 'true');
    menu.originalParentNode = menu.parentNode;
    menu.activeButtonNode = button;
    // Made at the button's first opening and reused later, even though closing takes it out of the
    // page.
    button.iframeMask ??= createMask(this.getClassName('menu-mask'));
    hideElements(menu, button.iframeMask);
    const container = this.getContainer(button);
    container.appendChild(menu);
    container.appendChild(button.iframeMask);
    menu.style.minWidth = `${button.offsetWidth - 2}px`;
    if (this.widget.getData(button, 'button-menu-fixed')) this.fixedMenus.set(button, menu);
    this.placeButtonMenu(button, menu);
    publishGlobalTopicSync('zv-uix-button-menu-before-show', button, menu);

    showElements(menu, button.iframeMask);
    this.widget.runDataCallback(button, 'button-menu-action', true);
    button.classList.add(this.getClassName('active'));
    // Must come before the new listeners and the new active button are stored, because closing
    // removes the current listeners and clears the active button.
    if (this.activeButton && this.getButtonMenu(this.activeButton) !== menu) this.closeActiveButtonMenu();
    publishGlobalTopic('zv-uix-button-menu-show', button);
    unlistenDomEvent(this.openMenuKeys);
    this.openMenuKeys = [
      listenDomEvent(document, 'click', (event) => this.onOpenMenuOutsideEvent(button, true, event)),
      listenDomEvent(document, 'contextmenu', (event) => this.onOpenMenuOutsideEvent(button, false, event)),
      listenDomEvent(window, 'resize', () => this.refreshButtonMenu(button)),
    ];
    this.activeButton = button;
  }

  /**
   * Without `content`, only places the menu again, as is needed when the window is resized.
   */
  refreshButtonMenu(button: HTMLElement, content?: unknown): void {
    const menu = this.getButtonMenu(button);
    if (!menu) return;
    if (content !== undefined) setElementContent(menu, content);
    this.placeButtonMenu(button, menu);
  }

  closeActiveButtonMenu(): void {
    if (this.activeButton) this.closeButtonMenu(this.activeButton);
  }

  /**
   * The button's class and the listeners are reset even if it has no menu. The menu is only hidden
   * here, and moves back later.
   */
  closeButtonMenu(button: MenuButton): void {
    const menu = this.getButtonMenu(button);
    if (menu) {
      // Cleared before the callback runs, so a callback that closes the active menu finds nothing
      // more to close.
      this.activeButton = null;
      button.setAttribute('aria-pressed', 'false');
      button.setAttribute('aria-expanded', 'false');
      button.removeAttribute('aria-activedescendant');
      hideElements(menu);
      this.widget.runDataCallback(button, 'button-menu-action', false);
      this.fixedMenus.delete(button);
      this.putBackSoon(button, menu);
    }
    button.classList.remove(this.getClassName('active'));
    if (findAtOrAbove(button, this.getClassName('group'))) button.classList.remove(this.getClassName('group-active'));
    publishGlobalTopic('zv-uix-button-menu-hide', button);
    unlistenDomEvent(this.openMenuKeys);
    this.openMenuKeys = [];
  }

  placeFixedMenus(): void {
    for (const [button, menu] of this.fixedMenus) this.placeButtonMenu(button, menu);
  }

  /** Tells screen readers which item is highlighted, because the focus stays on the button. */
  announceItem(button: HTMLElement, item: HTMLElement): void {
    // The attribute refers to the item by its id, so an item without one gets a new id.
    item.id ||= this.getClassName(`item-id-${getNextDomId()}`);
    button.setAttribute('aria-activedescendant', item.id);
  }

  private getClassName(suffix: string): string {
    return this.widget.getClassName(suffix);
  }

  /**
   * An open menu knows its button. For others, the search starts at the menu's parent.
   */
  private getOwner(menu: MenuElement): HTMLElement | null {
    return this.widget.getRoot(menu.activeButtonNode ?? menu.parentElement ?? menu);
  }

  /**
   * A request for the button's parent comes first, then an ancestor with the given class. If
   * neither is found, the body is used.
   */
  private getContainer(button: HTMLElement): Element {
    if (this.widget.getData(button, 'button-has-sibling-menu')) return button.parentElement ?? document.body;
    const containerClass = this.widget.getData(button, 'button-menu-root-container');
    return (containerClass && findAtOrAbove(button, containerClass)) || document.body;
  }

  private placeButtonMenu(button: MenuButton, menu: HTMLElement): void {
    const { classList } = button;
    const ignoresGroup = this.widget.getData(button, 'button-menu-ignore-group');
    const anchor = (!ignoresGroup && findAtOrAbove(button, this.getClassName('group'))) || button;
    // The flags flip the corners of anchor and menu alike. Normally, the menu's top start corner
    // meets the anchor's bottom start corner. With BOTTOM flipped, its bottom meets the anchor's
    // top, so it opens upwards.
    let turned = 0;
    if (classList.contains('flip')) turned |= RIGHT;
    if (classList.contains(this.getClassName('reverse'))) {
      turned |= BOTTOM;
      // Limits the menu to the room above the button on the page. With the button 200 px below the
      // window's top and the page scrolled by 300 px, that is 500 px.
      menu.style.maxHeight = `${button.getBoundingClientRect().top + window.pageYOffset}px`;
    }
    const isCentered = classList.contains(this.getClassName('center-menu'));
    // A menu 200 px wide at a button 100 px wide gets -50, so it stands out equally on both sides.
    const x = isCentered ? -Math.round((whileRendered(menu, () => menu.offsetWidth) - button.offsetWidth) / 2) : 0;
    placeAtAnchor(anchor, BOTTOM_START ^ turned, menu, TOP_START ^ turned, { x, y: 1 }, KEEP_IN_VIEW);
    if (button.iframeMask) fitMask(button.iframeMask, menu);
  }

  /**
   * Moves the closed menu back to its original place, but only after all listeners have got the event that closed it:
   * they expect the menu where it is now.
   */
  private putBackSoon(button: MenuButton, menu: MenuElement): void {
    // At most one menu waits to go back, so an earlier one goes back now.
    this.putBack?.();
    const putBack = () => {
      this.putBack = undefined;
      if (button.iframeMask) {
        hideElements(button.iframeMask);
        button.iframeMask.remove();
      }
      menu.originalParentNode?.appendChild(menu);
      menu.originalParentNode = null;
      menu.activeButtonNode = null;
    };
    this.putBack = putBack;
    setGuardedTimeout(() => {
      // If another opening or closing has already run this step, nothing is left to do. The
      // comparison also keeps this timer from running a newer step too early.
      if (this.putBack === putBack) putBack();
    }, 1);
  }

  /**
   * A button that shares this menu is skipped, because its own click handling toggles the menu. An
   * item counts as a choice only if the target itself has the class. Other events inside a menu
   * leave it open, and those outside close it.
   */
  private onOpenMenuOutsideEvent(button: HTMLElement, isClick: boolean, { target }: DomEvent): void {
    const menu = this.getButtonMenu(button);
    const clickedButton = this.widget.getRoot(target as Element);
    if (!menu || (clickedButton && this.getButtonMenu(clickedButton) === menu)) return;
    const item = target as HTMLElement;
    const isChoice =
      isInside(item, menu) &&
      ['menu-item', 'menu-close'].some((suffix) => item.classList.contains(this.getClassName(suffix)));
    if (!isChoice && findAtOrAbove(item, this.getClassName('menu'))) return;
    this.closeButtonMenu(button);
    // A context menu event can close the menu, but it doesn't change the selection.
    if (isChoice && isClick && this.widget.getData(button, 'button-menu-indicate-selected')) {
      this.indicateSelected(button, menu, item);
    }
  }

  /**
   * The mark sits on the item's parent, not on the item itself.
   */
  private indicateSelected(button: HTMLElement, menu: HTMLElement, item: HTMLElement): void {
    const selected = this.getClassName('menu-item-selected');
    const content = findInside(button, this.getClassName('content'));
    if (content) content.textContent = item.textContent;
    for (const other of listInside(menu, selected)) other.classList.remove(selected);
    item.parentElement?.classList.add(selected);
  }
}
