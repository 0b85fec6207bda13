/*
 * Opens and closes menus on click, on hover or by a call to `show`, and keeps the open ones as a
 * single tree whose root is held in `rootMenu` and `rootContent`. Opening reveals the content,
 * puts a mask frame next to it and adds listeners that last until the menu closes. Closing goes
 * from the inner menus outwards and ends with the root, whose content returns to its menu. A menu
 * requested from another tree waits in `openWaiting` until then. Whether a menu is open is read
 * from a class of its content, not from a field.
 */
import { listenDomEvent, unlistenDomEvent } from '../../../base/dom/dom-events';
import { getNextDomId } from '../../../base/dom/element-data';
import type { DomEvent } from '../../../base/dom/normalized-event';
import { makeSingleton } from '../../../base/events/disposable';
import { publishGlobalTopic, publishGlobalTopicSync } from '../../../base/events/global-topics';
import { findAtOrAbove, findInside, isDisabled, isInside, listInside } from './element-functions';
import { BOTTOM, BOTTOM_START, createMask, fitMask, KEEP_IN_VIEW, placeAtAnchor, RIGHT, TOP_START } from './placement';
import { WidgetBehavior } from './widget-behavior';

const MENU_CLASS = 'zv-uix-menu';
const MENU_CONTENT_CLASS = 'zv-uix-menu-content';
const TRIGGER_OPEN = ['zv-uix-menu-trigger-selected', 'zv-uix-button-toggled'];
const CHECKED = 'zv-ui-menu-item-checked';
const UNCHECKED = 'zv-ui-menu-item-checked-hid';

/**
 * Menus that can contain further menus. Only one tree of menus is open at a time. The content of its outermost menu is
 * moved to the end of the page.
 */
export class MenuWidget extends WidgetBehavior {
  static readonly getInstance = /* @__PURE__ */ makeSingleton(MenuWidget);
  /** The outermost open menu, and its content, which may have moved to the end of the page. */
  private rootMenu: HTMLElement | null = null;
  /**
   * Once the content has moved, a search inside the menu no longer finds it, so `getContent` and
   * `findMenu` depend on this reference.
   */
  private rootContent: HTMLElement | null = null;
  private readonly listenerKeys = new Map<HTMLElement, string[]>();
  /**
   * A mask leaves the page when its menu closes but stays in this map, so the next opening uses
   * the same frame.
   */
  private readonly masks = new Map<HTMLElement, HTMLIFrameElement>();
  /** Opens a menu that was requested while another tree was open. */
  private openWaiting: (() => void) | undefined;

  constructor() {
    super('menu');
  }

  register(): void {
    this.addBehavior('click', this.onMenuClick);
    this.addBehavior('mouseenter', this.onMenuEnter);
    // Scrolling can shift the menu against content that was moved to the end of the page, so the
    // content is placed again.
    this.subscribeTopic('page-scroll', () => {
      if (this.rootMenu) this.placeContent(this.rootMenu);
    });
    this.subscribeTopic('zv-uix-kbd-nav-move-out-done', (origin: Element) => {
      const menu = this.getRoot(origin);
      if (menu) this.closeMenuTree(menu);
    });
  }

  override unregister(): void {
    // Must come first: closing the root runs the waiting request, which would open another menu
    // during the teardown.
    this.openWaiting = undefined;
    if (this.rootMenu) this.closeMenuTree(this.rootMenu);
    super.unregister();
  }

  /** Opens the menu. `isHover`: whether the pointer opens it. The focus then doesn't move into the menu. */
  show(menu: HTMLElement, isHover = false): void {
    const content = this.getContent(menu);
    const trigger = this.getTrigger(menu);
    if (!content || !trigger) return;
    // Runs the subscribers at once, so they can still change the content before it is measured and
    // placed.
    publishGlobalTopicSync('zv-uix-menu-before-show', menu, content);
    // A direct call doesn't wait as `toggleMenu` does. It closes the other tree right here, which
    // clears the root fields, so this menu becomes the new root below.
    if (this.rootMenu && !isInside(menu, this.rootContent)) this.closeMenuTree(this.rootMenu);
    if (!this.rootMenu) {
      this.rootMenu = menu;
      this.rootContent = content;
      // With the `sibling-content` flag the content stays where it is. `closeMenu` tests the same
      // flag before it moves the content back.
      if (!this.hasFlag(menu, 'sibling-content')) document.body.appendChild(content);
      // A trigger 120 pixels wide gives a minimum width of 118 pixels.
      content.style.minWidth = `${trigger.offsetWidth - 2}px`;
    }
    // The mask goes next to the content, so this has to follow the move to the end of the page.
    content.parentNode?.insertBefore(this.getMask(menu), content.nextSibling);
    content.classList.remove(this.getClassName('content-hidden'));
    this.placeContent(menu);
    trigger.classList.add(...TRIGGER_OPEN);
    publishGlobalTopic('zv-uix-menu-show', menu);
    describeContent(trigger, content);
    if (!isHover) publishGlobalTopic('zv-uix-kbd-nav-move-in-to', content);
    this.listenWhileOpen(menu, trigger, content);
  }

