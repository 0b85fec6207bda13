import { getPageGlobal } from '../../base/page/page-globals';
import { PlayerTypes } from '../../base/values/player-numbers';
import { parseBoolArg } from '../../videodata/argument-parsers';
import { hasPlaylistArgs, Playlist } from '../../videodata/playlist';
import { isStoredListId } from '../../videodata/playlist-id';
import { createPlaylistOrVideoData } from '../../videodata/suggestions';
import { mayAutoplayNext } from '../modules/module-conditions';
import type { ApplicationContext, PlayerVars, PlaylistUpdate } from './application-context';

const openingKeys = ['playlist', 'list', 'listType', 'index', 'startSeconds', 'suggestedQuality'];

/** Names of global functions of the service's watch pages, which show the list beside the player. */
const GET_STATE = 'zv.www.watch.lists.getState';
const NEXT = 'zv.www.watch.lists.next';
const PREVIOUS = 'zv.www.watch.lists.prev';

/** Returns the index of the wanted video, or false to play the current one again. */
type FindIndex = (playlist: Playlist) => number | false;

/** Plays through a list of videos, and keeps it in step with the host page's list if there is one. */
export class PlaylistFollowing {
  playlist: Playlist | null = null;
  /** Whether the host page, and not the player, decides which video of the list comes next. */
  externalList: boolean;
  /**
   * Whether the list's video is only prepared ("cued") and not played when the list has loaded. While the list is
   * loading, each play, pause or stop command of the host page sets this field.
   */
  cueOnly = true;
  /** Whether the host page opens the videos that viewers choose in the player. */
  readonly externalPlayVideo: boolean;
  /** Whether the host page also opens the videos that viewers choose in fullscreen. */
  readonly unifiedFullscreenTransitions: boolean;
  /** Name of a page function that still has to be called, because the page hadn't defined it yet. */
  private pendingListCommand: string | null = null;
  /** Called once, as soon as the list has loaded. */
  private pendingStart: (() => void) | null = null;

  constructor(private readonly application: ApplicationContext) {
    const { args, experiments } = application.config;
    this.externalList = parseBoolArg(false, args.external_list);
    this.externalPlayVideo = parseBoolArg(false, args.external_play_video);
    this.unifiedFullscreenTransitions =
      this.externalPlayVideo && experiments.isEnabled('player_unified_fullscreen_transitions');
  }

  /** Whether the player is in fullscreen and chooses the next video itself there, instead of the host page. */
  isFullscreenApart(): boolean {
    return this.application.fullscreen.isFullscreen() && !this.unifiedFullscreenTransitions;
  }

  /** Whether the host page, and not the player, decides at the moment which video of the list comes next. */
  isPlaylistOutside(): boolean {
    return this.externalList && !this.isFullscreenApart();
  }

  /**
   * Whether the player is on a watch page of the service that moves through the list itself. The player then calls the
   * page's global functions instead of raising events.
   */
  private isListOnWatchPage(): boolean {
    return this.application.config.isWatchPagePlayer() && !this.externalList;
  }

  // Choosing the list

  /** Replaces the list with the one that `vars` describe. Without `vars`, removes the list. */
  replacePlaylist(vars?: PlayerVars): void {
    this.playlist?.dispose();
    this.playlist = this.pendingStart = null;
    if (!vars) return;
    this.playlist = new Playlist(this.externalList ? { ...vars, fetch: 0 } : vars);
    this.playlist.subscribe('error', this.onPlaylistError, this);
  }

  /**
   * A video is loaded with these variables. Replaces the list with the one that they name, or removes it if they name
   * none.
   */
  followVars(vars: PlayerVars): void {
    const hadPlaylist = !!this.playlist;
    if (hasPlaylistArgs(vars)) this.replacePlaylist(this.isListOnWatchPage() ? { ...vars, fetch: 0 } : vars);
    else if (this.playlist) this.replacePlaylist();
    this.externalList = parseBoolArg(false, vars.external_list);
    if (this.isListOnWatchPage()) {
      this.syncExternalPlaylist();
      return;
    }
    this.announcePlaylist();
    if (hadPlaylist && !this.playlist) this.application.events.raiseApiEvent('onPlaylistUpdate');
  }

  openPlaylist(argument: unknown, index?: number, startSeconds?: number, suggestedQuality?: string): void {
    const vars = isRecord(argument)
      ? pickOpeningVars(argument)
      : { ...toListVars(argument), index, startSeconds, suggestedQuality };
    this.replacePlaylist(vars);
    this.waitForPlaylist();
    // If the list's videos are known already, opens one at once, because the host page's next commands are meant for
    // it.
    if (this.playlist?.loaded) this.runPendingStart();
  }

  /**
   * Calls `start` when the list has loaded. By default, `start` plays or cues the list's current video. It is called
   * only once: the list may load again, with more about its videos, which must not restart the current one.
   */
  waitForPlaylist(start: (() => void) | null = () => this.startPlaylist()): void {
    this.pendingStart = start;
    this.playlist?.onReady(() => {
      this.runPendingStart();
      this.application.events.raiseApiEvent('onPlaylistUpdate');
    });
  }

