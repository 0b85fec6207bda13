import type { DomListenerGroup } from '../../base/dom/dom-listener-group';
import type { DisposableLike } from '../../base/events/disposable';
import type { EventPublisher } from '../../base/events/event-publisher';
import type { PingCallback } from '../../base/net/pings';
import type { MediaElement, MediaEvent } from '../../media/element/media-element';
import type { AudioTrack } from '../../media/language-tracks';
import type { MediaFormat, VideoInfo } from '../../media/media-format';
import type { MediaSourceWrapper } from '../../media/media-source';
import type { QualityConstraint, QualityReason } from '../../media/quality-constraint';
import type { FormatChoice } from '../../streaming/format-selector';
import type { LiveReadahead } from '../../streaming/live-readahead';
import type { PlaybackTimeline } from '../../streaming/playback-timeline';
import type { PlayerSizeSource, QualityConstraintPolicy } from '../../streaming/quality-constraint-policy';
import type { StreamingLoader } from '../../streaming/streaming-loader';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import type { PlayerConfig } from '../../videodata/player-config';
import type { VideoData } from '../../videodata/video-data';
import type { CueRange } from '../cues/cue-range';
import type { CueRangeManager } from '../cues/cue-range-manager';
import type { ErrorDetails, PlaybackError } from '../state/playback-error';
import type { PlayerState, PlayerStateChange } from '../state/player-state';
import type { PlayerVisibility } from '../state/player-visibility';
import type { PlayerCsiTimer } from '../stats/latency-timer';
import type { StatsPingReporter } from '../stats/ping-reporter';
import type { StreamingStats } from '../stats/stats-context';
import type { StatsSampler } from '../stats/stats-sampler';
import type { StallDetector } from './stall-detector';

/** 1 the main player, 2 the ad player, 4 an alternative camera feed. */
export type PlayerType = number;

export type VideoDataChangeReason = 'newdata' | 'dataloaded' | 'dataupdated' | 'dataloaderror';

export interface Size {
  width: number;
  height: number;
}

export type VideoPlayerEvents = {
  internalvideodatachange: [reason: VideoDataChangeReason, player: PlayerContext, videoData: VideoData];
  playbackready: [player: PlayerContext];
  playbackstarted: [];
  statechange: [change: PlayerStateChange];
  progresssync: [player: PlayerContext, final: boolean];
  videoelementevent: [event: MediaEvent];
  onLoadedMetadata: [];
  onLoadProgress: [player: PlayerContext, fraction: number];
  onVideoProgress: [player: PlayerContext, time: number];
  onDompaused: [];
  beginseeking: [player: PlayerContext];
  endseeking: [player: PlayerContext];
  seekto: [player: PlayerContext, seconds: number];
  internalvideoformatchange: [videoData: VideoData, manual: boolean];
  internalaudioformatchange: [videoData: VideoData, manual: boolean];
  requestmediasource: [player: PlayerContext];
  newelementrequired: [];
  signatureexpired: [];
  playbackstalledatstart: [];
  loadsofttimeout: [];
  connectionissue: [];
  airplayactivechange: [];
  airplayavailabilitychange: [];
  liveviewshift: [data: unknown];
  internalAbandon: [];
};

/** From new video data to a playback that may begin. */
export interface LoadingPart {
  /** Modules that must release the playback before it may begin. */
  readonly playbackHolds: readonly string[];
  /** The load ends with the first media, before anybody asked to play. */
  readonly preloadOnly: boolean;
  /** It is known which formats the device can play. */
  readonly capabilitiesKnown: boolean;
  readonly playbackRequested: boolean;
  readonly playbackReady: boolean;
  /** The first media had been asked for before playback became ready. */
  readonly prefetchedBeforePlay: boolean;
  /** `allowVideoInfo`: the service may be asked for what the data lacks. */
  reset(allowVideoInfo?: boolean): void;
  startLoad(preloadOnly?: boolean): void;
  continueLoad(): void;
  requestPlayback(): void;
  /** False after it has set the error of a video that can't be loaded. */
  validateVideoData(): boolean;
  releasePlaybackHold(moduleName: string): void;
  hasPlaybackHold(): boolean;
}

