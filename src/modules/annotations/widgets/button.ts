/*
 * Reacts to clicks and keys on button widgets. A click first changes the toggle state, then opens
 * or closes the menu, and at last runs the button's own callback. Keys matter only for buttons
 * with a menu, and the menu's opening, placing and closing are left to one ButtonMenu object.
 * Nothing reacts before register() has run.
 */
import type { DomEvent } from '../../../base/dom/normalized-event';
import { makeSingleton } from '../../../base/events/disposable';
import { setPageLocation } from '../../../base/page/page-navigation';
import { ButtonMenu } from './button-menu';
import {
  findAtOrAbove,
  findInside,
  isDisabled,
  isElementVisible,
  listInside,
  simulateClick,
} from './element-functions';
import { findNextItem, KEYS, listMenuItems } from './menu-keys';
import { WidgetBehavior } from './widget-behavior';

/** Buttons that act, toggle, choose among a group, or open a menu. */
export class ButtonWidget extends WidgetBehavior {
  static readonly getInstance = /* @__PURE__ */ makeSingleton(ButtonWidget);
  readonly menu = new ButtonMenu(this);

  constructor() {
    super('button');
  }

  register(): void {
    this.addBehavior('click', this.onButtonClick);
    this.addBehavior('keydown', this.onButtonKeyDown);
    this.addBehavior('keypress', this.onButtonKeyPress);
    this.subscribeTopic('page-scroll', () => this.menu.placeFixedMenus());
  }

  override unregister(): void {
    // Closing also removes the listeners on the document and the window, which ButtonMenu has
    // added itself.
    this.menu.closeActiveButtonMenu();
    super.unregister();
  }

  isToggled(button: Element): boolean {
    return button.classList.contains(this.getClassName('toggled'));
  }

  /**
   * Does nothing unless the button's data allows toggling. Outside a toggle group, the button
   * switches independently of others.
   */
  toggle(button: HTMLElement): void {
    if (!this.getData(button, 'button-toggle')) return;
    const group = findAtOrAbove(button, this.getClassName('group'));
    const choice = group && this.getData(group, 'button-toggle-group');
    if (!choice) {
      this.setToggled(button, !this.isToggled(button));
      return;
    }
    // In an optional group, a click on the toggled button switches it off, so none may be chosen.
    // In other groups it stays on. The loop switches the rest off in both cases.
    const staysToggled = choice !== 'optional' || !this.isToggled(button);
    for (const other of listInside(group, this.getClassName())) {
      this.setToggled(other, other === button && staysToggled);
    }
  }

  click(button: HTMLElement): void {
    this.menu.toggleButtonMenu(button);
    this.runDataCallback(button, 'button-action');
  }

  private setToggled(button: HTMLElement, toggled: boolean): void {
    button.classList.toggle(this.getClassName('toggled'), toggled);
    if (toggled) button.setAttribute('aria-pressed', 'true');
    else button.removeAttribute('aria-pressed');
  }

  private onButtonClick(button: HTMLElement): void {
    if (isDisabled(button)) return;
    this.toggle(button);
    this.click(button);
  }

  /** While its menu is open, the button keeps the focus, and the keys move a highlight in the menu. */
  private onButtonKeyDown(button: HTMLElement, _type: string, event: DomEvent): void {
    if (hasModifier(event)) return;
    const menu = this.menu.getButtonMenu(button);
    const items = menu && listMenuItems(menu);
    // A button without a menu leaves its keys to the browser.
    if (!items) return;
    const isOpen = isElementVisible(menu);
    const highlight = this.getClassName('menu-item-highlight');
    const highlighted = findInside(menu, highlight);
    const { keyCode } = event;

    if (keyCode === KEYS.tab || keyCode === KEYS.space || keyCode === KEYS.enter) {
      if (isOpen && highlighted) {
        // Removed before the item acts, so the menu doesn't show an old highlight when it opens
        // again.
        highlighted.classList.remove(highlight);
        // Keeps the same key from also pressing the button, which would open the menu again.
        if (keyCode !== KEYS.tab) event.preventDefault();
        activateItem(highlighted);
      } else if (isOpen && keyCode === KEYS.tab) {
        this.menu.closeButtonMenu(button);
      }
    } else if (isOpen && keyCode === KEYS.escape) {
      highlighted?.classList.remove(highlight);
      this.menu.closeButtonMenu(button);
    } else if (isOpen) {
      const next = findNextItem(items, highlighted, keyCode);
      // Keys that lead to no item keep their normal effect.
      if (!next) return;
      highlighted?.classList.remove(highlight);
      next.classList.add(highlight);
      this.menu.announceItem(button, next);
      event.preventDefault();
    } else if (keyCode === (button.classList.contains(this.getClassName('reverse')) ? KEYS.up : KEYS.down)) {
      // The key that opens the menu points to where it appears: up for a button with the reverse
      // class, down for others.
      simulateClick(button);
      event.preventDefault();
    }
  }

  private onButtonKeyPress(button: HTMLElement, _type: string, event: DomEvent): void {
    // A keypress can follow the keydown handled above, and could still act on the button while the
    // menu is open.
    if (!hasModifier(event) && isElementVisible(this.menu.getButtonMenu(button))) event.preventDefault();
  }
}

function hasModifier({ altKey, ctrlKey, shiftKey, metaKey }: DomEvent): boolean {
  return altKey || ctrlKey || shiftKey || metaKey;
}

/**
 * Acts on the item's first child element if it has one, such as a link. A link with an address is
 * followed directly, and anything else gets a simulated click.
 */
function activateItem(item: HTMLElement): void {
  const child = item.firstElementChild ?? item;
  if (child instanceof HTMLAnchorElement && child.href) setPageLocation(child.href);
  else simulateClick(child);
}
