import { AppStates, PlayerTypes } from '../../base/values/player-numbers';
import { type PlayerState, StateFlag } from '../state/player-state';
import type { PlayerType } from '../video/player-context';
import type { ApplicationContext } from './application-context';

const API_UNSTARTED = -1;
const API_PLAYING = 1;
export const API_BUFFERING = 3;
const API_CUED = 5;

/** The application state and the public state numbers last reported to the host. */
export class ApplicationState {
  appState = AppStates.Loading;
  // The ad's numbers have a history of their own, so that a switch between the players repeats none.
  private lastMainState = API_UNSTARTED;
  private lastAdState = API_UNSTARTED;

  constructor(private readonly application: ApplicationContext) {}

  setAppState(state: AppStates): void {
    if (state === this.appState) return;
    this.appState = state;
    if (state === AppStates.Cued) this.reportInTurn(API_UNSTARTED, API_CUED);
    // The host may have played the video as soon as it heard of it.
    if (state === this.appState) this.application.events.raiseInternalEvent('appstatechange', state);
  }

  enterCuedMode(): void {
    this.application.events.raiseInternalEvent('initializingmode');
    this.setAppState(AppStates.Cued);
    this.application.modules.loadRemoteModule();
  }

  /** After what the main player still has to tell, and before whatever the host's answer brings about. */
  reportInTurn(...numbers: number[]): void {
    const { events, players } = this.application;
    players.mainPlayer.states.whenTold(() =>
      events.tellAmongStates(() => {
        for (const number of numbers) this.reportApiState(number);
      }),
    );
  }

  /** The host never hears the same number twice in a row. */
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

  /** To the host, a start that began with buffering goes on buffering until media plays or the start is given up. */
  reportPlayerState(state: PlayerState): void {
    const isStarting = state.hasStateFlag(StateFlag.Unstarted) && state.isEffectivelyPlaying() && !state.isError();
    const type = this.application.players.presentingPlayer?.playerType;
    if (isStarting && this.getApiPlayerState(type) === API_BUFFERING) return;
    // Hosts may open something else at the end: the ads there come first.
    if (state.hasStateFlag(StateFlag.Ended) && this.application.modules.slots.ad?.isEndPending?.()) return;
    const apiState = state.toApiPlayerState();
    // A video that was sent back from its end stands still until it gets there.
    const isComingBack = apiState === API_PLAYING && state.hasStateFlag(StateFlag.Paused);
    this.reportApiState(isComingBack ? API_BUFFERING : apiState);
  }

  /** What the host was last told: a fresh look at the player could contradict the events. */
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
