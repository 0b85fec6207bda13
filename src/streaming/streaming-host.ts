import type { DecoderCapabilities } from '../media/decoder-capabilities';
import type { FormatSet } from '../media/format-set';
import type { StreamManifest } from '../media/manifest/stream-manifest';
import type { QualityConstraint } from '../media/quality-constraint';
import type { MediaTime, PlayerTime } from '../media/time-lines';
import type { BandwidthEstimator } from './bandwidth/bandwidth-estimator';

/** What streaming sees of the player around it: just the members that it reads. The real classes fit as they are. */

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
  /** Cap after repeated stalls. It outlasts the video. */
  qualityConstraint: QualityConstraint;
  /** Despite its name it says that the viewer hardly watches: the quality may be capped meanwhile. */
  userEngaged: boolean;
  readonly isMobile: boolean;
  readonly isEmbed: boolean;
  /** What the page says of the client, such as `c` (its name) and `cmodel` (its device model). */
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

  /** Follows the playback position; `initialStartSeconds` stays what was asked for. */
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

  /** Range that the host page or the settings menu asked for (reason "m"). */
  readonly userQualityConstraint: QualityConstraint;
  /** Despite its name nobody's request, but the server's cap: the quality that it chose itself (reason "u"). */
  readonly requestedQualityConstraint: QualityConstraint;
  /** Quality of the largest hardware-accelerated format (reason "c"). */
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
