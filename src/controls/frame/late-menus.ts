import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import { getEventPathTarget, isPlainLeftClick } from '../../base/dom/normalized-event';
import { Disposable } from '../../base/events/disposable';
import { nowMs } from '../../base/page/page-clock';
import { OneShotTimer } from '../../base/timing/timers';
import { viewerEvents } from '../../player/modules/interest-wait';
import {
  getModuleManager,
  getPlayerConfig,
  getPlayerRootElement,
  getPresentingPlayerState,
} from '../../player/modules/player-facade';
import { PlayerListeners } from '../../player/modules/player-listeners';
import { StateFlag } from '../../player/state/player-state';
import type { ControlsHost } from '../controls-host';
import { KeyCode } from '../keyboard/key-codes';
import type { Menus } from '../menus/menus';
import type { SettingsButton } from '../menus/settings/settings-button';
import type { MenusModule } from '../menus-module';

/**
 * If the menus take longer than this to load, a right click no longer opens the context menu. Menus of buttons still
 * open.
 */
const PATIENCE_MS = 5000;
/** If the script has been loading for longer than this, right clicks open the browser's menu. */
const RIGHT_CLICK_PATIENCE_MS = 1000;
/** While a menu loads, arrow keys are kept for the menu for this long. Until then, they don't control the player. */
const KEYS_PATIENCE_MS = 2000;
/** The viewer needs about this time to notice a menu that opens late. */
const UNSEEN_MS = 300;

/**
 * Gives access to the menus. Their script loads when the viewer first uses the player. A menu that is requested earlier
 * opens as soon as the script has loaded.
 */
export class LateMenus extends Disposable {
  /** The button that opens the settings menu. The menu hides it while there is nothing to set. */
  settingsButton: SettingsButton | null = null;
  /** The menus, created on first use. */
  current: Menus | null = null;
  private readonly playerEvents = this.registerDisposable(new PlayerListeners(this.host.api));
  /** Time at which the script was first requested, in milliseconds, or 0. */
  private loadTime = 0;
  private wish: { readonly opener: HTMLElement | null; readonly open: (menus: Menus) => void } | null = null;
  private wishKey = 0;
  private readonly keysPatience = this.registerDisposable(new OneShotTimer(() => {}, KEYS_PATIENCE_MS));
  private readonly patience = this.registerDisposable(new OneShotTimer(() => this.takeBack(), PATIENCE_MS));
  /** Listeners that cancel the opening of a menu whose script is still loading. */
  private readonly wishListeners = this.registerDisposable(new DomListenerGroup(this));
  /** Position of the button that opened the menu. Presses there are ignored while the menu fades in. */
  private pressedPlace: DOMRect | undefined;
  /** The element that had the focus right after a menu opened late. */
  private firstFocus: Element | null = null;
  /** Runs while a menu that opened late fades in. */
  private readonly unseenTimer = this.registerDisposable(new OneShotTimer(() => {}, UNSEEN_MS));

  constructor(private readonly host: ControlsHost) {
    super();
  }

  /** Must be called when all parts of the controls exist, because the menus need them. */
  start(): void {
    const { api } = this.host;
    const root = getPlayerRootElement(api);
    const interest = this.registerDisposable(new DomListenerGroup());
    interest.listenMultipleDomEvents(root, viewerEvents, () => {
      interest.dispose();
      this.load();
    });
    for (const type of ['click', 'keydown']) {
      root.addEventListener(type, this.dropBlindPress, true);
      this.addDisposeCallback(() => root.removeEventListener(type, this.dropBlindPress, true));
    }
    // Players in ad units keep the browser's context menu.
    if (getPlayerConfig(api).playerStyle !== 'qmz') {
      this.registerDisposable(new DomListenerGroup(this)).listen(root, 'contextmenu', this.onRightClick);
    }
    this.playerEvents.listen('presentingplayerstatechange', () => this.followState());
    this.followState();
  }

  private get module(): MenusModule | null {
    return getModuleManager(this.host.api).slots.menus as MenusModule | null;
  }

  private load(): void {
    this.loadTime ||= nowMs();
    getModuleManager(this.host.api).loadMenus();
  }