/** Plays the media element once playback is ready, and notices when it has really started. */
export interface PlaybackStartPart {
  /** The element refused the last play call. */
  readonly playRejected: boolean;
  playVideo(): void;
  startElementPlayback(): void;
  /** True when this very call found playback started. */
  checkPlaybackStarted(): boolean;
  startPolling(): void;
  stopPolling(): void;
}

/** Owns the streaming loader and the media source of the current element. */
export interface MediaResourcesPart {
  readonly loader: StreamingLoader | null;
  readonly mediaSource: MediaSourceWrapper | null;
  /** Gives the element its source. Answers whether that changed it. */
  ensureElementSource(): boolean;
  createStreamingLoader(): void;
  createMediaSource(): void;
  attachMediaSource(source: MediaSourceWrapper): void;
  /** The media source goes with it. */
  disposeLoader(): void;
  disposeMediaSource(): void;
  prewarmMediaSource(): void;
}

/** Watches the first seconds of a playback that was asked for. */
export interface LoadTimeoutPart {
  start(): void;
  stop(): void;
}

export interface StateChangesPart {
  readonly state: PlayerState;
  setPlayerState(state: PlayerState): void;
  pauseVideo(forSeek?: boolean): void;
  stopVideo(keepPaused?: boolean): void;
  stopLoading(): void;
  endPlayback(ended?: boolean): void;
  markDomPaused(reason: string): void;
  onVisibilityChange(): void;
  onAirPlayActiveChange(): void;
  isAirPlayActive(): boolean;
}

export interface ElementEventsPart {
  /** The element has reported a time above zero for this video. */
  readonly timeSeen: boolean;
  /** The element could play on another device now. */
  readonly airPlayAvailable: boolean;
  /** A new video begins. */
  reset(): void;
  listenToMediaElement(element: MediaElement, listeners: DomListenerGroup): void;
}

export interface ProgressPart {
  readonly stallDetector: StallDetector;
  checkProgress(): void;
  syncProgress(final?: boolean): void;
  rememberStart(time: number): void;
  cancelProgressCheck(): void;
  getLoadedFraction(): number;
}

export interface SeekingPart extends DisposableLike {
  readonly timeline: PlaybackTimeline | null;
  /** A new video begins: forgets the pending seek and where the last video had to end. */
  reset(): void;
  /** Makes the timeline of the current video data, in place of an older one; only under its experiment. */
  createPlaybackTimeline(): void;
  seekTo(target?: number, immediate?: boolean, delayMs?: number, useDataEnd?: boolean): void;
  completeSeek(): void;
  clearPendingSeek(): void;
  /** The element seeks, by itself or because it was told to. */
  followElementSeek(): void;
  setEndCueRange(endSeconds: number): void;
  getCurrentTime(): number;
  getDuration(): number;
  getSeekableStart(): number;
  getSeekableEnd(useDataEnd?: boolean): number;
}

export interface LivePositionPart {
  readonly readahead: LiveReadahead | null;
  /** Whether the live-head test may answer true; off while the stream is suspended. */
  peggingAllowed: boolean;
  seekToHeadOnPlaying: boolean;
  /** A new video begins: drops the readahead and the latency samples. */
  reset(): void;
  createLiveReadahead(): void;
  updateLiveReadahead(): void;
  isAtLiveHead(time?: number, forcePegging?: boolean): boolean;
  isPeggedToLive(): boolean;
  getLiveIngestionTime(): number;
  getLiveLatency(): number;
  /** Latest latency sample in seconds, 0 without one. */
  getLatestLatencySample(): number;
  /** The audio segment index that latency samples are read from. */
  followAudioIndex(index: FormatChoice['audio']['index']): void;
  /** Readahead samples, pegged state and latency samples for the current time. */
  syncProgress(): void;
  setStreamActive(active: boolean): void;
}