  /** Reports the list to the host page as soon as it has loaded, without starting a video. */
  announcePlaylist(): void {
    this.waitForPlaylist(null);
  }

  private runPendingStart(): void {
    const start = this.pendingStart;
    this.pendingStart = null;
    start?.();
  }

  /**
   * Returns true if the main player has no video yet because its list is still loading. The list's video then plays as
   * soon as it is known.
   */
  holdStart(): boolean {
    const { pendingStart, playlist } = this;
    // A list without an id and without videos never loads, so this doesn't wait for it.
    const isComing = pendingStart && (playlist?.loaded || playlist?.listId);
    if (!isComing || this.application.players.getMainVideoData().hasVideoIdOrMedia()) return false;
    this.cueOnly = false;
    return true;
  }

  /**
   * Called when the host page pauses or stops the player. If a list is still loading, or if the player has no video
   * yet, this keeps the list's video from starting by itself.
   */
  dropStart(): void {
    if (this.pendingStart || !this.application.players.getMainVideoData().hasVideoIdOrMedia()) this.cueOnly = true;
  }

  /** Called when the player is to play. If a list is still loading, its video starts by itself. */
  renewStart(): void {
    if (this.pendingStart) this.cueOnly = false;
  }

  /** Plays or cues the list's current video. `autoplay` tells that the page wants the video to start by itself. */
  startPlaylist(autoplay = false): void {
    const { commands, loading, players } = this.application;
    const current = this.playlist?.getVideoDataAt(undefined, autoplay);
    const previous = players.getMainVideoData();
    const { startedByApi } = previous;
    // If somebody has sought while the list was loading, the video starts at that time.
    if (current && previous.startSeconds && !previous.hasVideoIdOrMedia()) current.startSeconds = previous.startSeconds;
    if (current && !this.cueOnly) {
      if (loading.loadVideoIntoPlayer(current, PlayerTypes.Main) && startedByApi) commands.markScriptedPlayback(true);
    } else if (current) {
      loading.cueVideoData(current, PlayerTypes.Main);
    }
  }

  private onPlaylistError(): void {
    // If the video ids are known, ignores the error: the list can play without the service's data about its videos.
    if (this.playlist?.loaded) return;
    const { commands, events, players } = this.application;
    this.replacePlaylist();
    events.raiseApiEvent('onPlaylistUpdate');
    // The list should have played, but there is no video. So this command fails, and reports an error to the host page.
    if (!this.cueOnly && !players.getMainVideoData().hasVideoIdOrMedia()) commands.startPlayback(PlayerTypes.Main);
  }

  // Moving through the list

  /** Whether a suggested video may start by itself after the current one. */
  isAutonavAllowed(): boolean {
    const { config, players } = this.application;
    const isRemote = players.computePresentingPlayerType() === PlayerTypes.Remote;
    return config.autonav && !isRemote && !this.playlist && mayAutoplayNext(players.getVideoData(), config);
  }

  /**
   * Whether a second screen plays and moves through the list itself. This needs a list that has an id and isn't
   * shuffled. Screens stop at the ends of a list, so the player itself opens the first video after the last one, or the
   * last one before the first if `isBack` is set. `force`: also if the list doesn't repeat.
   */
  isQueueOnScreen(force = false, isBack = false): boolean {
    const { playlist } = this;
    if (this.application.players.computePresentingPlayerType() !== PlayerTypes.Remote) return false;
    if (!playlist) return true;
    const goesRound = (playlist.loop || force) && playlist.index === (isBack ? 0 : playlist.length - 1);
    return playlist.listId !== null && !playlist.shuffle && !goesRound;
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
    } else if (this.isQueueOnScreen(force)) {
      modules.slots.remote?.playNextOnReceiver();
    } else if (this.playlist) {
      this.moveTo(NEXT, (list) => list.hasNext(force) && list.getNextPlaylistIndex(), autonav);
    }
  }

  playPreviousVideo(force = false): void {
    const { events, modules } = this.application;
    if (this.isPlaylistOutside()) {
      events.raiseApiEvent('onPlaylistPrevious');
    } else if (this.isQueueOnScreen(force, true)) {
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

  /**
   * Plays the video that `findIndex` chooses. If the list hasn't loaded yet, waits for it. A later call replaces one
   * that is waiting.
   */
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

  /** Called when the host page's list has changed. Without `update`, reads the new list from the page. */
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

  /**
   * Returns the index of the host page's current video, or `undefined` to keep the player's own. In fullscreen, the
   * player may be ahead of the page. The player's video then stays, unless the page's list has another video at that
   * place.
   */
  private chooseIndex(playlist: Playlist, state: PlaylistUpdate): number | undefined {
    if (!this.application.fullscreen.isFullscreen()) return state.index;
    // The page's list isn't shuffled, but the player's may be: `order` translates the player's index into the page's.
    const item = state.video?.[playlist.order[playlist.index] ?? playlist.index];
    const hasChanged = item && item.encrypted_id !== playlist.getVideoIdAt(playlist.index);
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
