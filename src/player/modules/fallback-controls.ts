import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import { setElementClass } from '../../base/dom/element-classes';
import { getEventKeyCode, isPlainLeftClick } from '../../base/dom/normalized-event';
import { Disposable } from '../../base/events/disposable';
import { getFullscreenElement } from '../../base/page/fullscreen-interface';
import { nowMs } from '../../base/page/page-clock';
import { OneShotTimer } from '../../base/timing/timers';
import { AppStates } from '../../base/values/player-numbers';
import type { PlayerModuleApi } from '../api/module-api';
import { StateFlag } from '../state/player-state';
import { Layer } from '../view/layers';
import { type ButtonActions, FirstBar, isOnPicture } from './first-bar';
import { PlayerListeners } from './player-listeners';
import { getPresentingPlayerState, togglePlayback } from './presenting-playback';

/**
 * Milliseconds from the first picture until the simple bar appears. On a good network, the real controls have loaded by
 * then.
 */
const BAR_DELAY = 1000;
/** Milliseconds that a click waits for a second one, which would make it a double click. */
const CLICK_DELAY = 200;
/**
 * Milliseconds. If a click took effect less than this before a double click, it was the first of the two, and its
 * effect is undone.
 */
const SLOW_CLICK_MS = 500;
/**
 * Milliseconds. If the controls fail to load, they get this much more time before the browser's controls replace them.
 */
const LOSS_PATIENCE = 10_000;
const CHECK_MS = 1000;

const ENTER = 13;
const SPACE = 32;
/** What each key does, by key code. The real controls define the same in `../../controls/keyboard/shortcuts.ts`. */
const keys: Readonly<Record<number, keyof ButtonActions>> = {
  [SPACE]: 'play',
  75: 'play',
  77: 'mute',
  70: 'fullscreen',
};

/**
 * Stands in for the player's controls until they have loaded. Clicks and keys work at once, and a simple bar with the
 * main buttons appears a moment after the first picture. If the controls fail to load, the browser's own controls take
 * over.
 */
export class FallbackControls extends Disposable {
  private readonly application = this.api.application;
  private readonly root = this.application.rootView;
  private readonly listeners = this.registerDisposable(new DomListenerGroup(this));
  private readonly barTimer = this.registerDisposable(new OneShotTimer(() => this.addBar(), BAR_DELAY));
  private readonly lossTimer = this.registerDisposable(new OneShotTimer(() => this.useBrowserControls()));
  private readonly clickTimer = this.registerDisposable(new OneShotTimer(() => this.endClick(), CLICK_DELAY));
  private clickEndTime = 0;
  private bar: FirstBar | null = null;
  /** Whether the browser's controls are to replace the bar as soon as nobody uses it. */
  private isBarOutdated = false;
  /** Whether the pointer is in the player's lower half. */
  private isPointerLow = false;

  private readonly actions: ButtonActions = {
    play: () => this.togglePlayback(),
    mute: () => (this.api.isMuted() ? this.api.unMute() : this.api.mute()),
    fullscreen: () => this.toggleFullscreen(),
  };

  constructor(private readonly api: PlayerModuleApi) {
    super();
    const { listeners, root } = this;
    root.keepsLastPicture = true;
    listeners.listen(root, 'click', this.onClick);
    listeners.listen(root, 'keydown', this.onKeyDown);
    const playerEvents = this.registerDisposable(new PlayerListeners(api));
    playerEvents.listen('fullscreentoggled', () => this.replaceBar());
    playerEvents.listen('presentingplayerstatechange', ({ state }) => {
      const hasPicture = !state.isNotStarted() && !state.isAwaitingPicture();
      if (hasPicture && !this.bar) this.barTimer.startTimerIfIdle();
    });
    // A cued video doesn't play yet, so the bar doesn't wait for the first video frame.
    if (this.application.states.appState === AppStates.Cued) this.barTimer.start();
  }

  private togglePlayback(): void {
    if (!this.application.config.playbackUiDisabled) togglePlayback(this.api);
  }

  private toggleFullscreen(): void {
    const { config, fullscreen } = this.application;
    if (config.fullscreenDisabled) return;
    // Takes the focus off the button, which would otherwise get the next key press.
    if (!fullscreen.isFullscreen()) this.root.focus();
    fullscreen.toggle();
  }

  /**
   * Whether the event is left to the browser's own controls. While these are shown, they handle keys and clicks on the
   * picture.
   */
  private isForBrowser({ target }: Event): boolean {
    const { videoElement } = this.root;
    return Boolean(videoElement?.controls) && target === videoElement;
  }

