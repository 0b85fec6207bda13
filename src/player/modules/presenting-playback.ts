import { PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerModuleApi } from '../api/module-api';
import type { PlayerState } from '../state/player-state';
import type { PlayerType } from '../video/player-context';

/**
 * Returns the state of the given player or, by default, of the API object's player. While a second screen plays,
 * returns that screen's state.
 */
export function getPresentingPlayerState(
  api: PlayerModuleApi,
  type: PlayerType | undefined = api.getPlayerType(),
): PlayerState {
  const { modules, players } = api.application;
  const { remote } = modules.slots;
  if (remote && players.computePresentingPlayerType() === PlayerTypes.Remote) return remote.presentingState;
  return (players.getPlayerByType(type) ?? players.mainPlayer).states.state;
}

/** Plays or pauses. Clicks, buttons and keys that do both call this function. */
export function togglePlayback(api: PlayerModuleApi): void {
  if (getPresentingPlayerState(api).isEffectivelyPlaying()) {
    api.pauseVideo();
  } else {
    api.application.startUp.startedByViewer = true;
    api.playVideo();
  }
}
