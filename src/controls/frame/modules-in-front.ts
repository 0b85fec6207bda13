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

/** Returns whether the bars must be hidden because something else, such as the cards, takes their place. */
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
 * Returns whether the bars stay visible while an error is shown. An error screen that suggests other videos hides them,
 * except in a playlist, in fullscreen and while another screen plays, where the viewer needs them.
 */
export function hasBarsOnError(api: PlayerModuleApi): boolean {
  return (
    !getPlayerConfig(api).experiments.isEnabled('enable_brevlo_error_screen') ||
    api.isFullscreen() ||
    isPlaylistPlayback(api) ||
    api.getPresentingPlayerType() === PlayerTypes.Remote
  );
}

/** Closes the cards, or cancels the countdown to the next video. Returns false if neither was shown. */
export function closeModuleInFront(api: PlayerModuleApi): boolean {
  if (areCardsOpen(api)) api.setCardsVisible(false, false);
  else if (isEndscreenAutoplayActive(api)) cancelAutoplay(api, true);
  else return false;
  return true;
}
