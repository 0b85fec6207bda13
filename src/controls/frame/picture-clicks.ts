import { DomListenerGroup, type DomListenerRecord } from '../../base/dom/dom-listener-group';
import { hasElementClass } from '../../base/dom/element-classes';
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

/** Within this time a second click makes a double click. */
const DOUBLE_CLICK_MS = 200;

/** How far two fingers must move apart or together, while they move and when they leave the screen. */
const PINCH_CHANGE = 0.3;
const PINCH_END = 0.1;

/** Elements that cover the picture, or surround it, and are empty themselves. */
const pictureClasses = ['html5-video-container', 'zvp-player-content', 'html5-endscreen'];
/** Whatever lies in these is picture, too. */
const PICTURE_OVERLAYS =
  '.zvp-cued-thumbnail-overlay, .zvp-spinner, .zvp-bezel, .zvp-paid-content-overlay, .annotation-no-mouse, .caption-window';
/** Of these only what can be pressed isn't. */
const PANELS = '.zvp-pause-overlay';
/** With an error that will pass: a click tries again. */
const PANELS_ON_ERROR = `${PANELS}, .zvp-error`;
const PRESSABLE = 'a, button';

type PinchEvent = Event & { readonly scale: number };

/** What clicks, taps and gestures on the picture do. Those on controls are none of its business. */
export class PictureClicks extends Disposable {
  /** The viewer uses fingers; until the controls hide. */
  isTouchMode = false;

  private readonly api = this.host.api;
  private readonly config = getPlayerConfig(this.api);
  private readonly root = getPlayerRootElement(this.api);
  private readonly listeners = this.registerDisposable(new DomListenerGroup(this));
  private touchRecord: DomListenerRecord | undefined;
  private isNotStarted: boolean | undefined;
  /** The mouse button went down on a control. */
  private isPressOnControl = false;
  /** Runs while a second click would make a double click. */
  private readonly clickTimer = this.registerDisposable(new OneShotTimer(() => this.endClick(), DOUBLE_CLICK_MS));
  /** The click that the timer belongs to hasn't done anything yet. */
  private isTogglePending = false;
  /** It came after the end, for a replay. */
  private wasEnded = false;
  /** The last tap without a click only called the controls. With the next one it may make a double click. */
  private wasTapForControls = false;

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

  /** Before the start no touch is kept from its click, so the page around needn't ask before it scrolls. */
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
    // The app's makers follow clicks in the page's console.
    console.log('onVideoClick');
    // A drag that began on a control may end on the picture.
    const isEndOfDrag = this.isPressOnControl;
    this.isPressOnControl = false;
    if (event.detail === 1) this.wasTapForControls = false;
    if (isEndOfDrag) return;
    if (!this.unmuteByClick(event) && !this.takesTouchesForClicks()) this.clickPicture(event);
  }

  /** The first click after a silent start asks for sound. */
  private unmuteByClick(event: MouseEvent | TouchEvent): boolean {
    const { api } = this;
    if (!isPlainLeftClick(event) || !api.isMutedByMutedAutoplay()) return false;
    const state = getPresentingPlayerState(api);
    api.unMute();
    if (api.getPresentingPlayerType() === PlayerTypes.Ad) api.playVideo();
    const isPaused = state.hasStateFlag(StateFlag.Paused);
    if (isPaused && !state.hasStateFlag(StateFlag.Playing | StateFlag.Ended)) this.togglePlayPause();
    return true;
  }

  /** Over some ads these devices raise no clicks. */
  private takesTouchesForClicks(): boolean {
    return (
      this.config.experiments.isEnabled('mweb_ios_handle_player_click_by_touch_event') &&
      this.api.getPresentingPlayerType() === PlayerTypes.Ad &&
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
    if (!this.wasEnded || !isVideoEndHandledByModule(this.api)) {
      this.host.bezel.flashPlayPauseBezel(!state.isEffectivelyPlaying());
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
      if (isUrgent) this.togglePlayPause();
    }
  }

  /** Who wanted a pause doesn't want a replay: the end may have come since the click. */
  private endClick(): void {
    const isEnded = getPresentingPlayerState(this.api).hasStateFlag(StateFlag.Ended);
    if (this.isTogglePending && isEnded === this.wasEnded) this.togglePlayPause();
  }

  private onDoubleClick(event: MouseEvent): void {
    if (this.isTargetInControls(getEventPathTarget(event)) || !canToggleFullscreen(this.api)) return;
    // Its first half had no click, so the second one's is still to come.
    if (this.wasTapForControls) {
      this.clickTimer.stop();
      this.host.bezel.hide();
    }
    this.wasTapForControls = false;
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
      if (isUnmuteButtonShown) preventEventDefault(event);
      return;
    }
    // Between the touch and its click there is time to ask for the video.
    if (this.isNotStarted && !this.config.isPrivateEmbed) {
      this.api.application.players.mainPlayer.infoRequests.requestVideoInfoEarly();
    }
    const isOnControls = this.isTargetInControls(getEventPathTarget(event));
    // The tracker has noted this touch already.
    const wereControlsHidden = !(this.host.autohide.activityFlags & ~Activity.Touch);
    // A touch that calls them does nothing else.
    if (wereControlsHidden && !isOnControls && !isUnmuteButtonShown) {
      preventEventDefault(event);
      this.wasTapForControls = true;
    }
    this.setTouchMode(true);
    this.host.wakeUpControls();
  }
}
