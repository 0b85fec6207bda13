import { abandonCsiAction, setCsiInfo, startCsiAction } from '../../base/logging/latency-timing';
import { PlayerTypes } from '../../base/values/player-numbers';
import { getVideoIdFromArgs } from '../../videodata/argument-parsers';
import { warnUnknownHouseBrandVars } from '../../videodata/house-brand-arguments';
import { VideoData } from '../../videodata/video-data';
import type { PlayerType } from '../video/player-context';
import type { VideoPlayer } from '../video/video-player';
import type { ApplicationContext, PlayerVars } from './application-context';
import { ExpiringCache } from './expiring-cache';

const MAX_PLAYERS = 10;
/** Seconds for which a prepared player is kept. */
const DEFAULT_LIFETIME = 3600;

/** Keeps players that were created ahead of time, each for one video. */
export class PreloadedPlayers {
  private readonly cache: ExpiringCache<VideoPlayer>;

  constructor(private readonly application: ApplicationContext) {
    this.cache = application.registerDisposable(new ExpiringCache(MAX_PLAYERS, (player) => this.onEvicted(player)));
  }

  hasPreloadedPlayer(type: PlayerType, videoId: string | undefined): boolean {
    return this.cache.get(getKey(type, videoId)) !== null;
  }

  /**
   * Keeps the player for `lifetime` seconds. Without a lifetime, it is kept until it is used, or until newer players
   * push it out.
   */
  addPreloadedPlayer(player: VideoPlayer, lifetime?: number): void {
    this.cache.set(getKey(player.playerType, player.videoData.videoId), player, lifetime);
  }

  /** Loads a video ahead of time, unless this has been done already or the video shows at the moment. */
  preloadVideo(vars: PlayerVars, type: PlayerType, lifetime?: number): void {
    const { config, players } = this.application;
    const { experiments } = config;
    const videoId = getVideoIdFromArgs(vars);
    if (this.hasPreloadedPlayer(type, videoId) || players.getVideoData().videoId === videoId) return;
    if (config.isHouseBrandPlayer) warnUnknownHouseBrandVars(vars);
    const player = this.preparePlayer(vars, type);
    const isOnlyPrepared =
      type === PlayerTypes.Main &&
      config.clientInfo.c === 'TVHTML5_NUBREL' &&
      !experiments.isEnabled('nubrel_tvhtml5_video_preload_no_dryrun');
    if (!isOnlyPrepared) player.loading.startLoad(true);
    const expires = experiments.isEnabled('html5_expire_preloaded_players');
    this.addPreloadedPlayer(player, lifetime || (expires ? DEFAULT_LIFETIME : undefined));
    this.startLatencyAction(player);
  }

  /** Creates a player for a video, but doesn't start to load it. */
  preparePlayer(vars: PlayerVars, type: PlayerType): VideoPlayer {
    const videoData = new VideoData(vars);
    videoData.isPreload = true;
    const player = this.application.players.createVideoPlayer(type);
    player.setVideoData(videoData, this.application.getPlaybackStatsArgs);
    return player;
  }

  private startLatencyAction({ config, playerType, videoData }: VideoPlayer): void {
    const namespace = getLatencyNamespace(videoData);
    startCsiAction('prefetch', ['pfp'], undefined, namespace);
    const { c, cver } = config.clientInfo;
    const infos = { docid: videoData.videoId ?? '', plt: playerType, c, cver };
    for (const [label, value] of Object.entries(infos)) setCsiInfo(label, value, namespace);
  }

  /**
   * If a player was created ahead of time for this video, puts it in the place of the current one and returns it. If
   * there is none, returns null.
   */
  takePreloadedPlayer(type: PlayerType, videoData: VideoData): VideoPlayer | null {
    const { players, queue } = this.application;
    // Returns null without an id, because prepared players are found by the video's id.
    if (!videoData.videoId) return null;
    const player = queue.takeQueuedPlayer(type, videoData.videoId) ?? this.takeCachedPlayer(type, videoData.videoId);
    if (!player || player === players.getPlayerByType(type)) return player;
    // Returns null if the prepared player is of no use: it was loaded for another viewer or another part of the video,
    // or it has failed.
    const isOtherViewer = (player.videoData.oauthToken || '') !== (videoData.oauthToken || '');
    const isOtherPart = (['initialStartSeconds', 'endSeconds'] as const).some(
      (key) => videoData[key] !== player.videoData[key],
    );
    if (isOtherViewer || isOtherPart || player.states.state.isError()) {
      player.dispose();
      return null;
    }
    players.replacePlayer(player);
    return player;
  }

  private takeCachedPlayer(type: PlayerType, videoId: string | undefined): VideoPlayer | null {
    const key = getKey(type, videoId);
    const player = this.cache.get(key);
    this.cache.remove(key);
    return player;
  }

  private onEvicted(player: VideoPlayer): void {
    if (player === this.application.players.getPlayerByType(player.playerType)) return;
    abandonCsiAction('c', getLatencyNamespace(player.videoData));
    player.dispose();
  }
}

function getLatencyNamespace({ videoId }: VideoData): string {
  return `prefetch_${videoId}`;
}

function getKey(type: PlayerType, videoId: string | undefined): string {
  return `${type}${videoId}`;
}