  private onClick(event: MouseEvent): void {
    if (!isPlainLeftClick(event) || !isOnPicture(this.root, event) || this.isForBrowser(event)) return;
    const { fullscreenAllowed } = this.application.config;
    const state = getPresentingPlayerState(this.api);
    // Some browsers let a video start only directly in the click, so this click can't wait for a second one.
    const isUrgent = state.isNotStarted() || state.hasStateFlag(StateFlag.PausedByPage);
    if (fullscreenAllowed && event.detail === 2) this.onDoubleClick();
    // A click while the first picture is loading doesn't pause the video.
    else if (state.hasStateFlag(StateFlag.Unstarted) && state.isEffectivelyPlaying()) return;
    else if (isUrgent || !fullscreenAllowed) this.togglePlayback();
    else this.clickTimer.start();
  }

  /**
   * Toggles fullscreen, and undoes what the first of the two clicks has done to the playback. If the first tap on a
   * phone has only shown the bar, there is nothing to undo.
   */
  private onDoubleClick(): void {
    if (this.clickTimer.isActive()) this.clickTimer.stop();
    else if (nowMs() - this.clickEndTime < SLOW_CLICK_MS) this.togglePlayback();
    this.toggleFullscreen();
  }

  private endClick(): void {
    this.clickEndTime = nowMs();
    this.togglePlayback();
  }

  private onKeyDown(event: KeyboardEvent): void {
    const { keyboardDisabled, useTabletControls } = this.application.config;
    const keyCode = getEventKeyCode(event);
    // While the Enter key is held, browsers repeat its event: only the first one may press the button.
    if (event.repeat && keyCode === ENTER && !this.isForBrowser(event)) event.preventDefault();
    const action = keys[keyCode];
    // Leaves the space bar to the element that has the focus, unless this is the picture: it presses a button, for
    // instance.
    const isTaken = keyCode === SPACE && !isOnPicture(this.root, event);
    const isFree = !event.defaultPrevented && !event.altKey && !event.ctrlKey && !event.metaKey;
    if (!action || isTaken || !isFree || keyboardDisabled || useTabletControls || this.isForBrowser(event)) return;
    event.preventDefault();
    if (!event.repeat) this.actions[action]();
  }

  // The first bar

  private addBar(): void {
    const { config, events } = this.application;
    if (config.controlsMode !== '1' || this.root.usesBrowserControls) return;
    const state = getPresentingPlayerState(this.api);
    this.bar = this.registerDisposable(new FirstBar(this.api, this.actions, state, () => this.replaceBar()));
    this.root.insertIntoPlayerLayer(this.bar.element, Layer.BottomBar);
    events.raiseApiEvent('onVideoAreaChange');
  }

  // The browser's controls

  /**
   * Called when the player's controls have failed to load. Waits before the browser's controls replace them, because
   * they may still come.
   */
  onLoss(): void {
    this.lossTimer.startTimerIfIdle(LOSS_PATIENCE);
  }

  private useBrowserControls(): void {
    const { application, bar, listeners, root } = this;
    const { config, events, fullscreen, modules } = application;
    const isWanted = config.controlsMode === '1' && !config.playbackUiDisabled && !modules.controlsHidden;
    if (!isWanted || root.usesBrowserControls) return;
    // Keeps the bar while it is in use, so that no button changes under the viewer's finger.
    this.isBarOutdated = bar !== null && (bar.isSeen || fullscreen.isFullscreen());
    if (this.isBarOutdated) return;
    bar?.dispose();
    setElementClass(root.element, 'zvp-autohide', false);
    setElementClass(root.element, 'zvp-hide-controls', true);
    listeners.listen(root, 'mousemove', ({ clientY }: MouseEvent) => {
      const { top, height } = root.element.getBoundingClientRect();
      this.isPointerLow = clientY > top + height / 2;
    });
    this.setBrowserControls(true);
    events.raiseApiEvent('onVideoAreaChange');
  }

  private replaceBar(): void {
    if (this.isBarOutdated) this.useBrowserControls();
  }

  private setBrowserControls(on: boolean): void {
    this.root.usesBrowserControls = on;
    this.root.updateNativeControls();
  }

  /**
   * Calls back as soon as the viewer isn't using the browser's controls. The player's own controls may then replace
   * them.
   */
  whenFree(callback: () => void): void {
    const { videoElement } = this.root;
    const isBusy =
      videoElement?.controls &&
      (getFullscreenElement() === videoElement || (this.isPointerLow && videoElement.matches(':hover')));
    if (isBusy) this.registerDisposable(new OneShotTimer(() => this.whenFree(callback), CHECK_MS)).start();
    else callback();
  }

  protected override releaseResources(): void {
    const { root } = this;
    this.clickTimer.fireTimerIfPending();
    const wasVisible = root.isVideoVisible();
    root.keepsLastPicture = false;
    if (wasVisible !== root.isVideoVisible()) root.updatePlayerSize();
    this.setBrowserControls(false);
    this.bar?.handOver();
    super.releaseResources();
  }
}
