import type { EventPublisher } from '../base/events/event-publisher';
import type { ErrorDetails, PlaybackError } from '../base/logging/error-with-details';
import type { OneShotTimer } from '../base/timing/timers';
import type { FormatSet } from '../media/format-set';
import type { StreamManifest } from '../media/manifest/stream-manifest';
import type { MediaSourceWrapper } from '../media/media-source';
import type { Representation } from '../media/representations/representation';
import type { MediaSourceBuffer } from '../media/source-buffers';
import type { MediaTime, PlayerTime } from '../media/time-lines';
import type { BandwidthEstimator } from './bandwidth/bandwidth-estimator';
import type { EwmaEstimator } from './bandwidth/ewma-estimator';
import type { MediaSpan } from './buffers/media-changes';
import type { StreamTrack } from './buffers/stream-track';
import type { HeadArrivalPredictor } from './live/head-arrival-predictor';
import type { SubsegmentReadahead } from './live/subsegment-readahead';
import type { LoaderPolicy } from './loader-policy';
import type { FormatChoice, FormatSelector } from './quality/format-selector';
import type { HostStatsMap } from './requests/host-stats';
import type { RequestSizer } from './requests/request-sizer';
import type { SegmentRequest } from './requests/segment-request';
import type { ResolvablePromise } from './resolvable-promise';

export type LoaderEvents = {
  videoformatchange: [choice: FormatChoice];
  /** Raised through the loader by the player when the viewer picks another audio track. */
  audioformatchange: [choice: FormatChoice];
  /** The init segment that a source buffer now works with. */
  initsegment: [data: Uint8Array];
  /** After a fatal one the loader is disposed. */
  error: [error: PlaybackError];
  /** A value for the playback statistics; with `once` only the first of its key counts. */
  ctmp: [key: string, value: string, once: boolean];
  /** The player must seek; Infinity is the live head. `mayReachHead` allows a target beyond the playable live edge. */
  seekplayerrequired: [time: MediaTime, mayReachHead?: boolean];
  /** The media element alone must seek, a little on: only then it shows what has replaced the picture that it plays. */
  seekelementrequired: [];
  /** Playback comes to where media is missing for good. The media element alone has to be taken over the hole. */
  holeahead: [hole: MediaSpan];
  /** Nothing has come for long after the newest media of a live stream: it may be over. */
  livesilence: [];
  /** The media source must be built anew. */
  reattachrequired: [];
  /** Init segment and index of a stream have arrived. */
  metadata: [representation: Representation];
  /** The server sent another video quality than was asked for. */
  constraint: [qualityName: string];
  /** The first media timestamp, as the stream counts. By now it is known how much lower its media plays. */
  timestamp: [seconds: number];
};

/** Tells where the ad breaks are. */
export interface AdCueSource {
  /** In milliseconds, as the player counts. */
  getCueRanges(): readonly { readonly namespace: string; readonly start: number }[];
  toMediaTime(time: PlayerTime): MediaTime;
}

/** Added to a time to look just past a boundary, in seconds. */
export const FRAME_STEP = 2 / 24;

/** Elements round the times that they are given. */
export const ROUNDING_SECONDS = 0.001;

/** How the parts of a streaming loader see it. Times are seconds unless told, counted as the media element does. */
export interface LoaderContext extends EventPublisher<LoaderEvents> {
  readonly bandwidthEstimator: BandwidthEstimator;
  readonly policy: LoaderPolicy;
  readonly manifest: StreamManifest;
  readonly formatSet: FormatSet;
  readonly cueRangeManager: AdCueSource | null;
  readonly requestSizer: RequestSizer;
  readonly formatSelector: FormatSelector;
  readonly hostStats: HostStatsMap;
  readonly headLagEstimator: EwmaEstimator;
  readonly subsegmentController: SubsegmentReadahead | null;
  readonly requestPredictor: HeadArrivalPredictor | null;

  readonly pumpSoonTimer: OneShotTimer;
  readonly pumpSecondTimer: OneShotTimer;
  readonly readaheadCheckTimer: OneShotTimer;
  readonly watchdogTimer: OneShotTimer;

  readonly videoTrack: StreamTrack;
  readonly audioTrack: StreamTrack;
  readonly mediaSource: MediaSourceWrapper | null;

  currentTime: MediaTime;
  seeking: boolean;
  /** The element has still to show the picture of the place where playback begins or was sent to. */
  awaitsPicture: boolean;
  /** Milliseconds of the clock. */
  lastSeekTime: number;
  readonly paused: boolean;
  readonly suspended: boolean;
  rebuffered: boolean;
  mediaSourceDuration: number;
  pathProbeUrl: string;
  firstVideoAppendTime: number;
  firstAudioAppendTime: number;
  firstVideoResponseUrl: string;
  firstAudioResponseUrl: string;
  videoHostLabel: string;
  headReadaheadSegments: number;
  headMffaMs: number;
  syncSeekPending: boolean;
  pendingHeadSeek: ResolvablePromise<number> | null;

  getOtherTrack(track: StreamTrack): StreamTrack;
  getSourceBuffer(track: StreamTrack): MediaSourceBuffer | null;
  pumpLoader(): void;
  onRequestStateChange(request: SegmentRequest): void;
  clearTracks(): void;
  detachIfMediaSourceClosed(): void;
  publishVideoFormatChange(choice: FormatChoice): void;
  publishDiagnostic(key: string, value: string, once?: boolean): void;
  recordTick(name: string, navigationOffsetMs?: number): void;
  raiseLoaderError(fatal: boolean, errorCode: string, details: ErrorDetails): void;
}
