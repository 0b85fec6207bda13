/*
 * Keeps a button on show only while the presenting player's state carries the `Ended` flag, and
 * starts playback on a click. Later state changes and one reading at construction go through the
 * same method.
 */
import { getMessage } from '../../base/page/message-table';
import { getPresentingPlayerState } from '../../player/modules/player-facade';
import { type PlayerState, StateFlag } from '../../player/state/player-state';
import { makeReplayIcon } from '../../ui/icons';
import type { ControlsHost } from '../controls-host';
import { ControlButton } from './control-button';

/** Plays the video again. Shown at the end of a video if the player uses the browser's own controls. */
export class ReplayButton extends ControlButton {
  constructor(host: ControlsHost) {
    super(host, {
      tag: 'button',
      classes: ['zvp-replay-button', 'zvp-button'],
      attributes: { title: getMessage('ZVP_REPLAY') },
      children: [makeReplayIcon()],
    });
    this.playerEvents.listen('presentingplayerstatechange', ({ state }) => this.followState(state));
    this.listen('click', () => this.api.playVideo());
    // The listener above runs only on later events, so a button built after the video has ended
    // needs this first reading to appear.
    this.followState(getPresentingPlayerState(this.api));
  }

  private followState(state: PlayerState): void {
    this.setComponentVisible(state.hasStateFlag(StateFlag.Ended));
  }
}
