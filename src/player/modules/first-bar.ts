import { hasElementClass, setElementClass } from '../../base/dom/element-classes';
import { ignoreTap } from '../../base/dom/ignored-tap';
import { getEventKeyCode } from '../../base/dom/normalized-event';
import { getMessage } from '../../base/page/message-table';
import { OneShotTimer } from '../../base/timing/timers';
import { CORNER, INNER_CORNER, PAUSE, PLAY, REPLAY, STOP } from '../../ui/button-shapes';
import { UiElement, type UiTemplate } from '../../ui/ui-component';
import { CUT_SPEAKER, FAR_WAVE, NEAR_WAVE, SLASH, SPEAKER } from '../../ui/volume-shapes';
import type { PlayerModuleApi } from '../api/module-api';
import { type PlayerState, StateFlag } from '../state/player-state';
import type { PlayerRootElement } from '../view/root-element';
import { PlayerListeners } from './player-listeners';

const ACTIVITY_MS = 3000;
const TAB = 9;

const buttons = ['play', 'mute', 'fullscreen'] as const;
type Button = (typeof buttons)[number];

export type ButtonActions = Readonly<Record<Button, () => void>>;

/** Creates a button. Its class is the same as that of the button in the real controls, which will replace it. */
const makeButton = (name: Button): UiTemplate => ({
  tag: 'button',
  class: `zvp-${name}-button`,
  attributes: { 'aria-label': `{{${name}}}` },
  text: `{{${name}Icon}}`,
});

/** Creates an icon that shows the shape `turns` times, each time rotated by another 90 degrees. */
const makeIcon = (d: string, turns = 1): UiTemplate => ({
  tag: 'svg',
  attributes: { viewBox: '0 0 36 36' },
  children: Array.from({ length: turns }, (_, turn) => ({
    tag: 'path',
    attributes: { d, transform: `rotate(${90 * turn} 18 18)` },
  })),
});

/** Whether the event is on the picture itself and not, for instance, on a link of the end screen. */
export function isOnPicture({ element: root }: PlayerRootElement, { target }: Event): boolean {
  return target === root || (target as Element).closest('.html5-video-container, .caption-window') !== null;
}

/**
 * A simple bar that is shown while the real controls load. Its buttons are where the same ones of the controls will be.
 */
export class FirstBar extends UiElement {
  private readonly application = this.api.application;
  private readonly root = this.application.rootView.element;
  private readonly hideTimer = this.registerDisposable(new OneShotTimer(() => this.hideIfIdle(), ACTIVITY_MS));
  private isPlaying = false;

  constructor(
    private readonly api: PlayerModuleApi,
    actions: ButtonActions,
    state: PlayerState,
    private readonly onHide: () => void,
  ) {
    const { config } = api.application;
    super({
      tag: 'div',
      class: api.getPlaylist() ? 'zvp-first-bar zvp-first-bar-in-list' : 'zvp-first-bar',
      children: [
        { tag: 'div', attributes: { role: 'alert' }, text: '{{error}}' },
        config.playbackUiDisabled ? null : makeButton('play'),
        config.supportsMute && !config.usesMediaVolume ? makeButton('mute') : null,
        config.fullscreenAllowed ? makeButton('fullscreen') : null,
      ],
    });
    for (const name of buttons) {
      const button = this.namedElements[`zvp-${name}-button`];
      if (button) this.listenOn(button, 'click', actions[name]);
    }
    const { rootView } = api.application;
    // Also listens to "keyup": no other key event fires here if the Tab key moves the focus into the player.
    for (const event of ['keydown', 'keyup']) this.listenOn(rootView, event, this.onKey);
    this.listenOn(rootView, 'mousedown', () => this.setFocusRing(false));
    this.listenOn(rootView, 'mousemove', this.onMouseMove);
    this.listenOn(rootView, 'touchstart', this.onTouchStart);
    const playerEvents = this.registerDisposable(new PlayerListeners(api));
    playerEvents.listen('presentingplayerstatechange', (change) => this.followState(change.state));
    playerEvents.listen('onVolumeChange', () => this.showSound());
    playerEvents.listen('fullscreentoggled', () => this.showSize());
    this.followState(state);
    this.showSound();
    this.showSize();
  }

  /**
   * Whether the bar is visible. The bar and the real controls use the same class, so everything over the picture makes
   * room for either of them.
   */
  get isSeen(): boolean {
    return !hasElementClass(this.root, 'zvp-autohide');
  }

  /** Shows the bar for a few seconds. */
  wakeUp(): void {
    setElementClass(this.root, 'zvp-autohide', false);
    this.hideTimer.start();
  }

