import { getMsSinceLastActivity } from '../../base/dom/user-activity';
import { hasTimingTick, recordCsiTick } from '../../base/logging/latency-timing';
import { getPageGlobal } from '../../base/page/page-globals';
import { AppStates, PlayerTypes } from '../../base/values/player-numbers';
import { getVideoTagPool } from '../../media/element/video-tag-pool';
import { warnUnknownHouseBrandVars } from '../../videodata/house-brand-arguments';
import { hasPlaylistArgs } from '../../videodata/playlist';
import { VideoData } from '../../videodata/video-data';
import type { PlayerType } from '../video/player-context';
import type { VideoPlayer } from '../video/video-player';
import type { ApplicationContext, PlayerVars } from './application-context';
import { API_BUFFERING } from './application-state';
import { isOtherCamera, writeCameraList } from './cameras';

/** Puts videos into players: plays them, cues them, stops them and loads them again. */
export class VideoLoading {
  /** Id of the video with which the page was opened. */
  firstVideoId: string | undefined;
  /** The video that was cued by the last stop. */
  private stoppedVideo: VideoData | null = null;
  private initialPlaybackStarted = false;
  private reloading = false;

  constructor(private readonly application: ApplicationContext) {}

  /** Starts the main video. Returns false if it can't start, or has to wait for its playlist. */
  startInitialPlayback(): boolean {
    const { cameras, commands, config, elements, events, players, playlists, preloaded, states } = this.application;
    if (players.mainPlayer.states.state.isError() || playlists.holdStart()) return false;
    if (config.mutedAutoplay && commands.isAutoplayRequested()) this.muteIfNotActivated();
    preloaded.takePreloadedPlayer(PlayerTypes.Main, players.getMainVideoData());
    events.raiseInternalEvent('initializingmode');
    cameras.returnToMainPlayer();
    states.setAppState(AppStates.Started);
    if (this.needsNewElement()) {
      elements.releaseMediaElement();
      elements.createMainMediaElement();
    }
    players.mainPlayer.loading.requestPlayback();
    if (players.mainPlayer.states.state.isError()) return false;
    states.reportInTurn(API_BUFFERING);
    this.initialPlaybackStarted = true;
    return true;
  }

  /**
   * Mutes the player if no media element was activated by a tap, because browsers then let only silent videos start by
   * themselves. If an element was activated, ends such muting.
   */
  private muteIfNotActivated(): void {
    const { volume } = this.application;
    const isActivated = getVideoTagPool().hasTags();
    if (isActivated ? !volume.mutedAutoplay : volume.state.muted) return;
    volume.setVolumeState({ volume: volume.state.volume, muted: !isActivated });
    volume.setMutedAutoplay(!isActivated);
  }

  private needsNewElement(): boolean {
    const { config, modules } = this.application;
    if (!config.allowsMultipleMediaElements) return true;
    return this.initialPlaybackStarted && Boolean(modules.slots.webgl?.needsNewElement());
  }

  loadVideoFromVars(vars: PlayerVars, type?: PlayerType, keepPlaylist = false, mayFetchInfo = true): boolean {
    const { config, playlists } = this.application;
    if (config.isHouseBrandPlayer) warnUnknownHouseBrandVars(vars);
    const videoData = new VideoData(vars);
    if (!keepPlaylist) playlists.followVars(vars);
    return this.loadVideoIntoPlayer(videoData, type, mayFetchInfo);
  }

  loadVideoIntoPlayer(videoData: VideoData, type?: PlayerType, mayFetchInfo = true): boolean {
    const { players } = this.application;
    this.startLatencyAction();
    const playerType = type || (players.presentingPlayer ?? players.mainPlayer).playerType;
    let isStarted = false;
    const start = () => {
      isStarted = this.startVideo(videoData, playerType, mayFetchInfo);
    };
    // Reports changes of the state only when the new video has begun: a listener that hears of the last video's end may
    // want to pause or stop the new one.
    const player = players.getPlayerByType(playerType);
    if (player) player.states.tellAfter(start);
    else start();
    return isStarted;
  }

  private startVideo(videoData: VideoData, playerType: PlayerType, mayFetchInfo: boolean): boolean {
    const { config, players, states } = this.application;
    const player = this.putIntoPlayer(videoData, playerType, mayFetchInfo);
    if (!player) return false;
    const isMainPlayer = player === players.mainPlayer;
    if (isMainPlayer) config.oauthToken = player.videoData.oauthToken ?? '';
    if (!player.loading.validateVideoData()) return false;
    this.reloading = false;
    if (isMainPlayer) {
      states.setAppState(AppStates.Loading);
      return this.startInitialPlayback();
    }
    player.loading.requestPlayback();
    return true;
  }

