import { DomListenerGroup, type DomListenerRecord } from '../../base/dom/dom-listener-group';
import { hasElementClass } from '../../base/dom/element-classes';
import { ignoreTap } from '../../base/dom/ignored-tap';
import { getEventPathTarget, isPlainLeftClick, preventEventDefault } from '../../base/dom/normalized-event';
import { Disposable } from '../../base/events/disposable';
import { isEngineVersionAtLeast, isIos } from '../../base/page/user-agent';
import { OneShotTimer } from '../../base/timing/timers';
import { PlayerTypes } from '../../base/values/player-numbers';
import {
  getPlayerConfig,
  getPlayerRootElement,
  getPresentingPlayerState,
  isVideoEndHandledByModule,
  toggleFullscreen,
  togglePlayback,
} from '../../player/modules/player-facade';
import { StateFlag } from '../../player/state/player-state';
import type { ControlsHost } from '../controls-host';
import { canToggleFullscreen } from '../link-clicks';
import type { PopupMenu } from '../popup-menu';
import { Activity } from './autohide-tracker';
import type { RootClasses } from './root-classes';

/** Two clicks within this time are a double click. */
const DOUBLE_CLICK_MS = 200;

/** Two fingers toggle fullscreen if their distance changes by this share: 30% during the pinch, or 10% at its end. */
const PINCH_CHANGE = 0.3;
const PINCH_END = 0.1;

/** Clicks on elements with these classes count as clicks on the picture. Clicks on their children don't. */
const pictureClasses = ['html5-video-container', 'zvp-player-content', 'html5-endscreen'];
/** Clicks on these elements, or on anything inside them, count as clicks on the picture. */
const PICTURE_OVERLAYS =
  '.zvp-cued-thumbnail-overlay, .zvp-spinner, .zvp-bezel, .zvp-paid-content-overlay, .annotation-no-mouse, .caption-window';
/** Clicks on this panel count as clicks on the picture, except for those on its links and buttons. */
const PANELS = '.zvp-pause-overlay';
/**
 * Replaces `PANELS` while a temporary error is shown. Clicks on the error screen then count as clicks on the picture,
 * too: they make the player try again.
 */
const PANELS_ON_ERROR = `${PANELS}, .zvp-error`;
const PRESSABLE = 'a, button';

type PinchEvent = Event & { readonly scale: number };

/** Handles clicks, taps and pinches on the picture, but not those on controls. */
export class PictureClicks extends Disposable {
  /** True from a touch until the controls hide. */
  isTouchMode = false;

  private readonly api = this.host.api;
  private readonly config = getPlayerConfig(this.api);
  private readonly root = getPlayerRootElement(this.api);
  private readonly listeners = this.registerDisposable(new DomListenerGroup(this));
  private touchRecord: DomListenerRecord | undefined;
  private isNotStarted: boolean | undefined;
  /** True if the mouse button was pressed on a control. */
  private isPressOnControl = false;
  /** Runs after a click for as long as a second click would make it a double click. */
  private readonly clickTimer = this.registerDisposable(new OneShotTimer(() => this.endClick(), DOUBLE_CLICK_MS));
  /** True if the click will play or pause the video when `clickTimer` ends. */
  private isTogglePending = false;
  /** True if the video had ended when it was clicked. */
  private wasEnded = false;
  /** True if the video was playing when it was clicked. */
  private wasPlaying = false;
  /** True if an ad was clicked. */
  private wasAd = false;
  /**
   * True if the second click of a double click must not play or pause the video: the first click has started a waiting
   * video, or the first tap has only shown the controls. The browser fired no click for such a tap, but may report a
   * double click after the next one.
   */
  private ignoresSecondClick = false;

