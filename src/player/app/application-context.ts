import type { Disposable } from '../../base/events/disposable';
import type { PubSub } from '../../base/events/pub-sub';
import type { OneShotTimer } from '../../base/timing/timers';
import type { MediaElement } from '../../media/element/media-element';
import type { PlayerLaunchConfig } from '../../videodata/launch-config';
import type { PlayerConfig } from '../../videodata/player-config';
import type { Playlist, PlaylistResponse } from '../../videodata/playlist';
import type { VideoData } from '../../videodata/video-data';
import type { CueRange } from '../cues/cue-range';
import type { PlayerModules } from '../modules/module-types';
import type { PlayerState } from '../state/player-state';
import type { PlayerVisibility } from '../state/player-visibility';
import type { PlayerCsiTimer } from '../stats/latency-timer';
import type { PlaybackStatsOptions } from '../stats/stats-context';
import type {
  PlayerContext,
  PlayerType,
  Size,
  VideoDataChangeReason,
  VideoPlayerEvents,
} from '../video/player-context';
import type { VideoPlayer } from '../video/video-player';

// The class behind an interface "SomethingPart" is `Something`. The application makes each one with itself as the only
// argument. A constructor may read the application's plain fields (`config`, `events` ...), but no other part: those
// are still being made.

export interface VolumeState {
  /** 0 to 100. */
  volume: number;
  muted: boolean;
}

export interface Rect extends Size {
  left: number;
  top: number;
}

/** Raw player variables of a load or cue call. */
export type PlayerVars = Record<string, unknown>;

/** A list as the hosting page tells it. */
export interface PlaylistUpdate extends PlaylistResponse {
  list?: unknown;
  index?: number;
  video?: { encrypted_id?: string }[];
}

/** 1 loading, 2 cued, 3 playback started, 5 ready, 6 presenting on a remote screen. */
export type AppState = 1 | 2 | 3 | 5 | 6;

/** What the application does when a video player raises an event. */
export type PlayerEventHandlers = {
  readonly [Topic in keyof VideoPlayerEvents]?: (...args: VideoPlayerEvents[Topic]) => void;
};

/** Raises player events. API events reach the host's listeners first, then the modules'. */
export interface PlayerEventsPart {
  /** Host-facing API events ("on..." names). */
  readonly publicChannel: PubSub;
  /** Internal player events, heard by modules and the root view. */
  readonly internalChannel: PubSub;
  raiseApiEvent(name: string, ...args: unknown[]): void;
  raiseInternalEvent(name: string, ...args: unknown[]): void;
}

/** One video player per type, and which of them is shown. */
export interface PlayerRegistryPart {
  readonly mainPlayer: VideoPlayer;
  /** Null only until the next player presents: the readers below then answer for the main player. */
  readonly presentingPlayer: VideoPlayer | null;
  /** No type (or 0) means the presenting player. */
  getPlayerByType(type?: PlayerType): VideoPlayer | null;
  getOrCreatePlayer(type: PlayerType): VideoPlayer;
  /** The new player isn't registered under its type. */
  createVideoPlayer(type: PlayerType): VideoPlayer;
  registerPlayer(player: VideoPlayer): void;
  setPresentingPlayer(type: PlayerType): void;
  stopPresentingPlayer(type: PlayerType): void;
  presentPlayer(player: VideoPlayer): void;
  /** Another player of its type gives way to it and is disposed. */
  replacePlayer(player: VideoPlayer): void;
  /** 3 while playback runs on a second screen. */
  computePresentingPlayerType(): PlayerType;
  getMainVideoData(): VideoData;
  getVideoData(): VideoData;
  getCurrentTime(type?: PlayerType): number;
  getDuration(type?: PlayerType): number;
  getPlayerLoadedFraction(type?: PlayerType): number;
  isPeggedToLive(force?: boolean): boolean;
}

