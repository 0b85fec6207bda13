import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import { hasElementClass, setElementClass, toggleElementClass } from '../../base/dom/element-classes';
import { getEventKeyCode, getEventPathTarget, isEventDefaultPrevented } from '../../base/dom/normalized-event';
import { getModuleManager, getPlayerConfig, getPlayerRootElement } from '../../player/modules/player-facade';
import type { UiElement } from '../../ui/ui-component';
import type { ControlsHost } from '../controls-host';
import { CaptionStyleKeys } from './caption-style-keys';
import { applyFocusKey, FocusOutcome, isMenuKey } from './focus-keys';
import { KeyCode, letterCode } from './key-codes';
import { pageShortcuts, playerShortcuts, runShortcut } from './shortcuts';
import { TypedWord } from './typed-word';

/** Keys that turn and zoom the view of a spherical video: W, A, S and D, plus and minus on the keypad, and brackets. */
const viewKeys: readonly number[] = [...['A', 'D', 'W', 'S'].map(letterCode), 107, 109, 219, 221];

const KEYBOARD_CLASS = 'zvp-probably-keyboard-focus';

/** Handles the keys that are pressed in the player and in its context menu. */
export class KeyboardHandler extends DomListenerGroup {
  private readonly api = this.host.api;
  private readonly root = getPlayerRootElement(this.api);
  private readonly styleKeys = this.registerDisposable(new CaptionStyleKeys(this.api));
  private readonly typedWord = new TypedWord('awesome', () => toggleElementClass(this.root.element, 'zvp-color-party'));

  /** The context menu, which is in the page's body. Null until it is created. */
  private contextMenu: HTMLElement | null = null;

  constructor(private readonly host: ControlsHost) {
    super();
    this.followKeys(this.root);
    this.listen(this.root, 'focusout', this.keepFocus);
  }

  /** Moves the focus to the player if the focused element was hidden, for example with the control bar. */
  private keepFocus({ relatedTarget, target }: FocusEvent): void {
    if (relatedTarget || !document.hasFocus()) return;
    // Without this, the focus would go to the page, and the player would get no more keys. `preventScroll` is set
    // because the viewer may have scrolled away from the player.
    const element = target as Element;
    const isHidden = element.getClientRects().length === 0 || getComputedStyle(element).visibility === 'hidden';
    if (isHidden) this.root.element.focus({ preventScroll: true });
  }

  followContextMenu({ element }: UiElement): void {
    this.contextMenu = element;
    this.followKeys(element);
    this.setKeyboardFocusClass(hasElementClass(this.root.element, KEYBOARD_CLASS));
  }

  private followKeys(target: EventTarget): void {
    this.listen(target, 'mousedown', () => this.setKeyboardFocusClass(false));
    this.listen(target, 'keydown', this.handleKeyDown);
    this.listen(target, 'keyup', this.handleKeyUp);
  }

  /** Handles a key that was pressed elsewhere on the page. Returns whether the player used it. */
  handleGlobalKey(keyCode: number, shift: boolean): boolean {
    const isHandled =
      !getPlayerConfig(this.api).keyboardDisabled && runShortcut(pageShortcuts, keyCode, shift, this.host);
    if (isHandled) this.host.wakeUpControls();
    return isHandled;
  }

  private handleKeyDown(event: KeyboardEvent): void {
    const keyCode = getEventKeyCode(event);
    // In fullscreen, the context menu is inside the player, so the player's own listener handles the key.
    if (event.currentTarget !== this.root.element && this.root.element.contains(this.contextMenu)) return;
    const wasUsed = isEventDefaultPrevented(event);
    const isFree = !wasUsed && !event.altKey && !event.ctrlKey && !event.metaKey;
    const outcome = this.applyFocusKey(event, keyCode, isFree);
    const isNavigation = keyCode === KeyCode.Tab || outcome !== FocusOutcome.None;
    if (isNavigation) this.setKeyboardFocusClass(true);
    if (isNavigation || wasUsed) this.host.wakeUpControls();

    const isShortcut = isFree && outcome !== FocusOutcome.Native && !getPlayerConfig(this.api).keyboardDisabled;
    const isHandled = outcome === FocusOutcome.Handled || (isShortcut && this.runShortcuts(keyCode, event.shiftKey));
    if (isHandled) event.preventDefault();
    this.reportKey(event, keyCode);
  }

  private applyFocusKey(event: KeyboardEvent, keyCode: number, isFree: boolean): FocusOutcome {
    const target = getEventPathTarget(event) as HTMLElement | null;
    if (!target) return FocusOutcome.None;
    // If the context menu was opened by mouse, it doesn't have the focus, but gets the keys nevertheless. A menu that
    // is fading out (`aria-hidden`) gets none.
    const menu = this.contextMenu?.contains(target)
      ? null
      : this.contextMenu?.querySelector<HTMLElement>(':not([aria-hidden]) > .zvp-panel');
    const menuOutcome = menu?.offsetParent ? applyFocusKey(keyCode, menu, isFree) : FocusOutcome.None;
    const outcome = menuOutcome || applyFocusKey(keyCode, target, isFree);
    // True if the key is kept for a menu that is still loading.
    const isEarly = !outcome && isFree && this.host.menus.takesKeys() && isMenuKey(keyCode);
    return isEarly ? FocusOutcome.Handled : outcome;
  }

  private runShortcuts(keyCode: number, shift: boolean): boolean {
    const view = getModuleManager(this.api).slots.webgl?.view;
    if (view?.isInUse() && viewKeys.includes(keyCode) && view.handleKeyDown(keyCode)) return true;
    if (!getPlayerConfig(this.api).isHouseBrandPlayer && this.typedWord.handleKey(keyCode)) return true;
    if (runShortcut(playerShortcuts, keyCode, shift, this.host)) {
      this.host.wakeUpControls();
      return true;
    }
    return this.styleKeys.handleKey(keyCode) || this.handleGlobalKey(keyCode, shift);
  }

  /** Reports every key to the host page, but only if the page is allowed to know them. */
  private reportKey({ altKey, ctrlKey, metaKey, shiftKey, defaultPrevented }: KeyboardEvent, keyCode: number): void {
    if (!getPlayerConfig(this.api).isTrustedEmbedder) return;
    const modifiers = { altKey, ctrlKey, metaKey, shiftKey };
    const fullscreen = this.api.isFullscreen();
    this.api.raiseApiEvent('onKeyPress', { keyCode, ...modifiers, handled: defaultPrevented, fullscreen });
  }

  private handleKeyUp(event: KeyboardEvent): void {
    const keyCode = getEventKeyCode(event);
    const view = getModuleManager(this.api).slots.webgl?.view;
    if (view?.isInUse()) view.handleKeyUp(keyCode);
    // If only the release of Tab arrives here, Tab was pressed outside the player and has moved the focus into it.
    if (keyCode === KeyCode.Tab) this.setKeyboardFocusClass(true);
  }

  /** Sets the class by which the style sheet draws focus rings. Viewers who use the mouse don't see them. */
  private setKeyboardFocusClass(present: boolean): void {
    setElementClass(this.root.element, KEYBOARD_CLASS, present);
    if (this.contextMenu) setElementClass(this.contextMenu, KEYBOARD_CLASS, present);
  }
}
