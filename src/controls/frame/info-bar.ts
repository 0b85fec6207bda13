/*
 * Works out the answer afresh from the player's state on each call and keeps nothing in between. A
 * missing video or an active endscreen autoplay rules the bar out first, then an ad follows its
 * own rules, and only after that do the config and the player's size count.
 */
import { AppStates, PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { getModuleManager, getPlayerConfig, isEndscreenAutoplayActive } from '../../player/modules/player-facade';

/** Returns whether the top of the picture shows the video's title and its channel. */
export function isInfoBarWanted(api: PlayerModuleApi): boolean {
  const videoData = api.getVideoData();
  if (!videoData?.videoId || isEndscreenAutoplayActive(api)) return false;
  if (api.getPresentingPlayerType() === PlayerTypes.Ad) return isAllowedDuringAd(api);
  const config = getPlayerConfig(api);
  const hasNewUi = config.experiments.isEnabled('embed_api_deprecation') || config.forceNewUi;
  const isReady = api.application.states.appState === AppStates.Ready;
  // If one of the three is missing, the conditions below still decide.
  if (hasNewUi && videoData.isDni && isReady) return true;
  return config.showInfo || api.isFullscreen() || (config.showTitleInTheaterMode && api.isWidescreen());
}

function isAllowedDuringAd(api: PlayerModuleApi): boolean {
  // Asks about the main video, not the ad.
  const { isListed, isPaxonAction } = api.application.players.getMainVideoData();
  const { experiments } = getPlayerConfig(api);
  if (!isListed || (isPaxonAction && experiments.isEnabled('desktop_pxn_action_hide_info_bar'))) return false;
  // Without an ad module, the bar is allowed.
  return getModuleManager(api).slots.ad?.allowsInfoBar() ?? true;
}