/** Players built ahead of time, each for one video. */
export interface PreloadedPlayersPart {
  hasPreloadedPlayer(type: PlayerType, videoId: string | undefined): boolean;
  /** Without a lifetime (in seconds) it waits until it is taken or pushed out. */
  addPreloadedPlayer(player: VideoPlayer, lifetime?: number): void;
  /** Unless there is one already or the video is presented. */
  preloadVideo(vars: PlayerVars, type: PlayerType, lifetime?: number): void;
  /** A player that is given a video ahead of time; its load is still to be started. */
  preparePlayer(vars: PlayerVars, type: PlayerType): VideoPlayer;
  /** The player that now plays this video, when one was built ahead of time. */
  takePreloadedPlayer(type: PlayerType, videoData: VideoData): VideoPlayer | null;
}

/** The application state and the public state numbers last reported to the host. */
export interface ApplicationStatePart {
  readonly appState: AppState;
  setAppState(state: AppState): void;
  enterCuedMode(): void;
  /** The host never hears the same number twice in a row. */
  reportApiState(state: number): void;
  reportPlayerState(state: PlayerState): void;
  getApiPlayerState(type?: PlayerType): number;
  isRemotePlaybackLoaded(): boolean;
}

/** The one media element, lent to the presenting player. */
export interface MediaElementOwnerPart {
  readonly mediaElement: MediaElement | null;
  createMainMediaElement(): void;
  attachMediaElementToPlayer(player: VideoPlayer): void;
  releaseMediaElement(): void;
}

/** The overlay with technical facts about the playback. */
export interface StatsPanel extends Disposable {
  readonly element: HTMLElement;
  readonly visible: boolean;
  show(): void;
  hide(): void;
  /** Refreshes what is shown from now on. */
  start(): void;
  stop(): void;
}

export interface PlaybackCommandsPart {
  startPlayback(type?: PlayerType): void;
  pausePlayback(type?: PlayerType): void;
  /** Without seek-ahead the player only shows the target, unless a delay in ms is given after which it goes there. */
  seekPlayer(seconds: number, allowSeekAhead?: boolean | number, delayMs?: number, type?: PlayerType): void;
  seekFromApi(seconds: number, allowSeekAhead?: boolean | number, delayMs?: number, type?: PlayerType): void;
  getAvailablePlaybackRates(): readonly number[];
  applyPlaybackRate(rate: number, store?: boolean): void;
  snapPlaybackRate(rate: number): number;
  setMainPlayerLoop(loop: boolean): void;
  storeAutonavState(state: number): void;
  markScriptedPlayback(flag: boolean, type?: PlayerType): void;
  setVideoInfoVisible(show: boolean): void;
  /** The statistics panel stops updating itself until the next play command. */
  stopVideoInfoRefresh(): void;
  reportMainPlayerError(code: string, details?: Record<string, unknown>): void;
  canPlayMimeType(type: string): boolean;
  isAutoplayRequested(): boolean;
}

export interface VideoLoadingPart {
  startInitialPlayback(): boolean;
  loadVideoIntoPlayer(videoData: VideoData, type?: PlayerType, mayFetchInfo?: boolean): boolean;
  loadVideoFromVars(vars: PlayerVars, type?: PlayerType, keepPlaylist?: boolean, mayFetchInfo?: boolean): boolean;
  cueVideoFromVars(vars: PlayerVars, type?: PlayerType): void;
  cueVideoData(videoData: VideoData, type?: PlayerType): void;
  openVideo(
    videoId: string | undefined,
    sessionData?: Record<string, unknown>,
    listId?: string | null,
    autoplay?: boolean,
    liveDestination?: boolean,
    watchEndpoint?: unknown,
  ): void;
  stopPlayback(): void;
  abortPlayback(type?: PlayerType): void;
  reloadVideo(reason: string, newElement?: boolean): void;
  /** The main player got another video. */
  resetPerVideoState(): void;
}

/** A video that waits for a media time of the presenting player. */
export interface QueuedPlaybackPart {
  /** Prepares a video that starts at a media time of the presenting player. */
  enqueueVideo(vars: PlayerVars, type?: PlayerType, startMs?: number): void;
  isQueueEmpty(): boolean;
  /** The queued video's time has come ("crn_queued"). */
  startQueuedVideo(): void;
  clearQueuedPlayback(): void;
  /** Hands over the player that was prepared for the queued video; the queue forgets it. */
  takeQueuedPlayer(type: PlayerType, videoId: string | undefined): VideoPlayer | null;
}

