import { setElementClass } from '../../base/dom/element-classes';
import { getMessage } from '../../base/page/message-table';
import { OneShotTimer } from '../../base/timing/timers';
import { getPresentingPlayerState, isPlaylistPlayback, togglePlayback } from '../../player/modules/player-facade';
import { type PlayerState, StateFlag } from '../../player/state/player-state';
import { passFocusOn } from '../../ui/focus-passing';
import { EasedProgressAnimator } from '../../ui/icon-animation';
import { areIconsSprites } from '../../ui/icon-mode';
import { makePauseIcon, makePlayIcon, makeReplayIcon, makeStopIcon } from '../../ui/icons';
import type { ControlsHost } from '../controls-host';
import { ControlButton } from './control-button';

/** What a click on the button can do. */
const actions = {
  play: { message: 'ZVP_PLAY', makeIcon: makePlayIcon },
  pause: { message: 'ZVP_PAUSE', makeIcon: makePauseIcon },
  replay: { message: 'ZVP_REPLAY', makeIcon: makeReplayIcon },
  /**
   * Replaces "pause" for live streams in which the viewer can't seek: such a stream can't continue where it was
   * stopped.
   */
  stop: { message: 'ZVP_STOP', makeIcon: makeStopIcon },
};
type Action = keyof typeof actions;

const AFTER_DRAG_MS = 200;

export class PlayButton extends ControlButton {
  private action: Action | null = null;
  private readonly animator = this.registerDisposable(new EasedProgressAnimator());
  private readonly dragTimer = this.registerDisposable(new OneShotTimer(() => this.followState(), AFTER_DRAG_MS));

  constructor(host: ControlsHost) {
    super(
      host,
      {
        tag: 'button',
        classes: ['zvp-play-button', 'zvp-button'],
        attributes: { title: '{{title}}', 'aria-label': '{{label}}' },
        text: '{{icon}}',
      },
      { hasTooltip: false },
    );
    this.playerEvents.listen('presentingplayerstatechange', ({ state }) => this.followState(state));
    this.playerEvents.listen('fullscreentoggled', () => this.followPlaylist());
    this.playerEvents.listen('videodatachange', () => this.followPlaylist());
    this.listen('click', () => togglePlayback(this.api));
    this.followState();
    this.followPlaylist();
  }

  private followState(state = getPresentingPlayerState(this.api)): void {
    const isLive = Boolean(this.api.getVideoData()?.isLiveWithoutDvr());
    let action: Action = 'play';
    if (state.isEffectivelyPlaying()) action = isLive ? 'stop' : 'pause';
    else if (state.hasStateFlag(StateFlag.Ended)) action = 'replay';
    else if (this.isDragging(state)) action = this.action ?? 'play';
    const isOver = action === 'replay' && isLive;
    if (isOver) passFocusOn(this.element);
    (this.element as HTMLButtonElement).disabled = isOver;
    if (action !== this.action) this.showAction(action);
  }

  /**
   * True while the viewer drags the play head, and for a moment after it. The drag pauses playback, but the icon
   * mustn't change.
   */
  private isDragging(state: PlayerState): boolean {
    if (state.hasStateFlag(StateFlag.SeekPending)) this.dragTimer.start();
    return this.dragTimer.isActive();
  }

  /** Shows the action's icon. Only "replay" has a tooltip, because everybody knows the other icons. */
  private showAction(action: Action): void {
    const { message, makeIcon } = actions[action];
    const text = getMessage(message);
    const canMorph = this.action && this.action !== 'replay' && action !== 'replay' && !areIconsSprites();
    this.action = action;
    if (canMorph) this.animator.morphIconPath(this.element, makeIcon());
    else this.updateValue('icon', this.buildTemplateElement(makeIcon()));
    this.setTooltip(action === 'replay');
    this.updateValue('label', action === 'replay' ? null : text);
    this.setTitle(action === 'replay' ? text : null);
  }

  /** In a playlist the button is narrower, so that its neighbours are closer. */
  private followPlaylist(): void {
    setElementClass(this.element, 'zvp-play-button-playlist', isPlaylistPlayback(this.api));
  }
}