  /** Returns the menu that an element belongs to, even if the menu's content has moved. */
  findMenu(element: unknown): HTMLElement | null {
    const menu = findAtOrAbove(element, MENU_CLASS);
    if (menu) return menu;
    const content = findAtOrAbove(element, MENU_CONTENT_CLASS);
    return content && content === this.rootContent ? this.rootMenu : null;
  }

  private onMenuClick(menu: HTMLElement, _type: string, event: DomEvent): void {
    const trigger = this.getTrigger(menu);
    // The content of a nested menu can lie inside the menu element, so clicks on its items arrive
    // here too. Only those on an enabled trigger toggle the menu.
    if (trigger && !isDisabled(trigger) && isInside(event.target, trigger)) this.toggleMenu(menu, false);
  }

  private onMenuEnter(menu: HTMLElement, _type: string, event: DomEvent): void {
    if (this.hasFlag(menu, 'hover') && isInside(event.target, this.getTrigger(menu))) this.toggleMenu(menu, true);
  }

  private toggleMenu(menu: HTMLElement, isHover: boolean): void {
    if (this.isOpen(menu)) {
      // The pointer entering the trigger again leaves an open menu open, while a click closes it.
      if (!isHover) this.closeMenuTree(menu);
      return;
    }
    const { rootMenu, rootContent } = this;
    // The nearest panel around the menu holds its siblings. Menus further out aren't in it and
    // stay open.
    const panel = findAtOrAbove(menu, MENU_CONTENT_CLASS);
    const siblings = panel ? listInside(panel, MENU_CLASS) : [];
    for (const other of siblings) if (other !== menu && this.isOpen(other)) this.closeMenuTree(other);
    if (!rootMenu || isInside(menu, rootContent)) {
      this.show(menu, isHover);
      return;
    }
    // Another tree of menus is open. Its listener gets the same event next and closes that tree. Then this menu opens.
    this.openWaiting = () => {
      // The pointer may have left the trigger before the other tree has closed, so a hover request
      // is checked again.
      if (!isHover || this.getTrigger(menu)?.matches(':hover')) this.show(menu, isHover);
    };
  }

  private closeMenuTree(menu: HTMLElement): void {
    const content = this.getContent(menu);
    const nested = content ? listInside(content, MENU_CLASS) : [];
    // The reversed list puts inner menus before those that contain them. The given menu follows
    // last, because closing the root resets the shared state and may open a waiting menu.
    for (const other of nested.reverse()) if (this.isOpen(other)) this.closeMenu(other);
    if (this.isOpen(menu)) this.closeMenu(menu);
  }

  private closeMenu(menu: HTMLElement): void {
    // Looked up before the root fields are cleared, because content that has moved is found only
    // through them.
    const content = this.getContent(menu);
    this.getTrigger(menu)?.classList.remove(...TRIGGER_OPEN);
    content?.classList.add(this.getClassName('content-hidden'));
    content?.setAttribute('aria-expanded', 'false');
    this.masks.get(menu)?.remove();
    unlistenDomEvent(this.listenerKeys.get(menu) ?? []);
    this.listenerKeys.delete(menu);
    publishGlobalTopic('zv-uix-menu-hide', menu);
    if (menu !== this.rootMenu) return;
    if (content && !this.hasFlag(menu, 'sibling-content')) menu.appendChild(content);
    this.rootMenu = null;
    this.rootContent = null;
    // The root fields are already null here, so the waiting menu can become the root. The request
    // is cleared before it runs, so that it runs once.
    const { openWaiting } = this;
    this.openWaiting = undefined;
    openWaiting?.();
  }

  private isOpen(menu: HTMLElement): boolean {
    const content = this.getContent(menu);
    // A menu without content counts as closed.
    return content !== null && !content.classList.contains(this.getClassName('content-hidden'));
  }

  private hasFlag(menu: HTMLElement, name: string): boolean {
    return menu.classList.contains(this.getClassName(name));
  }

  private getTrigger(menu: HTMLElement): HTMLElement | null {
    return findInside(menu, this.getClassName('trigger'));
  }

  private getContent(menu: HTMLElement): HTMLElement | null {
    // Content named by an id in the menu's data takes precedence over the stored root content and
    // over content inside the menu.
    const external = document.getElementById(this.getData(menu, 'menu-content-id') || '');
    external?.classList.add(this.getClassName('content-external'));
    if (external) return external;
    return menu === this.rootMenu ? this.rootContent : findInside(menu, MENU_CONTENT_CLASS);
  }

  private getMask(menu: HTMLElement): HTMLIFrameElement {
    let mask = this.masks.get(menu);
    if (!mask) {
      // A menu with the class `zv-uix-menu` gives its mask the class `zv-uix-menu-mask`, so style
      // sheets can address the masks of particular menus. Classes that the menu gets after its
      // first opening aren't carried over.
      const classes = Array.from(menu.classList, (name) => `${name}-mask`);
      mask = createMask(this.getClassName('mask'), ...classes);
      this.masks.set(menu, mask);
    }
    return mask;
  }