export interface PlaylistFollowingPart {
  readonly playlist: Playlist | null;
  /** The hosting page keeps the list. */
  externalList: boolean;
  /** A playlist that becomes ready is cued rather than played. */
  cueOnly: boolean;
  /** Videos chosen inside the player are handed to the host. */
  readonly externalPlayVideo: boolean;
  /** Fullscreen playback still hands videos to the host. */
  readonly unifiedFullscreenTransitions: boolean;
  openPlaylist(argument: unknown, index?: number, startSeconds?: number, suggestedQuality?: string): void;
  /** Without vars there is no playlist any more. */
  replacePlaylist(vars?: PlayerVars): void;
  playNextVideo(force?: boolean, autonav?: boolean): void;
  playPreviousVideo(force?: boolean): void;
  playVideoAt(index: number): void;
  hasNextVideo(): boolean;
  /** Whether the next video may start by itself. */
  isAutonavAllowed(): boolean;
  /** The hosting page moves through the list, not the player. */
  isPlaylistOutside(): boolean;
  /** Fullscreen playback keeps to itself: neither the list nor the choice of a video is left to the hosting page. */
  isFullscreenApart(): boolean;
  syncExternalPlaylist(): void;
  /** The hosting page's list has changed. Without an update the page is asked for it. */
  updatePlaylist(update?: PlaylistUpdate): void;
  /** Drops, replaces or keeps the list as the variables of a loaded video ask. */
  followVars(vars: PlayerVars): void;
  /** Plays or cues the list's current video as soon as the list has come. */
  waitForPlaylist(): void;
  onPlaylistReady(): void;
}

/** Answers the events of the video players. */
export interface PlayerReactionsPart {
  /** Subscribed to the main player for its whole life. */
  readonly mainPlayerHandlers: PlayerEventHandlers;
  /** Subscribed to whichever player presents. */
  readonly presentingPlayerHandlers: PlayerEventHandlers;
}

/** Latency timing and logging of how a playback starts. */
export interface StartUpSignalsPart {
  onPlaybackStarted(): void;
  onMediaElementEvent(event: { readonly type: string }): void;
  /** The viewer has pressed the play button. */
  startedByViewer: boolean;
  /** Nobody waits for the latency report of the current playback any more. */
  cancelTimingSubscription(): void;
}

export interface VideoDataReactionsPart {
  handleVideoDataChange(kind: VideoDataChangeReason, player: PlayerContext, videoData: VideoData): void;
}

/** Cue ranges whose first crossing is reported to the video's ping addresses. */
export interface ViewMilestonesPart {
  addViewMilestones(): void;
  handleViewMilestone(range: CueRange): void;
  /** The main player got another video. */
  clear(): void;
}

export interface VolumePart {
  readonly state: VolumeState;
  /** Playback was started muted because the browser allows nothing else. */
  readonly mutedAutoplay: boolean;
  setMutedAutoplay(on: boolean): void;
  setVolumeState(state: VolumeState, store?: boolean): void;
  /** Tells the host the current state. */
  raiseVolumeChange(): void;
  applyVolumeToElement(): void;
  applyMuteOverride(): void;
  /** Takes over what happens to the element's own volume; null ends it. */
  followElementVolume(element: MediaElement | null): void;
}

export interface FullscreenPart {
  getFullscreenMode(): number;
  isFullscreen(): boolean;
  applyFullscreenMode(mode: number): void;
  updateOrientationLock(entering: boolean): void;
  /** The document's fullscreen element changed. */
  onFullscreenChange(): void;
  onWindowResize(): void;
  /** The player's size or the place of the picture in it changed ("resize"). */
  onContentResize(size: Size): void;
}

