import type { DecoderCapabilities } from '../media/decoder-capabilities';
import type { FormatSet } from '../media/format-set';
import type { StreamManifest } from '../media/manifest/stream-manifest';
import type { QualityConstraint } from '../media/quality-constraint';
import type { MediaTime, PlayerTime } from '../media/time-lines';
import type { BandwidthEstimator } from './bandwidth/bandwidth-estimator';

/** The members of the player that streaming uses. The player's real classes have them all. */

export interface StreamingExperiments {
  isEnabled(name: string): boolean;
  getNumber(name: string): number;
  getString(name: string): string;
}

export interface StreamingPlayerConfig {
  readonly experiments: StreamingExperiments;
  readonly decoderCapabilities: DecoderCapabilities;
  /** The bandwidth estimator that all playbacks of the player share. */
  readonly schedule: BandwidthEstimator;
  /** Limits the quality after repeated stalls, also for the player's next videos. */
  qualityConstraint: QualityConstraint;
  /** Whether the viewer hardly watches, so that the quality may be reduced. */
  hasLowEngagement: boolean;
  readonly isMobile: boolean;
  readonly isEmbed: boolean;
  /** What the page reports about the client, such as `c` (its name) and `cmodel` (its device model). */
  readonly clientInfo: Readonly<Record<string, string | undefined>>;
  readonly playerStyle: string | null;
  readonly videoContainerSize: { width: number; height: number } | null;

  isTvClient(): boolean;
  isEmbeddedPage(): boolean;
  isWatchPagePlayer(): boolean;
  isFullscreenOnlyDevice(): boolean;
}

export type LatencyClass = 'UNKNOWN' | 'NORMAL' | 'LOW' | 'ULTRALOW';

export interface StreamingVideoData {
  readonly clientPlaybackNonce: string;
  readonly manifest?: StreamManifest | null;
  readonly formatSet: FormatSet | null;
  readonly probeUrl?: string | null;
  readonly ctrlValue?: string | null;
  readonly highResLogging: boolean;

  /** Where playback starts. A seek before that changes this value, but not `initialStartSeconds`. */
  readonly startSeconds: PlayerTime;
  readonly initialStartSeconds: number;
  readonly playbackStarted: boolean;
  readonly isLivePlayback: boolean;
  readonly isLiveDvr: boolean;
  readonly isLiveMonitor: boolean;
  readonly isLowLatencyLiveStream: boolean;
  readonly latencyClass: LatencyClass;
  readonly liveChunkReadahead: number;
  readonly liveExperimentalContentId: number;
  readonly hasSubfragmentedFmp4: boolean;
  readonly defraggedFromSubfragments: boolean;

  /** Range of qualities that the host page or the settings menu has set (reason "m"). */
  readonly userQualityConstraint: QualityConstraint;
  /** The limit that the server has set (reason "u"). */
  readonly serverQualityConstraint: QualityConstraint;
  /** Quality of the largest format that the device decodes in hardware (reason "c"). */
  readonly acceleratedQualityCap: QualityConstraint;

  isAd(): boolean;
  isManifestless(): boolean;
  isSeekable(): boolean;
  isLiveWithDvr(): boolean;
  isLiveWithoutDvr(): boolean;
  getSeekableStart(): MediaTime;
  getDuration(): MediaTime;
  hasMeshStream(): boolean;
  hasLeftRightStereoStream(): boolean;
  canUseStreamingResponses(experiments: StreamingExperiments): boolean;
  canParseIncrementally(experiments: StreamingExperiments): boolean;
}