  private onKey(event: KeyboardEvent): void {
    if (getEventKeyCode(event) === TAB) this.setFocusRing(true);
    this.wakeUp();
  }

  /**
   * Shows or hides the focus ring. The real controls use the same class, so the ring stays when they replace the bar.
   */
  private setFocusRing(present: boolean): void {
    setElementClass(this.root, 'zvp-probably-keyboard-focus', present);
  }

  private onMouseMove({ movementX, movementY }: MouseEvent): void {
    // Ignores events without a movement, which fire if the layout changes under a resting pointer.
    if (movementX !== 0 || movementY !== 0) this.wakeUp();
  }

  private onTouchStart(event: TouchEvent): void {
    // If the tap shows the hidden bar, it must not click the picture, too.
    const { rootView } = this.application;
    if (!this.isSeen && isOnPicture(rootView, event)) ignoreTap(event, rootView);
    this.wakeUp();
  }

  private hideIfIdle(): void {
    // The bar stays as long as nothing plays.
    if (!this.isPlaying) return;
    // On touch screens, `:hover` still matches after a tap. So it only counts on devices that can hover.
    const isHovered = matchMedia('(hover: hover)').matches && this.element.matches(':hover');
    if (isHovered) {
      this.hideTimer.start();
      return;
    }
    setElementClass(this.root, 'zvp-autohide', true);
    this.onHide();
  }

  private followState(state: PlayerState): void {
    const isLive = this.api.getVideoData()?.isLiveWithoutDvr();
    const isEnded = state.hasStateFlag(StateFlag.Ended);
    const wasPlaying = this.isPlaying;
    const { errorInfo } = state;
    const isNotStarted = state.isNotStarted();
    this.isPlaying = !errorInfo && state.isEffectivelyPlaying();
    // The service may put links into its texts. Removes their tags, because the bar shows plain text.
    this.update({ error: errorInfo?.message.replace(/<[^<>]+>/g, '') });
    setElementClass(this.element, 'zvp-first-bar-alone', isNotStarted || errorInfo !== null);
    if (this.isPlaying) this.showButton('play', isLive ? 'STOP' : 'PAUSE', makeIcon(isLive ? STOP : PAUSE));
    else this.showButton('play', isEnded ? 'REPLAY' : 'PLAY', makeIcon(isEnded ? REPLAY : PLAY));
    setElementClass(this.root, 'zvp-hide-controls', isNotStarted || this.application.modules.controlsHidden);
    if (this.isPlaying !== wasPlaying || !this.isPlaying) this.wakeUp();
  }

  private showSound(): void {
    const { api } = this;
    if (api.isMuted()) this.showButton('mute', 'UNMUTE', makeIcon(CUT_SPEAKER + SLASH));
    else this.showButton('mute', 'MUTE', makeIcon(SPEAKER + NEAR_WAVE + (api.getVolume() > 50 ? FAR_WAVE : '')));
  }

  private showSize(): void {
    const isFullscreen = this.api.isFullscreen();
    setElementClass(this.root, 'zvp-big-mode', isFullscreen);
    if (isFullscreen) this.showButton('fullscreen', 'EXIT_FULLSCREEN', makeIcon(INNER_CORNER, 4));
    else this.showButton('fullscreen', 'FULLSCREEN', makeIcon(CORNER, 4));
  }

  private showButton(name: Button, message: string, icon: UiTemplate): void {
    this.update({ [name]: getMessage(`ZVP_${message}`), [`${name}Icon`]: this.buildTemplateElement(icon) });
  }

  /**
   * Removes the bar when the real controls replace it. If the viewer is pressing a button or has focused it, the same
   * button of the controls takes over.
   */
  handOver(): void {
    const findSuccessor = (button: Element) => this.root.querySelector<HTMLElement>(`.${button.className}`);
    const focused = this.element.contains(document.activeElement) ? document.activeElement : null;
    // Clicks the pressed button now, because browsers fire no click if the pointer is released on another element.
    const pressed = this.element.querySelector<HTMLElement>(':active');
    pressed?.click();
    // A touch that began on the old button also ends there. Only some browsers then click the new button, so this code
    // does it in all browsers.
    this.element.addEventListener('touchend', (event) => {
      event.preventDefault();
      const touched = (event.target as Element).closest('button');
      const successor = touched === pressed ? null : touched && findSuccessor(touched);
      const { clientX, clientY } = event.changedTouches[0];
      if (successor?.contains(document.elementFromPoint(clientX, clientY))) successor.click();
    });
    this.dispose();
    if (focused) findSuccessor(focused)?.focus();
  }
}
