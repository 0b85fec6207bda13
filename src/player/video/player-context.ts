/*
 * Gives the parts of a player one shared view of it, so that they can work together without
 * creating each other. Parts such as `Playback` and `Progress` get a `PlayerContext` in their
 * constructor and look up the others through it when a method runs, so a part may not use another
 * one while the player is still being built. The state they share is in `videoData`, `states` and
 * `config`. The imports are types alone and vanish at runtime, so the circular references between
 * these modules load nothing.
 */
import type { EventPublisher } from '../../base/events/event-publisher';
import type { MediaElement, MediaEvent } from '../../media/element/media-element';
import type { PlayerTime } from '../../media/time-lines';
import type { PlayerSizeSource } from '../../streaming/quality/quality-constraint-policy';
import type { PlayerConfig } from '../../videodata/player-config';
import type { VideoData } from '../../videodata/video-data';
import type { CueRange } from '../cues/cue-range';
import type { CueRangeManager } from '../cues/cue-range-manager';
import type { AddressRenewal } from '../rescue/address-renewal';
import type { ElementWatch } from '../rescue/element-watch';
import type { FileWatch } from '../rescue/file-watch';
import type { HoleJump } from '../rescue/hole-jump';
import type { LoadTimeout } from '../rescue/load-timeout';
import type { NetworkWait } from '../rescue/network-wait';
import type { Recovery } from '../rescue/recovery';
import type { SilentSeek } from '../rescue/silent-seek';
import type { PlayerStateChange } from '../state/player-state';
import type { PlayerVisibility } from '../state/player-visibility';
import type { PlayerCsiTimer } from '../stats/latency-timer';
import type { StatsPingReporter } from '../stats/ping-reporter';
import type { StatsSampler } from '../stats/stats-sampler';
import type { BackgroundPlayback } from './background-playback';
import type { Diagnostics } from './diagnostics';
import type { ElementEvents } from './element-events';
import type { InfoRequests } from './info-requests';
import type { LivePosition } from './live-position';
import type { Loading } from './loading';
import type { MediaResources } from './media-resources';
import type { Playback } from './playback';
import type { PlaybackStart } from './playback-start';
import type { Progress } from './progress';
import type { Quality } from './quality';
import type { Seeking } from './seeking';
import type { StateChanges } from './state-changes';

/** One of `PlayerTypes`. */
export type PlayerType = number;

export type VideoDataChangeReason = 'newdata' | 'dataloaded' | 'dataupdated' | 'dataloaderror';

/**
 * Maps an event's name to the arguments that `publish` takes after it: `publish('progresssync',
 * player, final)` has to match `[player, final]`.
 */
export type VideoPlayerEvents = {
  internalvideodatachange: [reason: VideoDataChangeReason, player: PlayerContext, videoData: VideoData];
  playbackready: [player: PlayerContext];
  /**
   * Published after `videoData.playbackStarted` is set and the `Buffering` and `Unstarted` flags
   * are removed, so listeners already see the new state.
   */
  playbackstarted: [];
  statechange: [change: PlayerStateChange];
  /**
   * Published after `lastMediaTime` is updated and the next check is scheduled. Without a media
   * element it isn't published.
   */
  progresssync: [player: PlayerContext, final: boolean];
  videoelementevent: [event: MediaEvent];
  onLoadedMetadata: [];
  onLoadProgress: [player: PlayerContext, fraction: number];
  onVideoProgress: [player: PlayerContext, time: PlayerTime];
  onDompaused: [];
  beginseeking: [player: PlayerContext];
  endseeking: [player: PlayerContext];
  seekto: [player: PlayerContext, time: PlayerTime];
  internalvideoformatchange: [videoData: VideoData, manual: boolean];
  internalaudioformatchange: [videoData: VideoData, manual: boolean];
  requestmediasource: [player: PlayerContext];
  newelementrequired: [];
  signatureexpired: [];
  /** The video has to be loaded again after a network failure. */
  reloadrequired: [];
  playbackstalledatstart: [];
  loadsofttimeout: [];
  connectionissue: [];
  airplayactivechange: [];
  airplayavailabilitychange: [];
  liveviewshift: [data: unknown];
  internalAbandon: [];
};

/** What the application gives to each of its players. */
export interface PlayerHost {
  readonly config: PlayerConfig;
  readonly csiTimer: PlayerCsiTimer;
  readonly visibility: PlayerVisibility;
  readonly sizeSource: PlayerSizeSource;
  /** Returns one of the values of `VisibilityState`, for the statistics. */
  getVisibilityNumber(): number;
  /**
   * Called when playback enters or leaves a cue range. `name` is "crn_" (entered) or "crx_" (left) with the range's
   * namespace.
   */
  raiseCueRangeEvent(name: string, range: CueRange): void;
}

/** A video player, as its own parts see it. */
export interface PlayerContext extends EventPublisher<VideoPlayerEvents> {
  readonly playerType: PlayerType;
  readonly host: PlayerHost;
  readonly config: PlayerConfig;
  readonly visibility: PlayerVisibility;
  readonly cueRanges: CueRangeManager;
  readonly sampler: StatsSampler;
  /**
   * `readonly` protects only the reference. The parts write to fields such as `startSeconds`,
   * `lastMediaTime` and `playbackStarted`.
   */
  readonly videoData: VideoData;
  /**
   * Can be replaced while a promise is pending, so a late callback must compare it with the
   * element it began with, as `PlaybackStart` does for a rejected play call.
   */
  readonly mediaElement: MediaElement | null;
  readonly statsReporter: StatsPingReporter | null;
  readonly playbackRate: number;
  readonly loop: boolean;
  isPageBackground(): boolean;
  /** Returns the page's `<video>` element, or null if the media element is of another kind. */
  getVideoElement(): HTMLVideoElement | null;
  raiseVideoDataChange(reason?: VideoDataChangeReason): void;

  readonly loading: Loading;
  /**
   * Works in both directions with `playbackStart`: `playVideo` calls `startElementPlayback`, which
   * calls `endPlayback` if the element has ended but the state hasn't.
   */
  readonly playback: Playback;
  readonly playbackStart: PlaybackStart;
  readonly background: BackgroundPlayback;
  readonly resources: MediaResources;
  readonly loadTimeout: LoadTimeout;
  readonly fileWatch: FileWatch;
  readonly infoRequests: InfoRequests;
  readonly networkWait: NetworkWait;
  /**
   * Read `states.state` again after `setPlayerState`, because a listener may have played or paused
   * the video during that call.
   */
  readonly states: StateChanges;
  readonly elementEvents: ElementEvents;
  readonly elementWatch: ElementWatch;
  readonly progress: Progress;
  /**
   * While `timeline` is set, the position to continue from is kept in its `lastKnownTime`,
   * otherwise in `videoData.startSeconds`. During playback, position 12 is stored, but 4 isn't.
   */
  readonly seeking: Seeking;
  readonly silentSeek: SilentSeek;
  readonly holeJump: HoleJump;
  readonly live: LivePosition;
  readonly quality: Quality;
  readonly recovery: Recovery;
  readonly addressRenewal: AddressRenewal;
  readonly diagnostics: Diagnostics;
}
