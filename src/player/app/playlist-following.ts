import { getPageGlobal } from '../../base/page/page-globals';
import { PlayerTypes } from '../../base/values/player-numbers';
import { parseBoolArg } from '../../videodata/argument-parsers';
import { hasPlaylistArgs, Playlist } from '../../videodata/playlist';
import { isStoredListId } from '../../videodata/playlist-id';
import { createPlaylistOrVideoData } from '../../videodata/suggestions';
import { mayAutoplayNext } from '../modules/module-conditions';
import type { ApplicationContext, PlayerVars, PlaylistUpdate } from './application-context';

const openingKeys = ['playlist', 'list', 'listType', 'index', 'startSeconds', 'suggestedQuality'];

/** Functions of pages that keep the list beside the player. */
const GET_STATE = 'zv.www.watch.lists.getState';
const NEXT = 'zv.www.watch.lists.next';
const PREVIOUS = 'zv.www.watch.lists.prev';

/** Answers the place of the wanted video; false plays the current one again. */
type FindIndex = (playlist: Playlist) => number | false;

/** The list that the player plays through, kept in step with the hosting page where that has one of its own. */
export class PlaylistFollowing {
  playlist: Playlist | null = null;
  /** The hosting page keeps the list. */
  externalList: boolean;
  /** A playlist that becomes ready is cued rather than played. In a player without a video the last wish counts. */
  cueOnly = true;
  /** Videos chosen inside the player are handed to the host. */
  readonly externalPlayVideo: boolean;
  /** Fullscreen playback still hands videos to the host. */
  readonly unifiedFullscreenTransitions: boolean;
  /** The page hadn't defined this function yet when it was needed. */
  private pendingListCommand: string | null = null;
  /** What happens as soon as the list has come. */
  private pendingStart: (() => void) | null = null;

  constructor(private readonly application: ApplicationContext) {
    const { args, experiments } = application.config;
    this.externalList = parseBoolArg(false, args.external_list);
    this.externalPlayVideo = parseBoolArg(false, args.external_play_video);
    this.unifiedFullscreenTransitions =
      this.externalPlayVideo && experiments.isEnabled('player_unified_fullscreen_transitions');
  }

  /** Fullscreen playback keeps to itself: neither the list nor the choice of a video is left to the hosting page. */
  isFullscreenApart(): boolean {
    return this.application.fullscreen.isFullscreen() && !this.unifiedFullscreenTransitions;
  }

  /** The hosting page moves through the list, not the player. */
  isPlaylistOutside(): boolean {
    return this.externalList && !this.isFullscreenApart();
  }

  /** A watch page shows the list beside the player and moves through it, unless the host does that by events. */
  private isListOnWatchPage(): boolean {
    return this.application.config.isWatchPagePlayer() && !this.externalList;
  }

  // Which list

  /** Without vars there is no playlist any more. */
  replacePlaylist(vars?: PlayerVars): void {
    this.playlist?.dispose();
    this.playlist = this.pendingStart = null;
    if (!vars) return;
    this.playlist = new Playlist(this.externalList ? { ...vars, fetch: 0 } : vars);
    this.playlist.subscribe('error', this.onPlaylistError, this);
  }

  /** Drops, replaces or keeps the list as the variables of a loaded video ask. */
  followVars(vars: PlayerVars): void {
    if (hasPlaylistArgs(vars)) this.replacePlaylist(this.isListOnWatchPage() ? { ...vars, fetch: 0 } : vars);
    else if (this.playlist) this.replacePlaylist();
    this.externalList = parseBoolArg(false, vars.external_list);
    if (this.isListOnWatchPage()) this.syncExternalPlaylist();
    else this.announcePlaylist();
  }

  openPlaylist(argument: unknown, index?: number, startSeconds?: number, suggestedQuality?: string): void {
    const vars = isRecord(argument)
      ? pickOpeningVars(argument)
      : { ...toListVars(argument), index, startSeconds, suggestedQuality };
    this.replacePlaylist(vars);
    this.waitForPlaylist();
    // The commands that follow mean the new video where it is known.
    if (this.playlist?.loaded) this.runPendingStart();
  }

  /**
   * Plays or cues the list's current video as soon as the list has come, or does what was asked for meanwhile. A list can
   * come again, with more about its videos: that must not start the current one anew.
   */
  waitForPlaylist(start: (() => void) | null = () => this.startPlaylist()): void {
    this.pendingStart = start;
    this.playlist?.onReady(() => {
      this.runPendingStart();
      this.application.events.raiseApiEvent('onPlaylistUpdate');
    });
  }

