/*
 * Shows a spinner once playback has waited long enough, and hides it as soon as the wait is over.
 * Changes of the player's state and of another module lead to the same check, which either starts
 * a timer or hides everything. If playback stalls at the start, a line of advice joins the spinner
 * and lasts until the next hide.
 */
import { OneShotTimer } from '../../base/timing/timers';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { getModuleManager, getPresentingPlayerState } from '../../player/modules/player-facade';
import { type PlayerState, StateFlag } from '../../player/state/player-state';
import { getLocalizedMessage } from '../../player/view/messages';
import { makeSpinnerTemplate } from '../../ui/spinner';
import { PlayerElement } from '../player-element';

const MESSAGE_CLASS = 'zvp-spinner-message';
/** The spinner appears if playback has waited for this long. */
const PATIENCE_MS = 500;

export class LoadingSpinner extends PlayerElement {
  private readonly message = this.namedElements[MESSAGE_CLASS];
  private readonly showTimer = this.registerDisposable(new OneShotTimer(this.show, PATIENCE_MS, this));

  constructor(api: PlayerModuleApi) {
    super(api, {
      tag: 'div',
      class: 'zvp-spinner',
      children: [
        makeSpinnerTemplate(),
        { tag: 'div', class: MESSAGE_CLASS, text: getLocalizedMessage('ZVP_PLAYBACK_STALLED_AT_START') },
      ],
    });
    this.playerEvents.listen('presentingplayerstatechange', ({ state }) => this.followState(state));
    // This event is used without its data, so `followState` falls back on the current state of the
    // player.
    this.playerEvents.listen('onVeskoStateChange', () => this.followState());
    this.playerEvents.listen('playbackstalledatstart', () => {
      this.message.style.display = 'block';
    });
    this.hide();
    // The player may already be waiting when the spinner is made, and no event would tell.
    this.followState();
  }

  /**
   * Ends the whole wait, not just the display. Without stopping the timer, a short wait would
   * bring up the spinner after playback has resumed, and without resetting the advice, it would
   * return with the next wait.
   */
  override hide(): void {
    this.showTimer.stop();
    this.message.style.display = 'none';
    super.hide();
  }

  private followState(state = getPresentingPlayerState(this.api)): void {
    if (!state.isError() && this.isWaiting(state)) this.showTimer.start();
    else this.hide();
  }

  /**
   * A seek counts in any case. Buffering counts unless the module `vesko` is loaded, which then
   * shows that wait itself.
   */
  private isWaiting(state: PlayerState): boolean {
    if (state.hasStateFlag(StateFlag.Seeking)) return true;
    return state.isBuffering() && !getModuleManager(this.api).slots.vesko?.loaded;
  }
}