  constructor(
    private readonly host: ControlsHost,
    private readonly classes: RootClasses,
    private readonly unmuteButton: PopupMenu,
  ) {
    super();
    const { listeners, root } = this;
    listeners.listen(root, 'mousedown', (event: MouseEvent) => {
      this.isPressOnControl = this.isTargetInControls(getEventPathTarget(event));
    });
    listeners.listen(root, 'click', this.onClick);
    listeners.listen(root, 'dblclick', this.onDoubleClick);
    if (!this.config.fullscreenAllowed) return;
    listeners.listen(root, 'gesturechange', this.onPinchChange);
    listeners.listen(root, 'gestureend', ({ scale }: PinchEvent) => this.toggleFullscreenByPinch(PINCH_END, scale));
  }

  isTargetInControls(target: EventTarget | null): boolean {
    if (!target) return false;
    const element = target as Element;
    const { element: root, videoElement } = this.root;
    if (videoElement?.contains(element)) return videoElement.controls;
    const isErrorPassing = this.api.application.players.mainPlayer.networkWait.isErrorPassing();
    const panel = element.closest(isErrorPassing ? PANELS_ON_ERROR : PANELS);
    const isPicture =
      element === root ||
      pictureClasses.some((name) => hasElementClass(element, name)) ||
      element.closest(PICTURE_OVERLAYS) !== null ||
      (panel !== null && !element.closest(PRESSABLE));
    return !isPicture;
  }

  togglePlayPause(): void {
    const state = getPresentingPlayerState(this.api);
    if (state.hasStateFlag(StateFlag.Ended) && isVideoEndHandledByModule(this.api)) return;
    togglePlayback(this.api);
  }

  /**
   * Listens for touches. Before the video has started, the listener is passive, because it never prevents a click: the
   * page can scroll without waiting for it.
   */
  followState(isNotStarted: boolean): void {
    if (isNotStarted === this.isNotStarted) return;
    this.isNotStarted = isNotStarted;
    if (this.touchRecord) this.listeners.unlisten(this.touchRecord);
    this.touchRecord = this.listeners.listen(this.root, 'touchstart', this.onTouchStart, this, isNotStarted);
  }

  setTouchMode(on: boolean): void {
    this.isTouchMode = on;
    this.classes.setClass('zvp-touch-mode', on);
  }

  private onClick(event: MouseEvent): void {
    // The app's developers look for this line in the console.
    console.log('onVideoClick');
    // Ignores a click if the mouse button was pressed on a control: browsers also fire a click when a drag ends on the
    // picture.
    const isEndOfDrag = this.isPressOnControl;
    this.isPressOnControl = false;
    if (event.detail === 1) this.ignoresSecondClick = false;
    if (isEndOfDrag) return;
    if (!this.unmuteByClick(event) && !this.takesTouchesForClicks()) this.clickPicture(event);
  }

  /** The first click after a muted start turns on the sound. Returns whether it did. */
  private unmuteByClick(event: MouseEvent | TouchEvent): boolean {
    const { api } = this;
    if (!isPlainLeftClick(event) || !api.isMutedByMutedAutoplay()) return false;
    const state = getPresentingPlayerState(api);
    api.unMute();
    if (this.isAdPresented()) api.playVideo();
    const isPaused = state.hasStateFlag(StateFlag.Paused);
    if (isPaused && !state.hasStateFlag(StateFlag.Playing | StateFlag.Ended)) this.togglePlayPause();
    return true;
  }

  /** Returns whether touches are used instead of clicks: over some ads, iOS fires no clicks. */
  private takesTouchesForClicks(): boolean {
    return (
      this.config.experiments.isEnabled('mweb_ios_handle_player_click_by_touch_event') &&
      this.isAdPresented() &&
      this.root.nativeControlsSuppressed &&
      this.config.isMobile &&
      isIos() &&
      isEngineVersionAtLeast(604)
    );
  }

