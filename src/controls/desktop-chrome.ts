import type { DisposableLike } from '../base/events/disposable';
import { isBrisaBrowser } from '../base/page/user-agent';
import type { Size } from '../base/values/geometry';
import { AppStates, PlayerTypes } from '../base/values/player-numbers';
import type { Rect } from '../player/app/application-context';
import type { SettingsMenuApi } from '../player/modules/module-types';
import {
  getModuleManager,
  getPlayerConfig,
  getPlayerRootElement,
  getPresentingPlayerState,
} from '../player/modules/player-facade';
import { PlayerListeners } from '../player/modules/player-listeners';
import type { PlayerModule } from '../player/modules/player-module';
import { type PlayerState, StateFlag } from '../player/state/player-state';
import { Layer } from '../player/view/layers';
import { passFocusOn } from '../ui/focus-passing';
import type { UiElement } from '../ui/ui-component';
import { ControlBar } from './bar/control-bar';
import type { ControlsHost } from './controls-host';
import { Activity, AutohideTracker } from './frame/autohide-tracker';
import { FocusWrap } from './frame/focus-wrap';
import { isInfoBarWanted } from './frame/info-bar';
import { LateMenus } from './frame/late-menus';
import { closeModuleInFront, isPlaceOfBarsTaken } from './frame/modules-in-front';
import { OpenPopups } from './frame/open-popups';
import { PictureClicks } from './frame/picture-clicks';
import { PictureOverlays } from './frame/picture-overlays';
import { PopupPlacement } from './frame/popup-placement';
import { RootClasses } from './frame/root-classes';
import { TopBar } from './frame/top-bar';
import { KeyboardHandler } from './keyboard/keyboard-handler';
import { StatusBezel } from './overlays/status-bezel';
import type { PopupMenu } from './popup-menu';
import { Tooltip } from './progress/tooltip';

/** Marks bars that are in the page already, but stay invisible until `start`. */
const UNREADY = 'data-unready';

/**
 * Creates everything that lies over the picture, and decides which parts may be visible at the same time. Whoever
 * creates this object must run all `steps`, then `start`.
 */
export class DesktopChrome implements ControlsHost {
  readonly api = this.owner.api;
  private readonly config = getPlayerConfig(this.api);
  private readonly root = getPlayerRootElement(this.api);
  private readonly playerEvents = this.own(new PlayerListeners(this.api));
  private readonly classes = this.own(new RootClasses(this.root.element, this.config.controlsMode));
  readonly autohide = this.own(
    new AutohideTracker(
      this.root,
      (element) => this.isFocusableControl(element),
      this.api.getVideoData(),
      this.config.useTabletControls,
    ),
  );
  private readonly popups = new OpenPopups(this.api, this.autohide);
  /**
   * Elements that `start` will put into the page. They wait outside, so that the browser doesn't lay them out too
   * early. Null from `start` on.
   */
  private waiting: { readonly element: HTMLElement; readonly layer: Layer }[] | null = [];
  readonly bezel = this.addToLayer(Layer.Overlay, new StatusBezel(this.api));
  readonly tooltip: Tooltip = this.addToLayer(Layer.Overlay, new Tooltip(this));

  readonly menus: LateMenus = this.own(new LateMenus(this));

  // These parts are created later, because their constructors use the parts above.
  private topBar!: TopBar;
  private controlBar: ControlBar | null = null;
  private placement!: PopupPlacement;
  private overlays!: PictureOverlays;
  private clicks: PictureClicks | null = null;
  private keyboard: KeyboardHandler | null = null;
  private focusWrap!: FocusWrap;

  private controlsDisallowed = getModuleManager(this.api).controlsHidden;
  private videoId = this.api.getVideoData()?.videoId;
  private isInfoBarShown: boolean | undefined;

  /**
   * Functions that create the bars piece by piece. Each runs in a task of its own, so that the page stays responsive.
   */
  readonly steps: readonly (() => void)[] = [
    () => {
      this.topBar = new TopBar(this);
    },
    () => {
      if (this.config.controlsMode === '1') this.controlBar = this.own(new ControlBar(this));
    },
    () => this.controlBar?.addLeftControls(),
    () => this.controlBar?.addTimes(),
    () => this.layOutBars(),
    () => this.controlBar?.addRightControls(),
  ];

  /** `owner` disposes all parts with itself, even if a step has failed. */
  constructor(private readonly owner: PlayerModule) {}

  /**
   * Puts the bars into the page while they are invisible: the browser lays out each piece after its step, so `start`
   * has less to do.
   */
  private layOutBars(): void {
    const { api, controlBar, topBar } = this;
    const size = api.getPlayerSize();
    this.placement = new PopupPlacement(api, topBar.element, controlBar, size);
    this.classes.showSize(size, this.isBigMode());
    if (controlBar) this.insert(Layer.BottomBar, controlBar.element);
    this.updateBars();
    // If the simple `FirstBar` is shown, `start` replaces it, and the new bars must appear at once. Bars that are in
    // the page before that would fade in, so they are inserted only by `start`.
    if (this.root.element.querySelector('.zvp-first-bar')) return;
    this.classes.setClass('zvp-autohide', true);
    for (const { element, layer } of this.waiting!.splice(0)) {
      element.setAttribute(UNREADY, '');
      this.root.insertIntoPlayerLayer(element, layer);
    }
  }