  /**
   * Puts the video into a player, and returns this player. Takes one that was prepared for the video or, if there is
   * none, the current one.
   */
  private putIntoPlayer(videoData: VideoData, type: PlayerType, mayFetchInfo: boolean): VideoPlayer | null {
    const { getPlaybackStatsArgs, layoutTimer, players, preloaded } = this.application;
    const preparedPlayer = preloaded.takePreloadedPlayer(type, videoData);
    if (preparedPlayer) {
      recordCsiTick('pfp', undefined, `prefetch_${videoData.videoId}`);
      return preparedPlayer;
    }
    const player = players.getPlayerByType(type);
    if (!player) return null;
    layoutTimer.stop();
    this.abortPlayback(type);
    player.setVideoData(videoData, getPlaybackStatsArgs, mayFetchInfo);
    return player;
  }

  private startLatencyAction(): void {
    if (hasTimingTick('_start')) return;
    const { csiTimer } = this.application;
    csiTimer.info('zv_sts', 'p');
    csiTimer.tick('_start');
    csiTimer.info('srt', 0);
  }

  cueVideoFromVars(vars: PlayerVars, type?: PlayerType): void {
    const { config, events, players, playlists } = this.application;
    if (config.isHouseBrandPlayer) warnUnknownHouseBrandVars(vars);
    if (hasPlaylistArgs(vars)) {
      playlists.cueOnly = true;
      playlists.replacePlaylist(vars);
      const videoData = playlists.playlist?.getVideoDataAt();
      if (videoData?.hasVideoIdOrMedia()) {
        this.cueVideoData(videoData, type);
        playlists.announcePlaylist();
      } else {
        playlists.waitForPlaylist();
      }
      return;
    }
    const playerType = type || players.computePresentingPlayerType();
    if (playerType === PlayerTypes.Main) {
      playlists.replacePlaylist();
      events.raiseApiEvent('onPlaylistUpdate');
    }
    this.cueVideoData(new VideoData(vars), playerType);
  }

  cueVideoData(videoData: VideoData, type?: PlayerType): void {
    const { cameras, getPlaybackStatsArgs, players, states } = this.application;
    const player = players.getPlayerByType(type);
    if (!player) return;
    player.states.tellAfter(() => {
      this.abortPlayback(type);
      player.setVideoData(videoData, getPlaybackStatsArgs);
      if (player !== players.mainPlayer) return;
      // Shows the main player before the state changes to `Loading`. In that state the player doesn't notice that a
      // second screen plays, and would report its own states.
      if (players.presentingPlayer) cameras.returnToMainPlayer();
      states.setAppState(AppStates.Loading);
      states.enterCuedMode();
    });
  }

  /**
   * Plays a video that the viewer has chosen in the player. On the service's own video pages, the page opens the video
   * instead.
   */
  openVideo(
    videoId: string | undefined,
    sessionData: Record<string, unknown> = {},
    listId?: string | null,
    autoplay = false,
    liveDestination = false,
    watchEndpoint?: unknown,
  ): void {
    if (!videoId && !listId) throw new Error('Playback source is invalid');
    const { config, events, players, playlists } = this.application;
    if (playlists.isFullscreenApart() || !(config.isDetailPage() || config.isLiveTvClient())) {
      this.openVideoInPlace(videoId, listId, autoplay);
      return;
    }
    const data = { ...sessionData, lact: getMsSinceLastActivity(), vis: this.application.getVisibilityState() };
    if (playlists.externalPlayVideo || config.playerStyle === 'gaming') {
      events.raiseApiEvent('onPlayVideo', { videoId, watchEndpoint, sessionData: data, listId });
      return;
    }
    const staysOnPage = liveDestination && players.getMainVideoData().isLiveDestination;
    const url = staysOnPage ? config.loaderUrl : config.getVideoUrl(videoId ?? '', listId);
    getPageGlobal<(url: string, data: unknown) => void>('zv.player.exports.navigate')?.(url, data);
  }

  private openVideoInPlace(videoId: string | undefined, listId: string | null | undefined, autoplay: boolean): void {
    const { config, csiTimer, playlists } = this.application;
    csiTimer.prepareNextVideo();
    csiTimer.reset();
    if (listId) {
      playlists.cueOnly = false;
      playlists.openPlaylist({ list: listId });
      return;
    }
    const vars: PlayerVars = { video_id: videoId };
    if (autoplay) vars.autoplay = '1';
    if (autoplay && config.experiments.isEnabled('html5_player_autonav_logging')) vars.autonav = '1';
    this.loadVideoFromVars(vars, PlayerTypes.Main);
  }

  /** Stops the video and cues it again, so that the player shows the video's poster and can play it again. */
  stopPlayback(): void {
    const { commands, config, players, states } = this.application;
    const current = players.getMainVideoData();
    if (current === this.stoppedVideo && states.appState === AppStates.Cued) return;
    const { oauthToken, thumbnails, videoId } = current;
    const videoData = new VideoData({ video_id: videoId, oauth_token: oauthToken });
    if (!config.experiments.isEnabled('html5_stopVideo_copy_thumbs_killswitch')) {
      videoData.thumbnails = { ...thumbnails };
    }
    this.stoppedVideo = videoData;
    this.cueVideoData(videoData, PlayerTypes.Main);
    commands.stopVideoInfoRefresh();
  }

