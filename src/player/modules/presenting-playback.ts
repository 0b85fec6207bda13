import { PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerModuleApi } from '../api/module-api';
import type { PlayerState } from '../state/player-state';
import type { PlayerType } from '../video/player-context';

/** The object's player type is meant where none is given; without any type the presenting player. */
export function getPresentingPlayerState(
  api: PlayerModuleApi,
  type: PlayerType | undefined = api.getPlayerType(),
): PlayerState {
  const { modules, players } = api.application;
  const { remote } = modules.slots;
  if (remote && players.computePresentingPlayerType() === PlayerTypes.Remote) return remote.presentingState;
  return (players.getPlayerByType(type) ?? players.mainPlayer).states.state;
}

/** What clicks, buttons and keys do that stand for both play and pause. */
export function togglePlayback(api: PlayerModuleApi): void {
  if (getPresentingPlayerState(api).isEffectivelyPlaying()) {
    api.pauseVideo();
  } else {
    api.application.startUp.startedByViewer = true;
    api.playVideo();
  }
}