  /** The video is known, and doesn't wait for its list. */
  announcePlaylist(): void {
    this.waitForPlaylist(null);
  }

  private runPendingStart(): void {
    const start = this.pendingStart;
    this.pendingStart = null;
    start?.();
  }

  /** Answers whether the start of the main player has to wait for the list, which then plays. */
  holdStart(): boolean {
    const { pendingStart, playlist } = this;
    // One that was opened without an id or videos never comes.
    const isComing = pendingStart && (playlist?.loaded || playlist?.listId);
    if (!isComing || this.application.players.getMainVideoData().hasVideoIdOrMedia()) return false;
    this.cueOnly = false;
    return true;
  }

  /** Who pauses or stops a player that has no video yet doesn't want the list's to begin. */
  dropStart(): void {
    if (!this.application.players.getMainVideoData().hasVideoIdOrMedia()) this.cueOnly = true;
  }

  /** `autoplay`: it starts by itself, as the page wishes. */
  startPlaylist(autoplay = false): void {
    const { commands, loading, players } = this.application;
    const current = this.playlist?.getVideoDataAt(undefined, autoplay);
    const previous = players.getMainVideoData();
    const { startedByApi } = previous;
    // Somebody may have sought before there was a video.
    if (current && previous.startSeconds && !previous.hasVideoIdOrMedia()) current.startSeconds = previous.startSeconds;
    if (current && !this.cueOnly) {
      if (loading.loadVideoIntoPlayer(current, PlayerTypes.Main) && startedByApi) commands.markScriptedPlayback(true);
    } else if (current) {
      loading.cueVideoData(current, PlayerTypes.Main);
    }
  }

  private onPlaylistError(): void {
    // A list of known ids only lacks what the service would have told about them.
    if (this.playlist?.loaded) return;
    const { commands, events, players } = this.application;
    this.replacePlaylist();
    events.raiseApiEvent('onPlaylistUpdate');
    // Who waits for the list's video hears that the player has nothing to play.
    if (!this.cueOnly && !players.getMainVideoData().hasVideoIdOrMedia()) commands.startPlayback(PlayerTypes.Main);
  }

  // Moving through it

  /** Whether the next video may start by itself. */
  isAutonavAllowed(): boolean {
    const { config, players } = this.application;
    const isRemote = players.computePresentingPlayerType() === PlayerTypes.Remote;
    return config.autonav && !isRemote && !this.playlist && mayAutoplayNext(players.getVideoData(), config);
  }

  /** A second screen moves through its own queue. Of the page's lists it knows those with an id, in their own order. */
  isQueueOnScreen(): boolean {
    const isRemote = this.application.players.computePresentingPlayerType() === PlayerTypes.Remote;
    return isRemote && (!this.playlist || (this.playlist.listId !== null && !this.playlist.shuffle));
  }

  hasNextVideo(): boolean {
    if (this.application.players.computePresentingPlayerType() === PlayerTypes.Remote) return true;
    if (this.isListOnWatchPage()) this.syncExternalPlaylist();
    return Boolean(this.playlist?.hasNext());
  }

  playNextVideo(force = false, autonav = false): void {
    const { events, modules, players } = this.application;
    const suggestion = this.isAutonavAllowed() && players.getMainVideoData().suggestions?.[0];
    if (suggestion) {
      this.openSuggestion(suggestion, autonav);
    } else if (this.isPlaylistOutside()) {
      events.raiseApiEvent('onPlaylistNext');
    } else if (this.isQueueOnScreen()) {
      modules.slots.remote?.playNextOnReceiver();
    } else if (this.playlist) {
      this.moveTo(NEXT, (list) => list.hasNext(force) && list.getNextPlaylistIndex(), autonav);
    }
  }

  playPreviousVideo(force = false): void {
    const { events, modules } = this.application;
    if (this.isPlaylistOutside()) {
      events.raiseApiEvent('onPlaylistPrevious');
    } else if (this.isQueueOnScreen()) {
      modules.slots.remote?.playPreviousOnReceiver();
    } else if (this.playlist) {
      this.moveTo(PREVIOUS, (list) => list.hasPrevious(force) && list.getPreviousPlaylistIndex());
    }
  }