  /** Call when a second screen plays the stopped video, so that the next stop is reported, too. */
  forgetStop(): void {
    this.stoppedVideo = null;
  }

  abortPlayback(type?: PlayerType): void {
    const { config, cueEvents, modules, players, startUp, states } = this.application;
    startUp.cancelTimingSubscription();
    const player = players.getPlayerByType(type);
    if (!player || states.appState === AppStates.Loading || states.appState === AppStates.Cued) return;
    if (player === players.presentingPlayer) modules.unloadModules();
    if (player === players.mainPlayer) {
      if (config.experiments.isEnabled('html5_stop_video_in_cancel_playback')) player.playback.stopLoading();
      modules.destroyAdModule();
    }
    const ranges = player.cueRanges.getCueRanges().slice();
    // Resets the ranges before `stopVideo` changes the state. An ended video would otherwise enter its last range
    // again, and so end a second time.
    player.cueRanges.reset();
    player.playback.stopVideo();
    cueEvents.publishCueRangeEvent('cuerangesremoved', ranges);
  }

  /** Loads the presented video again and continues at the same time. Does nothing while such a reload is running. */
  reloadVideo(reason: string): void {
    const player = this.announceReload(reason);
    if (!player) return;
    this.reloading = true;
    const { loop } = player;
    // `true` keeps the list, which goes on after the reloaded video.
    this.loadVideoFromVars(buildReloadVars(player, reason), player.playerType, true);
    this.application.commands.setMainPlayerLoop(loop);
  }

  /**
   * Continues the playback with another media element, because only the element is at fault. The video's `reloadCount`
   * grows, as if the video had been loaded again.
   */
  replaceElement(reason: string): void {
    const player = this.announceReload(reason);
    if (!player) return;
    player.videoData.reloadCount++;
    player.recovery.requestNewElement();
  }

  /** Logs the reload, and returns the player to reload. Returns null if nothing can be reloaded now. */
  private announceReload(reason: string): VideoPlayer | null {
    const { config, players } = this.application;
    const isOtherProduct = config.statsNamespace !== 'zv';
    if (this.reloading || (isOtherProduct && config.experiments.isEnabled('html5_only_reload_for_zv_killswitch'))) {
      return null;
    }
    const player = players.presentingPlayer ?? players.mainPlayer;
    player.diagnostics.logQoeValue('reloading', `reason.${reason}`);
    return player;
  }

  /**
   * Ends what belongs to the last video, such as its ads. Called when the main player gets another video. The new one
   * waits if the second screen of an earlier page may still play.
   */
  resetPerVideoState(): void {
    const { commands, csiTimer, cueEvents, milestones, modules, players } = this.application;
    const { requiredModules, videoId } = players.getMainVideoData();
    this.firstVideoId ??= videoId;
    if (modules.isScreenAwaited) requiredModules.push('remote');
    modules.destroyAdModule();
    commands.setMainPlayerLoop(false);
    milestones.clear();
    cueEvents.removeChapterMarkers();
    csiTimer.prepareNextVideo();
  }
}

function buildReloadVars({ live, playerType, seeking, videoData }: VideoPlayer, reason: string): PlayerVars {
  const vars: PlayerVars = { video_id: videoData.videoId, adformat: videoData.adFormat };
  const start = videoData.isLivePlayback ? live.place.find() : seeking.getCurrentTime();
  if (start !== undefined) {
    vars.start = start;
    vars.resume = '1';
  }
  if (videoData.endSeconds) vars.endSeconds = videoData.endSeconds;
  if (videoData.audioTrackId) vars.audio_track_id = videoData.audioTrackId;
  if (videoData.ccLangPref) vars.cc_lang_pref = videoData.ccLangPref;
  if (videoData.vvtToken) vars.vvt = videoData.vvtToken;
  if (videoData.vssCredentialsToken) {
    vars.vss_credentials_token = videoData.vssCredentialsToken;
    vars.vss_credentials_token_type = videoData.vssCredentialsTokenType;
  }
  if (videoData.oauthToken) vars.oauth_token = videoData.oauthToken;
  vars.autoplay = 1;
  vars.reload_count = videoData.reloadCount + 1;
  vars.reload_reason = reason;
  if (videoData.nubrelPartnerOptOut) vars.nubrel_partner_opt_out = videoData.nubrelPartnerOptOut;
  if (isOtherCamera(playerType)) vars.multifeed_metadata_list = writeCameraList(videoData.multifeedMetadataList);
  return vars;
}