export interface QualityPart {
  readonly policy: QualityConstraintPolicy;
  computeQualityConstraint(): QualityConstraint;
  applyQualityConstraint(reason: QualityReason): void;
  getAvailableQualities(): VideoInfo[];
  getOptimalVideoInfo(): MediaFormat | null;
  setVideoFormat(reason: QualityReason, video: MediaFormat, audio?: MediaFormat | null): void;
  setAudioFormat(reason: QualityReason, audio: MediaFormat): void;
  getAudioTrack(): AudioTrack | null;
  getAvailableAudioTracks(): AudioTrack[];
  setAudioTrack(track: AudioTrack): void;
  onLoaderVideoFormatChange(choice: FormatChoice): void;
  onLoaderAudioFormatChange(choice: FormatChoice): void;
  onLoaderConstraint(qualityName: string): void;
}

export interface RecoveryPart {
  /** "signatureexpired" was published; the load that answers it clears the mark. */
  urlExpiryRaised: boolean;
  /** The addresses expired during a pause, which the next play reports. */
  reloadOnResume: boolean;
  /** A new video begins. */
  reset(): void;
  setPlayerError(errorCode: string, keyOrMessage?: string, detail?: string, subreason?: string): void;
  onPlaybackError(error: PlaybackError): void;
  /** Answers whether the failure was taken care of. */
  tryRestartPlayback(errorCode: string, details?: ErrorDetails): boolean;
  onStatusFail(answer: PlayerArgs): void;
  raiseUrlExpiry(): void;
  requestNewElement(): void;
  reattachResource(): void;
  onReattachRequired(): void;
}

export interface DiagnosticsPart {
  logEvent(params: Record<string, unknown>, callback?: PingCallback): void;
  getPlayerDebugInfo(full?: boolean): Record<string, unknown>;
  getStreamingStats(): StreamingStats;
  /** Bytes per second. */
  getBandwidthEstimate(): number;
  /** Latency tick, which also counts for a switch from a video to an ad while one is measured. */
  tick(name: string): void;
  logQoeValue(key: string, value: string, onceOnly?: boolean): void;
  logRebufferReason(reason: string): void;
  logSeekReason(reason: string): void;
  recordRebufferEvent(eventName: string): void;
  flushRebufferRecords(): void;
}

export interface InfoRequestsPart {
  requestVideoInfo(): void;
  requestManifest(): void;
}

/** What the application gives to each of its players. */
export interface PlayerHost {
  readonly config: PlayerConfig;
  readonly csiTimer: PlayerCsiTimer;
  readonly visibility: PlayerVisibility;
  readonly sizeSource: PlayerSizeSource;
  /** The page-visibility number of the statistics. */
  getVisibilityNumber(): number;
  /** Gets "crn_" and the namespace for an entered cue range, "crx_" and the namespace for a left one. */
  raiseCueRangeEvent(name: string, range: CueRange): void;
}

/** How the parts of a video player see the player and each other. */
export interface PlayerContext extends EventPublisher<VideoPlayerEvents> {
  readonly playerType: PlayerType;
  readonly host: PlayerHost;
  readonly config: PlayerConfig;
  readonly visibility: PlayerVisibility;
  readonly cueRanges: CueRangeManager;
  readonly sampler: StatsSampler;
  readonly videoData: VideoData;
  readonly mediaElement: MediaElement | null;
  readonly statsReporter: StatsPingReporter | null;
  readonly playbackRate: number;
  readonly loop: boolean;
  isPageBackground(): boolean;
  /** The page's element, where the media element stands for a real one. */
  getVideoElement(): HTMLVideoElement | null;
  raiseVideoDataChange(reason?: VideoDataChangeReason): void;

  readonly loading: LoadingPart;
  readonly playback: PlaybackStartPart;
  readonly resources: MediaResourcesPart;
  readonly loadTimeout: LoadTimeoutPart;
  readonly infoRequests: InfoRequestsPart;
  readonly states: StateChangesPart;
  readonly elementEvents: ElementEventsPart;
  readonly progress: ProgressPart;
  readonly seeking: SeekingPart;
  readonly live: LivePositionPart;
  readonly quality: QualityPart;
  readonly recovery: RecoveryPart;
  readonly diagnostics: DiagnosticsPart;
}
