import { AppStates, PlayerTypes } from '../../base/values/player-numbers';
import { type PlayerState, StateFlag } from '../state/player-state';
import type { PlayerType } from '../video/player-context';
import type { ApplicationContext } from './application-context';

const API_UNSTARTED = -1;
const API_PLAYING = 1;
export const API_BUFFERING = 3;
const API_CUED = 5;

/** Holds the application's state, and reports the player's state to the host as a public number. */
export class ApplicationState {
  appState = AppStates.Loading;
  // The last states that were reported to the host. Ads have their own, so that a switch between ad and video doesn't
  // report the same state twice.
  private lastMainState = API_UNSTARTED;
  private lastAdState = API_UNSTARTED;

  constructor(private readonly application: ApplicationContext) {}

  setAppState(state: AppStates): void {
    if (state === this.appState) return;
    this.appState = state;
    if (state === AppStates.Cued) this.reportInTurn(API_UNSTARTED, API_CUED);
    // Raises the event only if the state is still the same: the host's listener for "cued" may have started the video.
    if (state === this.appState) this.application.events.raiseInternalEvent('appstatechange', state);
  }

  enterCuedMode(): void {
    this.application.events.raiseInternalEvent('initializingmode');
    this.setAppState(AppStates.Cued);
    this.application.modules.loadRemoteModule();
  }

  /**
   * Reports these states to the host. They come after all earlier changes of the main player, and before any change
   * that the host's listeners cause.
   */
  reportInTurn(...numbers: number[]): void {
    const { events, players } = this.application;
    players.mainPlayer.states.whenTold(() =>
      events.tellAmongStates(() => {
        for (const number of numbers) this.reportApiState(number);
      }),
    );
  }

  /** Reports a state to the host, unless it was also the last one reported. */
  reportApiState(state: number): void {
    const { events, players } = this.application;
    if (players.presentingPlayer?.playerType === PlayerTypes.Ad) {
      if (state === this.lastAdState) return;
      this.lastAdState = state;
      events.raiseApiEvent('onAdStateChange', state);
    } else {
      if (state === this.lastMainState) return;
      this.lastMainState = state;
      events.raiseApiEvent('onStateChange', state);
    }
  }

  /**
   * Reports the player's state to the host. A start that was reported as buffering stays "buffering" until media plays,
   * or until the start is cancelled.
   */
  reportPlayerState(state: PlayerState): void {
    const isStarting = state.hasStateFlag(StateFlag.Unstarted) && state.isEffectivelyPlaying() && !state.isError();
    const type = this.application.players.presentingPlayer?.playerType;
    if (isStarting && this.getApiPlayerState(type) === API_BUFFERING) return;
    // The end is reported only after the ads that follow the video, because hosts may open another video as soon as
    // they hear of the end.
    if (state.hasStateFlag(StateFlag.Ended) && this.application.modules.slots.ad?.isEndPending?.()) return;
    const apiState = state.toApiPlayerState();
    // After a seek back from its end, the video is paused until the seek is done. Reports this to the host as
    // buffering.
    const isComingBack = apiState === API_PLAYING && state.hasStateFlag(StateFlag.Paused);
    this.reportApiState(isComingBack ? API_BUFFERING : apiState);
  }

  /**
   * Returns the state that was last reported to the host. The player's real state may already be another, and would
   * contradict the events.
   */
  getApiPlayerState(type?: PlayerType): number {
    const { modules, players } = this.application;
    if (players.computePresentingPlayerType() === PlayerTypes.Remote) {
      return modules.slots.remote!.presentingState.toApiPlayerState();
    }
    return type === PlayerTypes.Ad ? this.lastAdState : this.lastMainState;
  }

  isRemotePlaybackLoaded(): boolean {
    return Boolean(this.application.modules.slots.remote?.loaded);
  }
}