  /**
   * Loads the menus when the video pauses or seeks, even if the host page caused that: the viewer may need them soon.
   */
  private followState(): void {
    const state = getPresentingPlayerState(this.host.api);
    if (state.hasStateFlag(StateFlag.Paused | StateFlag.SeekPending)) this.load();
  }

  /** Runs the callback with the menus' module, at once or when its script is loaded. */
  whenReady(callback: (module: MenusModule) => void): void {
    if (this.module) callback(this.module);
    else this.playerEvents.listen('menusready', () => callback(this.module!));
  }

  /** Returns the menus, or null until their script is loaded. */
  find(): Menus | null {
    return (this.current ??= this.module && this.registerDisposable(this.module.createMenus(this.host)));
  }

  /**
   * Opens a menu, at once or when its script has loaded. While the script loads, whatever would close a menu cancels
   * the opening. Another click on the button (`opener`) doesn't, because the viewer hasn't seen the menu.
   */
  use(opener: HTMLElement | null, open: (menus: Menus) => void): void {
    this.takeBack();
    this.load();
    const menus = this.find();
    if (menus) {
      open(menus);
      return;
    }
    this.wish = { opener, open };
    this.keysPatience.start();
    // Must be registered after the modules' listeners: they add their rows before the menu opens.
    this.wishKey = this.playerEvents.listen('menusready', () => this.grantWish());
    if (opener) opener.setAttribute('aria-busy', 'true');
    else this.patience.start();
    this.wishListeners.listen(window, 'blur', this.takeBack);
    this.wishListeners.listen(document, 'click', (event: MouseEvent) => {
      if (isPlainLeftClick(event) && !(opener && event.composedPath().includes(opener))) this.takeBack();
    });
  }

  /** Returns true if the keys that move through a menu are kept for a menu that is still loading. */
  takesKeys(): boolean {
    return this.wish !== null && this.keysPatience.isActive();
  }

  takeBack(): void {
    this.wish?.opener?.removeAttribute('aria-busy');
    this.wish = null;
    this.playerEvents.unlisten(this.wishKey);
    this.patience.stop();
    this.wishListeners.removeAllDomListeners();
  }

  private grantWish(): void {
    const { wish } = this;
    this.takeBack();
    // Doesn't open the menu if its button has disappeared: the player has become too small for the menu.
    if (!wish || wish.opener?.offsetParent === null) return;
    // Measures the button before the menu opens, because the menu may hide it and show a button of its own in its
    // place.
    this.pressedPlace = wish.opener?.getBoundingClientRect();
    wish.open(this.find()!);
    this.firstFocus = document.activeElement;
    this.unseenTimer.start();
  }

  /**
   * Ignores a second press on the button while the menu fades in: it would close a menu that the viewer hasn't seen, or
   * choose something in it.
   */
  private readonly dropBlindPress = (event: Event): void => {
    const { firstFocus, pressedPlace, unseenTimer } = this;
    if (!unseenTimer.isActive() || !pressedPlace) return;
    const isBlind =
      event instanceof KeyboardEvent
        ? event.target === firstFocus && (event.keyCode === KeyCode.Enter || event.keyCode === KeyCode.Space)
        : isWithin(event as MouseEvent, pressedPlace);
    if (!isBlind) return;
    event.preventDefault();
    event.stopPropagation();
  };

  /** Opens the context menu. If it is already open, lets the browser open its own menu. */
  private onRightClick(event: MouseEvent): void {
    const target = getEventPathTarget(event) as Element | null;
    if (this.current?.contextMenu.isPopupShown() || target?.closest('a, .zvp-no-contextmenu')) return;
    this.load();
    if (!this.module && nowMs() - this.loadTime > RIGHT_CLICK_PATIENCE_MS) {
      this.takeBack();
      if (getPlayerConfig(this.host.api).disableNativeContextMenu) event.preventDefault();
      return;
    }
    this.use(null, ({ contextMenu }) => contextMenu.onPlayerContextMenu(event));
    event.preventDefault();
  }
}

/**
 * Returns whether a click was within a rectangle. Clicks made by keyboard have no position; browsers give them a
 * `detail` of 0.
 */
const isWithin = ({ clientX, clientY, detail }: MouseEvent, { left, right, top, bottom }: DOMRect) =>
  detail > 0 && clientX >= left && clientX <= right && clientY >= top && clientY <= bottom;