export interface CueRangeEventsPart {
  addChapterMarkers(): void;
  removeChapterMarkers(): void;
  addApiCueRange(id: string, start: number, end: number, color?: number, type?: string): true;
  addCueRangesToPlayer(ranges: readonly CueRange[], type?: PlayerType): void;
  publishCueRangeEvent(name: string, ranges: readonly CueRange[]): void;
}

/**
 * The player's root view (`PlayerRootElement`) as the application and the API use it. Listen to the browser's events on
 * the view: on its element, the host API's `addEventListener` hides the browser's.
 */
export interface RootView extends Disposable, EventTarget {
  readonly element: HTMLElement;
  readonly videoElement: HTMLMediaElement | null;
  useFastSizing: boolean;
  readonly internalSize: Size;
  crop: number;
  nativeControlsSuppressed: boolean;
  addClasses(...names: string[]): void;
  /** Higher layers lie above lower ones. */
  insertIntoPlayerLayer(element: Element, layer: number): void;
  /** Puts the element into the player and lays it out. */
  attachVideoElement(element: HTMLMediaElement): void;
  detachVideoElement(): void;
  /** Measures the player and lays the picture out again. */
  updatePlayerSize(): void;
  computePlayerSize(): Size;
  getVideoAspectRatio(): number;
  computeVideoContentRect(ignoreStretch?: boolean): Rect;
  isVideoVisible(): boolean;
  updateNativeControls(): void;
}

/** Share of an embedded player inside the viewport (`EmbedVisibilityObserver`). */
export interface EmbedVisibility extends Disposable {
  /** Null until the browser's first report. */
  readonly lastRatio: number | null;
}

/** Made with the public channel; holds its events back while paused. */
export interface VisualElementLoggerPart {
  emitVisualElementEvent(type: string, data: unknown): void;
  registerVisualElement(element: Element, owner: Disposable, type: number): void;
  setVisualElementShown(element: Element, shown: boolean): void;
  forgetVisualElement(element: Element): void;
  click(element: Element): void;
  pause(): void;
  resume(): void;
  /** The video data may name another screen. */
  updateScreen(videoData: VideoData): void;
}

/** How the application's parts, its API, view and modules see the application and each other. */
export interface ApplicationContext extends Disposable {
  readonly launchConfig: PlayerLaunchConfig;
  readonly config: PlayerConfig;
  readonly visibility: PlayerVisibility;
  readonly csiTimer: PlayerCsiTimer;
  readonly events: PlayerEventsPart;
  readonly rootView: RootView;
  /** Only in embedded players, under an experiment. */
  readonly embedVisibility: EmbedVisibility | null;
  readonly visualElements: VisualElementLoggerPart;
  /** The API object whose methods stand on the root element. */
  readonly hostApi: { logToGel(payloadName: string, payload: Record<string, unknown>): void };
  readonly modules: PlayerModules;
  /** Runs `updatePlayerSize` of the root view once the element's events have settled. */
  readonly layoutTimer: OneShotTimer;
  /** Both flags are set together through the API. */
  widescreen: boolean;
  sizeButtonEnabled: boolean;

  readonly players: PlayerRegistryPart;
  readonly preloaded: PreloadedPlayersPart;
  readonly states: ApplicationStatePart;
  readonly elements: MediaElementOwnerPart;
  readonly commands: PlaybackCommandsPart;
  readonly loading: VideoLoadingPart;
  readonly queue: QueuedPlaybackPart;
  readonly playlists: PlaylistFollowingPart;
  readonly reactions: PlayerReactionsPart;
  readonly startUp: StartUpSignalsPart;
  readonly videoDataReactions: VideoDataReactionsPart;
  readonly milestones: ViewMilestonesPart;
  readonly volume: VolumePart;
  readonly fullscreen: FullscreenPart;
  readonly cueEvents: CueRangeEventsPart;
  /** What the application and its modules add to the playback statistics of every player. */
  readonly getPlaybackStatsArgs: () => PlaybackStatsOptions;
  /** Visibility number 0 to 5. */
  getVisibilityState(): number;
  allowsSeeking(): boolean;
}