  /**
   * Shows the controls. If the simple `FirstBar` was there until now, the new bars are visible or hidden as `FirstBar`
   * was.
   */
  start(): void {
    const { api, classes, config } = this;
    // Measures the player before elements are inserted below: after that, the browser would have to lay out everything
    // to answer.
    this.placement.playerSize = api.getPlayerSize();
    const { waiting } = this;
    this.waiting = null;
    for (const { element, layer } of waiting!) this.insert(layer, element);
    this.overlays = this.own(new PictureOverlays(this));
    this.clicks = this.own(new PictureClicks(this, classes, this.overlays.unmuteButton));
    this.keyboard = config.useTabletControls ? null : this.own(new KeyboardHandler(this));
    this.focusWrap = this.own(new FocusWrap(this.root.element));
    if (config.color === 'white') classes.setClass('zvp-color-white', true);
    this.controlsDisallowed = getModuleManager(api).controlsHidden;

    this.menus.start();
    this.listenToPlayer();
    this.followVideo();
    const firstBar = classes.replaceFirstBar();
    this.followState(getPresentingPlayerState(api));
    this.onFullscreenToggled();
    if (firstBar) this.controlBar?.endFade();
    if (firstBar === 'hidden') this.autohide.setActivityFlag(Activity.Start, false);
    for (const element of Array.from(this.root.element.querySelectorAll<HTMLElement>(`[${UNREADY}]`))) {
      // If `FirstBar` has appeared since `layOutBars`, the bars must replace it at once. Inserts each element again,
      // because an element that was just inserted doesn't fade in.
      if (firstBar) this.root.insertIntoPlayerLayer(element, Number(element.dataset.layer));
      element.removeAttribute(UNREADY);
    }
  }

  private own<T extends DisposableLike>(part: T): T {
    return this.owner.registerDisposable(part);
  }

  addToLayer<E extends UiElement>(layer: Layer, element: E): E {
    this.own(element);
    this.insert(layer, element.element);
    return element;
  }

  private insert(layer: Layer, element: HTMLElement): void {
    if (this.waiting) this.waiting.push({ element, layer });
    else this.root.insertIntoPlayerLayer(element, layer);
  }

  // Events of the player

  private listenToPlayer(): void {
    const { playerEvents } = this;
    this.autohide.subscribe('autohideupdate', (mayHide) => this.onAutohideUpdate(mayHide));
    playerEvents.listen('appresize', (size) => this.onResize(size));
    playerEvents.listen('fullscreentoggled', () => this.onFullscreenToggled());
    playerEvents.listen('presentingplayerstatechange', ({ state }) => this.followState(state));
    playerEvents.listen('offlineslatestatechange', () => this.followState(getPresentingPlayerState(this.api)));
    // A stopped video hides the bar, so the popups opened from the bar are closed. While another screen plays, the bar
    // stays.
    playerEvents.listen('appstatechange', (state) => {
      const isRemote = this.api.application.states.isRemotePlaybackLoaded();
      if (state === AppStates.Cued && this.controlBar && !isRemote) this.popups.closeAllFrom(this.controlBar.element);
    });
    for (const event of ['videodatachange', 'videoplayerreset'] as const) {
      playerEvents.listen(event, () => this.followVideo());
    }
    for (const event of ['autonavvisibility', 'captionschanged', 'sizestylechange'] as const) {
      playerEvents.listen(event, () => this.updateInfoBar());
    }
    for (const event of ['cardstatechange', 'minimized', 'mutedautoplaychange', 'onVeskoStateChange'] as const) {
      playerEvents.listen(event, () => this.updateBars());
    }
  }

  private followState(state: PlayerState): void {
    const isPlaying = state.isPlaying() && !state.hasStateFlag(StateFlag.SeekPending);
    const isRemote = this.api.getPresentingPlayerType() === PlayerTypes.Remote;
    this.autohide.setActivityFlag(Activity.NotPlaying, !isPlaying && !this.overlays.offlineSlate.isOfflineSlateShown());
    this.autohide.setActivityFlag(Activity.SecondScreen, isRemote);
    this.clicks?.followState(state.isNotStarted());
    this.classes.showState(state, isRemote);
    this.updateBars();
    this.updateInfoBar();
    // Called last, because the error screen fills the room that the bars leave.
    this.overlays.showError(state);
  }

  private followVideo(): void {
    const videoData = this.api.getVideoData();
    if (videoData?.videoId === this.videoId) return;
    this.videoId = videoData?.videoId;
    this.autohide.holdForVideo(videoData);
    this.updateInfoBar();
  }

