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

/** Turn and zoom the view of a spherical video: letters, the keypad's signs and brackets. */
const viewKeys: readonly number[] = [...['A', 'D', 'W', 'S'].map(letterCode), 107, 109, 219, 221];

const KEYBOARD_CLASS = 'zvp-probably-keyboard-focus';

/** What the viewer does by keys in the player and in its context menu. */
export class KeyboardHandler extends DomListenerGroup {
  private readonly api = this.host.api;
  private readonly root = getPlayerRootElement(this.api);
  private readonly styleKeys = this.registerDisposable(new CaptionStyleKeys(this.api));
  private readonly typedWord = new TypedWord('awesome', () => toggleElementClass(this.root.element, 'zvp-color-party'));

  /** Lies in the page, once there is one. */
  private contextMenu: HTMLElement | null = null;

  constructor(private readonly host: ControlsHost) {
    super();
    this.followKeys(this.root);
    this.listen(this.root, 'focusout', this.keepFocus);
  }

  /** The browser takes the focus from what the style sheet hides, such as the bar of a video that is stopped. */
  private keepFocus({ relatedTarget, target }: FocusEvent): void {
    if (relatedTarget || !document.hasFocus()) return;
    // Else it would fall to the page, where the player hears no keys. The viewer may have scrolled on.
    if ((target as Element).getClientRects().length === 0) this.root.element.focus({ preventScroll: true });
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

  /** For keys that were pressed elsewhere on the page. Answers whether the player used them. */
  handleGlobalKey(keyCode: number, shift: boolean): boolean {
    const isHandled =
      !getPlayerConfig(this.api).keyboardDisabled && runShortcut(pageShortcuts, keyCode, shift, this.host);
    if (isHandled) this.host.wakeUpControls();
    return isHandled;
  }

  private handleKeyDown(event: KeyboardEvent): void {
    const keyCode = getEventKeyCode(event);
    // In fullscreen the menu lies in the player, which hears its keys as well.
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
    // Who has opened it by mouse has the focus elsewhere. A menu that fades out would take the focus with it.
    const menu = this.contextMenu?.contains(target)
      ? null
      : this.contextMenu?.querySelector<HTMLElement>(':not([aria-hidden]) > .zvp-panel');
    const menuOutcome = menu?.offsetParent ? applyFocusKey(keyCode, menu, isFree) : FocusOutcome.None;
    const outcome = menuOutcome || applyFocusKey(keyCode, target, isFree);
    // The viewer believes to be in the menu already.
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

  /** Pages of the service hear of every key. */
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
    // The key went down outside the player.
    if (keyCode === KeyCode.Tab) this.setKeyboardFocusClass(true);
  }

  /** The style sheet draws focus rings only for who needs them. */
  private setKeyboardFocusClass(present: boolean): void {
    setElementClass(this.root.element, KEYBOARD_CLASS, present);
    if (this.contextMenu) setElementClass(this.contextMenu, KEYBOARD_CLASS, present);
  }
}
