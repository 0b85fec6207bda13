import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import { getEventPathTarget } from '../../base/dom/normalized-event';
import { Disposable } from '../../base/events/disposable';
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
import type { Menus } from '../menus/menus';
import type { SettingsButton } from '../menus/settings/settings-button';
import type { MenusModule } from '../menus-module';

/** A menu that opens later than this would only be in the way. */
const PATIENCE_MS = 5000;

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
  private wish: { readonly opener: unknown; readonly open: (menus: Menus) => void } | null = null;
  private readonly patience = this.registerDisposable(new OneShotTimer(() => this.takeBack(), PATIENCE_MS));

  constructor(private readonly host: ControlsHost) {
    super();
    const { api } = host;
    const root = getPlayerRootElement(api);
    const interest = this.registerDisposable(new DomListenerGroup());
    interest.listenMultipleDomEvents(root, viewerEvents, () => {
      interest.dispose();
      this.load();
    });
    // In players inside an ad the advertiser's page keeps the browser's menu.
    if (getPlayerConfig(api).playerStyle !== 'qmz') {
      this.registerDisposable(new DomListenerGroup(this)).listen(root, 'contextmenu', this.onRightClick);
    }
    this.playerEvents.listen('menusready', () => this.grantWish());
    this.playerEvents.listen('presentingplayerstatechange', () => this.followState());
    this.followState();
  }

  private get module(): MenusModule | null {
    return getModuleManager(this.host.api).slots.menus as MenusModule | null;
  }

  private load(): void {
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

  /** Opens a menu, now or when it is there. Answers false for a second click, which takes back the first one. */
  use(opener: unknown, open: (menus: Menus) => void): boolean {
    const isSecondClick = this.wish?.opener === opener;
    this.takeBack();
    if (isSecondClick) return false;
    this.load();
    const menus = this.find();
    if (menus) {
      open(menus);
    } else {
      this.wish = { opener, open };
      this.patience.start();
    }
    return true;
  }

  /** Answers whether the viewer was waiting for a menu. */
  takeBack(): boolean {
    const wasWaiting = this.wish !== null;
    this.wish = null;
    this.patience.stop();
    return wasWaiting;
  }

  private grantWish(): void {
    const { wish } = this;
    if (this.takeBack()) wish!.open(this.find()!);
  }

  /** A second right click brings the browser's menu. */
  private onRightClick(event: MouseEvent): void {
    const target = getEventPathTarget(event) as Element | null;
    if (this.current?.contextMenu.isPopupShown() || target?.closest('a, .zvp-no-contextmenu')) return;
    if (this.use(this, ({ contextMenu }) => contextMenu.onPlayerContextMenu(event))) event.preventDefault();
  }
}
