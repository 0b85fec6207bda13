import { PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerModuleApi } from '../../player/api/module-api';
import {
  areCardsAvailable,
  cancelAutoplay,
  getModuleManager,
  getPlayerConfig,
  getPresentingPlayerState,
  isCardsDrawerOpen,
  isEndscreenAutoplayActive,
  isPlaylistPlayback,
} from '../../player/modules/player-facade';

function areCardsOpen(api: PlayerModuleApi): boolean {
  return areCardsAvailable(api) && isCardsDrawerOpen(api);
}

/** Whether something that isn't part of the controls needs their place. */
export function isPlaceOfBarsTaken(api: PlayerModuleApi): boolean {
  const { experiments } = getPlayerConfig(api);
  return (
    areCardsOpen(api) ||
    Boolean(getModuleManager(api).slots.vesko?.isShowing?.()) ||
    api.isMutedByMutedAutoplay() ||
    (experiments.isEnabled('player_minimized_controls_killswitch') && api.application.visibility.minimizedView) ||
    (getPresentingPlayerState(api).isError() && !hasBarsOnError(api))
  );
}

/**
 * An error screen with other videos takes the whole player, unless the list may go on, or the viewer wants to leave
 * fullscreen or the second screen.
 */
export function hasBarsOnError(api: PlayerModuleApi): boolean {
  return (
    !getPlayerConfig(api).experiments.isEnabled('enable_brevlo_error_screen') ||
    api.isFullscreen() ||
    isPlaylistPlayback(api) ||
    api.getPresentingPlayerType() === PlayerTypes.Remote
  );
}

/** Answers whether there was anything to close. */
export function closeModuleInFront(api: PlayerModuleApi): boolean {
  if (areCardsOpen(api)) api.setCardsVisible(false, false);
  else if (isEndscreenAutoplayActive(api)) cancelAutoplay(api, true);
  else return false;
  return true;
}