  private onAutohideUpdate(areHidden: boolean): void {
    if (areHidden) {
      this.topBar.hideTooltip();
      if (this.controlBar) this.tooltip.hideTooltipWithin(this.controlBar.element);
      this.clicks?.setTouchMode(false);
    }
    this.classes.showAutohide(areHidden);
    const { events } = this.api.application;
    events.raiseApiEvent('onVideoAreaChange');
    events.raiseApiEvent(areHidden ? 'onHideControls' : 'onShowControls');
  }

  private onResize(size: Size): void {
    const isBig = this.isBigMode();
    // Ends the hover, because Chrome fires no "mouseout" when the new layout moves a control away from the pointer.
    if (isBrisaBrowser()) this.autohide.endHover();
    this.placement.playerSize = size;
    this.tooltip.tooltipScale = isBig ? 1.5 : 1;
    this.classes.showSize(size, isBig);
    this.updateBars();
    this.updateInfoBar();
    this.overlays.resize(size);
  }

  private onFullscreenToggled(): void {
    const isFullscreen = this.api.isFullscreen();
    this.root.element.setAttribute('aria-label', `Zuvio Video Player${isFullscreen ? ' in Fullscreen' : ''}`);
    if (isFullscreen) this.focusWrap.enable();
    else this.focusWrap.disable();
    this.onResize(this.placement.playerSize);
  }

  private isFocusableControl(element: Element): boolean {
    const { element: root } = this.root;
    let node: Element | null = element;
    while (node && node !== root && !((node as HTMLElement).tabIndex >= 0)) node = node.parentElement;
    return node !== root && root.contains(node);
  }

  // Which parts are visible at the same time

  private updateInfoBar(): void {
    const isLow = this.overlays.needPlaceOfTitle(this.placement.playerSize);
    this.classes.setClass('zvp-low-mode', isLow);
    const isShown = isInfoBarWanted(this.api) && !isLow;
    if (isShown !== this.isInfoBarShown) {
      this.classes.setClass('zvp-hide-info-bar', !isShown);
      if (!isShown) passFocusOn(this.topBar.element);
    }
    this.isInfoBarShown = isShown;
    this.topBar.setInfoBarShown(isShown);
    if (!isShown) this.popups.closeAllFrom(this.topBar.element);
  }

  private isMenuShown(): boolean {
    return this.controlsDisallowed || this.popups.exclusive !== null || isPlaceOfBarsTaken(this.api);
  }

  private updateBars(): void {
    const isMenuShown = this.isMenuShown();
    this.topBar.setShown(!isMenuShown);
    this.controlBar?.setControlBarHidden(isMenuShown);
    this.classes.setClass('zvp-menu-shown', isMenuShown);
  }

  private updateAutonavPause(): void {
    const menus = this.menus.current;
    this.popups.requestAutonavPause(
      menus !== null && (menus.contextMenu.isPopupShown() || this.popups.isOpen(menus.settings)),
    );
  }

  followContextMenu(menu: PopupMenu): void {
    menu.subscribe('show', () => this.updateAutonavPause());
    this.keyboard?.followContextMenu(menu);
  }

  setExclusivePopup(popup: PopupMenu, shown: boolean): void {
    this.popups.exclusive = shown ? popup : null;
    this.updateBars();
  }

  trackPopupVisibility(popup: PopupMenu, open: boolean): void {
    this.popups.trackPopupVisibility(popup, open);
    this.updateAutonavPause();
  }

  closeTopmostOverlay(): boolean {
    this.menus.takeBack();
    const contextMenu = this.menus.current?.contextMenu;
    const popup = contextMenu?.isPopupShown() ? contextMenu : this.popups.getTopmost();
    popup?.close();
    return popup !== null || closeModuleInFront(this.api);
  }

  // Methods for the controls and other modules

  positionPopup(popup: HTMLElement, anchor: Element): void {
    this.placement.positionPopup(popup, anchor);
  }

  getVideoAreaRect(ignoreAutohide = false): Rect {
    const areBarsShown = this.autohide.activityFlags !== 0 && !this.isMenuShown();
    return this.placement.getVideoAreaRect(ignoreAutohide || areBarsShown);
  }

  setControlsAllowed(allowed: boolean): void {
    this.controlsDisallowed = !allowed;
    this.updateBars();
  }

  wakeUpControls(): void {
    this.autohide.setActivityFlag(Activity.Pointer, true);
  }

  handleGlobalKeyDown(keyCode: number, shift: boolean): boolean | undefined {
    return this.keyboard?.handleGlobalKey(keyCode, shift);
  }

  isBigMode(): boolean {
    return this.api.isFullscreen();
  }

  isTouchMode(): boolean {
    return this.clicks?.isTouchMode ?? false;
  }

  getSettingsMenu(): SettingsMenuApi | null {
    return (this.controlBar && this.menus.find()?.settings) ?? null;
  }
}
