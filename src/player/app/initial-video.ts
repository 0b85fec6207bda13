import { basicPlayableTypes, getSharedVideoElement } from '../../media/mime-support';
import { hasPlaylistArgs } from '../../videodata/playlist';
import { VideoData } from '../../videodata/video-data';
import type { ApplicationContext } from './application-context';

/** Opens the video or the list that the page named when it created the player. */
export class InitialVideo {
  constructor(private readonly application: ApplicationContext) {}

  setInitialVideoData(): void {
    const { config, getPlaybackStatsArgs, launchConfig, players } = this.application;
    const videoData = new VideoData(launchConfig.args);
    if (config.experiments.isEnabled('web_player_ux_module_wait')) videoData.requiredModules.push('ux');
    if (!videoData.hasVideoIdOrMedia()) return;
    players.mainPlayer.setVideoData(videoData, getPlaybackStatsArgs);
    const isDelayed = config.experiments.isEnabled('html5_delay_initial_loading');
    if (!isDelayed && this.startsByItself(videoData)) players.mainPlayer.loading.startLoad();
  }

  private startsByItself(videoData: VideoData): boolean {
    const { config } = this.application;
    return videoData.isAutoplayOrDetailPage(config) && (config.autoplayAllowed || config.mutedAutoplay);
  }

  followInitialPlaylist(): void {
    const { config, launchConfig, players, playlists } = this.application;
    if (!hasPlaylistArgs(launchConfig.args)) return;
    // Watch pages have loaded the list already, so the player doesn't fetch it.
    const isListOnPage = config.isWatchPagePlayer() && !playlists.externalList;
    playlists.replacePlaylist(isListOnPage ? { ...launchConfig.args, fetch: 0 } : launchConfig.args);
    if (isListOnPage) playlists.syncExternalPlaylist();
    else if (players.getMainVideoData().hasVideoIdOrMedia()) playlists.announcePlaylist();
    else {
      const autoplay = this.startsByItself(new VideoData(launchConfig.args));
      playlists.cueOnly = !autoplay;
      playlists.waitForPlaylist(() => playlists.startPlaylist(autoplay));
    }
  }

  /** Plays the video at once, or only prepares ("cues") it, so that somebody can play it later. */
  startOrCue(): void {
    const { config, loading, players, states } = this.application;
    const { mainPlayer } = players;
    const { videoData } = mainPlayer;
    if (mainPlayer.states.state.isError()) return;
    const obstacle = findPlaybackObstacle(config.deviceHasDisplay);
    if (obstacle) mainPlayer.recovery.setPlayerError('html5.missingapi', ...obstacle);
    else if (videoData.hasVideoIdOrMedia() && this.startsByItself(videoData)) loading.startInitialPlayback();
    else if (!config.isLivingRoomPage()) states.enterCuedMode();
  }
}

/** Returns the error's message key and detail if this device can't play any media, else null. */
function findPlaybackObstacle(hasDisplay: boolean): [messageKey: string, detail: string] | null {
  const types: readonly string[] = hasDisplay ? basicPlayableTypes.withDisplay : basicPlayableTypes.withoutDisplay;
  try {
    const element = getSharedVideoElement();
    const canPlay = types.some((type) => element.canPlayType?.(type));
    return canPlay ? null : ['ZVP_HTML5_NO_AVAILABLE_FORMATS_FALLBACK', 'nocodecs.1'];
  } catch {
    return ['ZVP_ERROR_UNSUPPORTED_DEVICE', 'nocanplaymedia.1'];
  }
}
