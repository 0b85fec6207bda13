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
    isErrorAlone(api)
  );
}

/** There is nothing to control, unless the list goes on or the viewer wants to leave fullscreen. */
function isErrorAlone(api: PlayerModuleApi): boolean {
  return getPresentingPlayerState(api).isError() && !api.isFullscreen() && !isPlaylistPlayback(api);
}

/** Answers whether there was anything to close. */
export function closeModuleInFront(api: PlayerModuleApi): boolean {
  if (areCardsOpen(api)) api.setCardsVisible(false, false);
  else if (isEndscreenAutoplayActive(api)) cancelAutoplay(api, true);
  else return false;
  return true;
}