  private clickPicture(event: MouseEvent | TouchEvent): void {
    if (this.isTargetInControls(getEventPathTarget(event))) return;
    this.host.wakeUpControls();
    if (!isPlainLeftClick(event) || this.config.playbackUiDisabled) return;
    if (this.host.closeTopmostOverlay()) {
      preventEventDefault(event);
      return;
    }
    const state = getPresentingPlayerState(this.api);
    this.wasEnded = state.hasStateFlag(StateFlag.Ended);
    this.wasPlaying = state.isEffectivelyPlaying();
    this.wasAd = this.isAdPresented();
    if (!this.wasEnded || !isVideoEndHandledByModule(this.api)) {
      this.host.bezel.flashPlayPauseBezel(!this.wasPlaying);
    }
    this.toggleUnlessDoubleClick(state.isNotStarted() || state.hasStateFlag(StateFlag.PausedByPage));
  }

  private toggleUnlessDoubleClick(isUrgent: boolean): void {
    if (!this.config.fullscreenAllowed) {
      this.togglePlayPause();
    } else if (this.clickTimer.isActive()) {
      this.clickTimer.stop();
      this.host.bezel.hide();
    } else {
      this.isTogglePending = !isUrgent;
      this.clickTimer.start();
      if (!isUrgent) return;
      this.ignoresSecondClick = true;
      this.togglePlayPause();
    }
  }

  /**
   * Plays or pauses the video after a single click. Does nothing if the video has ended since, or if the page has started
   * or paused it: a click that was meant to pause mustn't start a replay. If an ad has begun since, does nothing either:
   * the click was meant for the video.
   */
  private endClick(): void {
    const state = getPresentingPlayerState(this.api);
    const isSame =
      state.hasStateFlag(StateFlag.Ended) === this.wasEnded && state.isEffectivelyPlaying() === this.wasPlaying;
    const hasAdBegun = this.isAdPresented() && !this.wasAd;
    if (this.isTogglePending && isSame && !hasAdBegun) this.togglePlayPause();
  }

  private isAdPresented(): boolean {
    return this.api.getPresentingPlayerType() === PlayerTypes.Ad;
  }

  private onDoubleClick(event: MouseEvent): void {
    if (this.isTargetInControls(getEventPathTarget(event)) || !canToggleFullscreen(this.api)) return;
    // Stops the timer of the second click, which would play or pause the video.
    if (this.ignoresSecondClick) {
      this.clickTimer.stop();
      this.host.bezel.hide();
    }
    this.ignoresSecondClick = false;
    toggleFullscreen(this.api);
  }

  private onPinchChange(event: PinchEvent): void {
    preventEventDefault(event);
    this.toggleFullscreenByPinch(PINCH_CHANGE, event.scale);
  }

  private toggleFullscreenByPinch(threshold: number, scale: number): void {
    const isFullscreen = this.api.isFullscreen();
    if (isFullscreen ? scale < 1 - threshold : scale > 1 + threshold) toggleFullscreen(this.api);
  }

  private onTouchStart(event: TouchEvent): void {
    if (this.takesTouchesForClicks()) this.clickPicture(event);
    const isUnmuteButtonShown = this.unmuteButton.isPopupShown();
    if (isIos() && this.unmuteByClick(event)) {
      if (isUnmuteButtonShown) ignoreTap(event, this.root);
      return;
    }
    // Requests the video's information now, to use the time between the touch and its click.
    if (this.isNotStarted && !this.config.isPrivateEmbed) {
      this.api.application.players.mainPlayer.infoRequests.requestVideoInfoEarly();
    }
    const isOnControls = this.isTargetInControls(getEventPathTarget(event));
    // Ignores the flag `Touch`, which `AutohideTracker` has already set for this touch.
    const wereControlsHidden = !(this.host.autohide.activityFlags & ~Activity.Touch);
    // A touch that shows hidden controls doesn't play or pause the video.
    if (wereControlsHidden && !isOnControls && !isUnmuteButtonShown) {
      ignoreTap(event, this.root);
      this.ignoresSecondClick = true;
    }
    this.setTouchMode(true);
    this.host.wakeUpControls();
  }
}
