import type { Disposable } from '../../base/events/disposable';
import type { OneShotTimer } from '../../base/timing/timers';
import type { Size } from '../../base/values/geometry';
import type { PlayerLaunchConfig } from '../../videodata/launch-config';
import type { PlayerConfig } from '../../videodata/player-config';
import type { PlaylistResponse } from '../../videodata/playlist';
import type { PlayerModules } from '../modules/module-types';
import type { PlayerVisibility } from '../state/player-visibility';
import type { PlayerCsiTimer } from '../stats/latency-timer';
import type { PlaybackStatsOptions } from '../stats/stats-context';
import type { VideoPlayerEvents } from '../video/player-context';
import type { EmbedVisibilityObserver } from '../view/embed-visibility';
import type { PlayerRootElement } from '../view/root-element';
import type { VisualElementLogger } from '../view/visual-element-logger';
import type { ApplicationState } from './application-state';
import type { Cameras } from './cameras';
import type { CueRangeEvents } from './cue-range-events';
import type { Fullscreen } from './fullscreen';
import type { MediaElementOwner } from './media-element-owner';
import type { PlaybackCommands } from './playback-commands';
import type { PlayerEvents } from './player-events';
import type { PlayerReactions } from './player-reactions';
import type { PlayerRegistry } from './player-registry';
import type { PlaylistFollowing } from './playlist-following';
import type { PreloadedPlayers } from './preloaded-players';
import type { QueuedPlayback } from './queued-playback';
import type { StartUpSignals } from './start-up-signals';
import type { VideoDataReactions } from './video-data-reactions';
import type { VideoLoading } from './video-loading';
import type { ViewMilestones } from './view-milestones';
import type { Volume } from './volume';

// The application creates each of its parts with itself as the only argument. A part's constructor may read the
// application's plain fields (`config`, `events` ...), but no other part, because it may not exist yet.

export interface VolumeState {
  /** From 0 to 100. */
  volume: number;
  muted: boolean;
}

export interface Rect extends Size {
  left: number;
  top: number;
}

/** The arguments of a call that loads or cues a video, as the page gave them. */
export type PlayerVars = Record<string, unknown>;

/** The host page's description of a playlist. */
export interface PlaylistUpdate extends PlaylistResponse {
  list?: unknown;
  index?: number;
  video?: { encrypted_id?: string }[];
}

/** Handlers for the events of a video player. */
export type PlayerEventHandlers = {
  readonly [Topic in keyof VideoPlayerEvents]?: (...args: VideoPlayerEvents[Topic]) => void;
};

/** The overlay that shows technical facts about the playback. */
export interface StatsPanel extends Disposable {
  readonly element: HTMLElement;
  readonly visible: boolean;
  show(): void;
  hide(): void;
  /** Keeps the shown values up to date until `stop` is called. */
  start(): void;
  stop(): void;
}

/** The application, as its parts, its API, the view and the modules see it. */
export interface ApplicationContext extends Disposable {
  readonly launchConfig: PlayerLaunchConfig;
  readonly config: PlayerConfig;
  readonly visibility: PlayerVisibility;
  readonly csiTimer: PlayerCsiTimer;
  readonly events: PlayerEvents;
  readonly rootView: PlayerRootElement;
  /** Measures how much of an embedded player is visible. Null in other players, and unless an experiment is on. */
  readonly embedVisibility: EmbedVisibilityObserver | null;
  readonly visualElements: VisualElementLogger;
  /** The API object whose methods host pages call on the root element. */
  readonly hostApi: { logToGel(payloadName: string, payload: Record<string, unknown>): void };
  readonly modules: PlayerModules;
  /**
   * Updates the player's size shortly after the media's metadata has loaded, because it may change the picture's
   * proportions.
   */
  readonly layoutTimer: OneShotTimer;
  /** Whether the page shows the player in its wide layout. */
  widescreen: boolean;
  sizeButtonEnabled: boolean;

  readonly players: PlayerRegistry;
  readonly cameras: Cameras;
  readonly preloaded: PreloadedPlayers;
  readonly states: ApplicationState;
  readonly elements: MediaElementOwner;
  readonly commands: PlaybackCommands;
  readonly loading: VideoLoading;
  readonly queue: QueuedPlayback;
  readonly playlists: PlaylistFollowing;
  readonly reactions: PlayerReactions;
  readonly startUp: StartUpSignals;
  readonly videoDataReactions: VideoDataReactions;
  readonly milestones: ViewMilestones;
  readonly volume: Volume;
  readonly fullscreen: Fullscreen;
  readonly cueEvents: CueRangeEvents;
  /** Returns what the application and its modules add to the playback statistics of every player. */
  readonly getPlaybackStatsArgs: () => PlaybackStatsOptions;
  /** Returns one of the values of `VisibilityState`. */
  getVisibilityState(): number;
  allowsSeeking(): boolean;
}
