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
import { generateElementId } from '../../ui/ui-component';
import type { ControlsHost } from '../controls-host';
import { KeyCode } from '../keyboard/key-codes';
import type { Menus } from '../menus/menus';
import type { SettingsButton } from '../menus/settings/settings-button';
import type { MenusModule } from '../menus-module';

/** A right click's menu that opens later than this would only be in the way. A button shows that its menu will come. */
const PATIENCE_MS = 5000;
/** A script that takes longer may be lost: until it comes, right clicks bring the browser's menu. */
const RIGHT_CLICK_PATIENCE_MS = 1000;
/** For so long a viewer without a menu believes to be in it. Then keys are the player's again: the script may be lost. */
const KEYS_PATIENCE_MS = 2000;
/** Until a menu that was awaited has faded in and been noticed. */
const UNSEEN_MS = 300;

/**
 * The way to the menus, whose script comes when the viewer is active on the player for the first time. Who clicks before
 * it is there gets the menu then.
 */
export class LateMenus extends Disposable {
  /** The buttons name what they open, which gets these ids. */
  readonly ids = { playlist: generateElementId(), settings: generateElementId(), share: generateElementId() };
  /** The settings menu tells it whether there is anything to set. */
  settingsButton: SettingsButton | null = null;
  /** Made when somebody needs them. */
  current: Menus | null = null;
  private readonly playerEvents = this.registerDisposable(new PlayerListeners(this.host.api));
  /** When the script was asked for. */
  private loadTime = 0;
  private wish: { readonly opener: HTMLElement | null; readonly open: (menus: Menus) => void } | null = null;
  private wishKey = 0;
  private readonly keysPatience = this.registerDisposable(new OneShotTimer(() => {}, KEYS_PATIENCE_MS));
  private readonly patience = this.registerDisposable(new OneShotTimer(() => this.takeBack(), PATIENCE_MS));
  /** For as long as there is a wish. */
  private readonly wishListeners = this.registerDisposable(new DomListenerGroup(this));
  /** Where the viewer has pressed for the menu that appears. */
  private pressedPlace: DOMRect | undefined;
  /** What the menu that appears has given the focus to. */
  private firstFocus: Element | null = null;
  /** Runs while an awaited menu appears. */
  private readonly unseenTimer = this.registerDisposable(new OneShotTimer(() => {}, UNSEEN_MS));

  constructor(private readonly host: ControlsHost) {
    super();
  }

  /** All that menus need is there. */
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
    // In players inside an ad the advertiser's page keeps the browser's menu.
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

  /** Host pages pause and seek, too. */
  private followState(): void {
    const state = getPresentingPlayerState(this.host.api);
    if (state.hasStateFlag(StateFlag.Paused | StateFlag.SeekPending)) this.load();
  }

  /** For what comes with the same script. */
  whenReady(callback: (module: MenusModule) => void): void {
    if (this.module) callback(this.module);
    else this.playerEvents.listen('menusready', () => callback(this.module!));
  }

  /** Null until their script is there. */
  find(): Menus | null {
    return (this.current ??= this.module && this.registerDisposable(this.module.createMenus(this.host)));
  }

  /**
   * Opens a menu, now or when it is there, unless something happens that would have closed it. Until then another click
   * on the opener is impatience: it takes nothing back, because the viewer has seen no menu.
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
    // Only now, so that modules with rows of their own hear of the menus first.
    this.wishKey = this.playerEvents.listen('menusready', () => this.grantWish());
    if (opener) opener.setAttribute('aria-busy', 'true');
    else this.patience.start();
    this.wishListeners.listen(window, 'blur', this.takeBack);
    this.wishListeners.listen(document, 'click', (event: MouseEvent) => {
      if (isPlainLeftClick(event) && !(opener && event.composedPath().includes(opener))) this.takeBack();
    });
  }

  /** Keys that go through a menu are meant for the one that is still to come. */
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
    // A player that has become too small for a menu has hidden its button.
    if (!wish || wish.opener?.offsetParent === null) return;
    // First: a menu may hide the button, and have one of its own in its place.
    this.pressedPlace = wish.opener?.getBoundingClientRect();
    wish.open(this.find()!);
    this.firstFocus = document.activeElement;
    this.unseenTimer.start();
  }

  /** Another press on the button, out of impatience, would close the menu unseen or choose something in it. */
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

  /** A right click while the menu is open brings the browser's. */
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

/** Clicks that a key makes have no place. */
const isWithin = ({ clientX, clientY, detail }: MouseEvent, { left, right, top, bottom }: DOMRect) =>
  detail > 0 && clientX >= left && clientX <= right && clientY >= top && clientY <= bottom;