  /** Places the content of the outermost menu. The page's style sheet places those of nested menus. */
  private placeContent(menu: HTMLElement): void {
    const content = this.getContent(menu);
    if (!content) return;
    if (menu === this.rootMenu) {
      // The flags flip the same bits in both corners. Normally the content's top start (8) lies on
      // the menu's bottom start (9). With `reversed`, 9 ^ 1 = 8 and 8 ^ 1 = 9, so the content's
      // bottom lies on the menu's top. With `flipped`, bit 4 aligns the end edges instead. The
      // offset makes the two overlap by one pixel.
      const turned = (this.hasFlag(menu, 'reversed') ? BOTTOM : 0) | (this.hasFlag(menu, 'flipped') ? RIGHT : 0);
      placeAtAnchor(menu, BOTTOM_START ^ turned, content, TOP_START ^ turned, { x: 0, y: 1 }, KEEP_IN_VIEW);
    }
    fitMask(this.getMask(menu), content);
  }

  private listenWhileOpen(menu: HTMLElement, trigger: HTMLElement, content: HTMLElement): void {
    const keys: string[] = [];
    if (this.hasFlag(menu, 'checked'))
      keys.push(listenDomEvent(content, 'click', (event) => moveCheck(content, event)));
    if (this.hasFlag(menu, 'indicate-selected')) {
      keys.push(listenDomEvent(content, 'click', (event) => this.indicateMenuSelection(trigger, event)));
    }
    if (this.hasFlag(menu, 'hover')) {
      keys.push(listenDomEvent(document, 'mousemove', ({ target }) => this.onHoverMove(menu, trigger, target)));
    }
    // Only the outermost menu needs this listener, because a click outside it closes the whole tree.
    if (menu === this.rootMenu) keys.push(listenDomEvent(document, 'click', this.onMenuOutsideClick.bind(this, menu)));
    // `closeMenu` removes the listeners by these keys.
    this.listenerKeys.set(menu, keys);
  }

  private onMenuOutsideClick(menu: HTMLElement, { target }: DomEvent): void {
    if (!this.isInRootMenu(target)) {
      this.closeMenuTree(menu);
      return;
    }
    const item = (target as Element).closest('li');
    // The menu itself may stand in a list item of the page. Such an item has no menu content
    // around it and isn't reported. Subscribers run before the menu closes below.
    if (findAtOrAbove(item, MENU_CONTENT_CLASS)) publishGlobalTopicSync('zv-uix-menu-item-clicked', target);
    const closing = findAtOrAbove(target, this.getClassName('close-on-select'));
    // The class may belong to a nested menu, in which case only that menu and those inside it
    // close.
    if (closing) this.closeMenuTree(this.findMenu(closing) ?? menu);
  }

  private isInRootMenu(target: EventTarget | null): boolean {
    // Both are tested, because the trigger stays in the menu while the content may lie elsewhere.
    return isInside(target, this.rootMenu) || isInside(target, this.rootContent);
  }

  private indicateMenuSelection(trigger: HTMLElement, { target }: DomEvent): void {
    const text = (target as Element).closest('li')?.textContent?.trim();
    // A trigger with child nodes keeps them, and only its label element gets the new text. An
    // empty trigger is its own label.
    const label = trigger.hasChildNodes() ? findInside(trigger, 'zv-uix-button-content') : trigger;
    if (label && text !== undefined) label.textContent = text;
  }

  private onHoverMove(menu: HTMLElement, trigger: HTMLElement, target: EventTarget | null): void {
    if (!isInside(target, trigger) && !this.isInRootMenu(target)) this.closeMenuTree(menu);
  }
}

/** Adds attributes for keyboard navigation and screen readers. */
function describeContent(trigger: HTMLElement, content: HTMLElement): void {
  // The tab index and the classes let the lists take the focus and have their arrow keys handled
  // by the keyboard navigation.
  for (const list of Array.from(content.querySelectorAll('ul'))) {
    list.tabIndex = 0;
    list.classList.add('zv-uix-kbd-nav', 'zv-uix-kbd-nav-list');
  }
  for (const item of Array.from(content.querySelectorAll('li'))) item.setAttribute('role', 'menuitem');
  content.setAttribute('aria-expanded', 'true');
  content.id ||= `aria-menu-id-${getNextDomId()}`;
  trigger.setAttribute('aria-controls', content.id);
}

function moveCheck(content: HTMLElement, { target }: DomEvent): void {
  const mark = findInside((target as Element).closest('li'), UNCHECKED);
  if (!mark) return;
  // The old marks are cleared before the new one is set, since this loop would otherwise clear
  // that one too. A click on an item without an unchecked mark has already returned and changes
  // nothing.
  for (const other of listInside(content, CHECKED)) other.classList.replace(CHECKED, UNCHECKED);
  mark.classList.replace(UNCHECKED, CHECKED);
}
