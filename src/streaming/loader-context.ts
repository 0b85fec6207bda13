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
import type { PictureKind } from './quality/picture-kind';
import type { HostStatsMap } from './requests/host-stats';
import type { RequestSizer } from './requests/request-sizer';
import type { SegmentRequest } from './requests/segment-request';
import type { ResolvablePromise } from './resolvable-promise';

export type LoaderEvents = {
  videoformatchange: [choice: FormatChoice];
  /** The viewer has picked another audio track. */
  audioformatchange: [choice: FormatChoice];
  /** The init segment that a source buffer now uses. */
  initsegment: [data: Uint8Array];
  /** Loading has failed. If the error is fatal, the loader is disposed. */
  error: [error: PlaybackError];
  /** A value for the playback statistics. With `once`, only the first value of a key is reported. */
  ctmp: [key: string, value: string, once: boolean];
  /**
   * The player must seek to `time`. Infinity means the newest part of a live stream, the live head. With
   * `mayReachHead`, `time` may be closer to the live head than normal playback.
   */
  seekplayerrequired: [time: MediaTime, mayReachHead?: boolean];
  /** The media element alone must seek a little ahead: browsers show a replaced picture only after a seek. */
  seekelementrequired: [];
  /** Playback reaches a hole that stays empty. The player must move the media element over it. */
  holeahead: [hole: MediaSpan];
  /** Playback has long been waiting for new media of a live stream: the broadcast may be over. */
  livesilence: [];
  /** The player must create a new media source. */
  reattachrequired: [];
  /** Init segment and index of a stream have arrived. */
  metadata: [representation: Representation];
  /** The server sent another video quality than was asked for. */
  constraint: [qualityName: string];
  /** The first media timestamp, in the stream's own time. From now on the loader's `timestampOffset` is known. */
  timestamp: [seconds: number];
};

/** Knows where in the video something happens, such as an ad break. */
export interface AdCueSource {
  /** `start` is in milliseconds of the player's time. */
  getCueRanges(): readonly { readonly namespace: string; readonly start: number }[];
  toMediaTime(time: PlayerTime): MediaTime;
}

/** In seconds, about two frames. Added to a time to get safely past the boundary between two segments or ranges. */
export const FRAME_STEP = 2 / 24;

/** Elements may round a seek time by up to this many seconds. */
export const ROUNDING_SECONDS = 0.001;

/**
 * The members of a streaming loader that its parts use. Unless a name says otherwise, times are seconds on the media
 * element's time line.
 */
export interface LoaderContext extends EventPublisher<LoaderEvents> {
  readonly bandwidthEstimator: BandwidthEstimator;
  readonly policy: LoaderPolicy;
  readonly manifest: StreamManifest;
  readonly formatSet: FormatSet;
  readonly cueRangeManager: AdCueSource | null;
  readonly requestSizer: RequestSizer;
  readonly formatSelector: FormatSelector;
  readonly picture: PictureKind;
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
  /** True until the element shows the first picture after the start or the last seek. */
  awaitsPicture: boolean;
  /** In milliseconds, as returned by `nowMs`. */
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
  headAdvance: number;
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