  playVideoAt(index: number): void {
    if (this.isPlaylistOutside()) this.application.events.raiseApiEvent('onPlaylistIndex', index);
    else this.playItem(() => index);
  }

  private openSuggestion(record: PlayerVars, autonav: boolean): void {
    const suggestion = createPlaylistOrVideoData(record);
    const video = suggestion instanceof Playlist ? suggestion.getVideoDataAt() : suggestion;
    const sessionData = autonav ? video?.endscreenAutoplaySessionData : video?.sessionData;
    this.application.loading.openVideo(video?.videoId, sessionData, suggestion.getPlaylistId(), autonav);
  }

  private moveTo(pageFunction: string, findIndex: FindIndex, autonav = false): void {
    const { config, fullscreen } = this.application;
    if (config.isWatchPagePlayer() && !fullscreen.isFullscreen()) this.runExternalListCommand(pageFunction);
    else this.playItem(findIndex, autonav);
  }

  /** Only a list that has come knows its places: until then the last wish waits. */
  private playItem(findIndex: FindIndex, autonav = false): void {
    const { config, loading } = this.application;
    const { playlist } = this;
    if (!playlist) return;
    if (!playlist.loaded) {
      this.cueOnly = false;
      this.waitForPlaylist(() => this.playItem(findIndex, autonav));
      return;
    }
    this.pendingStart = null;
    const index = findIndex(playlist);
    if (index !== false) playlist.setPlaylistIndex(index);
    const isLogged = autonav && config.experiments.isEnabled('html5_player_autonav_logging');
    const videoData = playlist.getVideoDataAt(playlist.index, autonav, isLogged);
    if (videoData) loading.loadVideoIntoPlayer(videoData, PlayerTypes.Main);
  }

  // The hosting page's list

  syncExternalPlaylist(): void {
    const state = getExternalListState();
    if (!state) return;
    const { playlist } = this;
    if (!state.list) {
      this.replacePlaylist();
      this.application.events.raiseApiEvent('onPlaylistUpdate');
    } else if (playlist && String(state.list) === playlist.getPlaylistId()) {
      if (Number(state.index) >= 0) {
        playlist.applyPlaylistResponse({ ...state, index: this.chooseIndex(playlist, state) });
        if (this.pendingListCommand) this.runExternalListCommand(this.pendingListCommand);
      } else {
        this.pendingListCommand = null;
      }
    }
  }

  /** The hosting page's list has changed. Without an update the page is asked for it. */
  updatePlaylist(update?: PlaylistUpdate): void {
    if (update) {
      const listId = this.playlist?.getPlaylistId();
      if (listId && String(update.list) !== listId) return;
      if (!this.playlist) {
        this.replacePlaylist({ list: update.list, index: update.index, playlist_length: update.video?.length });
      }
      const playlist = this.playlist!;
      playlist.applyPlaylistResponse({ ...update, index: this.chooseIndex(playlist, update) });
    } else {
      this.syncExternalPlaylist();
    }
    this.application.events.raiseApiEvent('onPlaylistUpdate');
  }

  /** In fullscreen the player may be ahead of the page, as long as both mean the same list. */
  private chooseIndex(playlist: Playlist, state: PlaylistUpdate): number | undefined {
    if (!this.application.fullscreen.isFullscreen()) return state.index;
    // The page knows nothing of the order in which a shuffled list plays.
    const item = state.video?.[playlist.order[playlist.index] ?? playlist.index];
    const hasChanged = item && item.encrypted_id !== playlist.getVideoIdAt(playlist.index);
    // Without an index the current video stays current.
    return hasChanged ? state.index : undefined;
  }

  private runExternalListCommand(name: string): void {
    const command = getPageGlobal<() => void>(name);
    this.pendingListCommand = command ? null : name;
    if (command && getExternalListState()?.list) command();
  }
}

function getExternalListState(): PlaylistUpdate | null {
  return getPageGlobal<() => PlaylistUpdate | null>(GET_STATE)?.() ?? null;
}

function isRecord(value: unknown): value is PlayerVars {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

function pickOpeningVars(record: PlayerVars): PlayerVars {
  const vars: PlayerVars = {};
  for (const key of openingKeys) if (record[key]) vars[key] = record[key];
  return vars;
}

function toListVars(argument: unknown): PlayerVars {
  const isStoredList = typeof argument === 'string' && isStoredListId(argument);
  return isStoredList ? { list: `PL${argument}` } : { playlist: argument };
}
