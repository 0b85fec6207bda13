import { isTridentOrEdge } from '../../base/page/user-agent';
import { isFetchStreamingSupported } from '../requests/streamed-responses';
import type { StreamingExperiments, StreamingVideoData } from '../streaming-host';

export enum LiveMode {
  WithDvr = 1,
  WithoutDvr = 2,
  /** For the makers of the stream: shows it as it comes in. */
  Monitor = 3,
}

/** The live stream with this id tries out another distance to the live head. */
export const JUMBO_CONTENT_ID = 21530001;
export const SECOND_JUMBO_CONTENT_ID = 21530000;

/** Settings for how far playback stays behind the live head, and how that adapts to the network. */
export class LiveReadaheadSettings {
  minReadaheadSegments = 1;
  minReadaheadSeconds = 0;
  maxReadaheadSeconds = Number.POSITIVE_INFINITY;
  /** Minimum time between two samples of how much is buffered. */
  sampleIntervalMs = 0;
  /** Whether the readahead may grow. */
  adaptiveReadahead = true;
  /** Playback still counts as live up to this many segments behind the playable live edge. */
  allowableDriftSegments = 2;
  liveMode = LiveMode.WithDvr;
  /** Whether this player can't receive a segment while it is being made. It then stays one more segment behind. */
  impedanceMismatch = false;
  /**
   * How long the server may wait for a fragment before it answers a request for the live head. Null leaves that to the
   * server.
   */
  nonStreamingMffaMs: number | null = null;
  /** Whether the readahead adapts to how fast media loads, instead of how much is buffered. */
  newReadaheadMethod = false;

  // For `newReadaheadMethod`:
  minLoadingRatioSamples = 50;
  /** This many of the smallest samples are averaged. */
  averagedLoadingRatioSamples = 10;
  loadingRatioTimespanMs = 30_000;
  loadingRatioAdjustFactor = 0.9;
  baseReadaheadSegments = 3;
  extendDelta = 2;
  shortenDelta = 2;
}

type NumericSetting = {
  [K in keyof LiveReadaheadSettings]: LiveReadaheadSettings[K] extends number ? K : never;
}[keyof LiveReadaheadSettings];

/** Each flag replaces its setting, unless it is 0. */
const NUMERIC_FLAGS: readonly (readonly [flag: string, setting: NumericSetting])[] = [
  ['html5_minimum_readahead_seconds', 'minReadaheadSeconds'],
  ['html5_maximum_readahead_seconds', 'maxReadaheadSeconds'],
  ['html5_allowable_liveness_drift_chunks', 'allowableDriftSegments'],
  ['html5_readahead_ratelimit', 'sampleIntervalMs'],
  ['html5_adaptive_readahead_loading_ratio_samples_minimum_amount', 'minLoadingRatioSamples'],
  ['html5_adaptive_readahead_loading_ratio_samples_average_amount', 'averagedLoadingRatioSamples'],
  ['html5_adaptive_readahead_loading_ratio_sample_timespan_duration', 'loadingRatioTimespanMs'],
  ['html5_adaptive_readahead_loading_ratio_adjust_factor', 'loadingRatioAdjustFactor'],
  ['html5_adaptive_readahead_size_shorten_delta', 'shortenDelta'],
  ['html5_adaptive_readahead_size_extend_delta', 'extendDelta'],
];

export function buildLiveReadaheadSettings(
  videoData: StreamingVideoData,
  experiments: StreamingExperiments,
): LiveReadaheadSettings {
  const settings = new LiveReadaheadSettings();
  const isUltraLow = videoData.latencyClass === 'ULTRALOW';
  const isJumbo = videoData.liveExperimentalContentId === JUMBO_CONTENT_ID;
  if (isUltraLow) {
    settings.adaptiveReadahead = false;
    settings.baseReadaheadSegments = 2;
    settings.extendDelta = 0;
  }
  settings.liveMode = getLiveMode(videoData);
  if (hasImpedanceMismatch(videoData, experiments)) {
    settings.impedanceMismatch = true;
    settings.minReadaheadSegments = 2;
    if (isJumbo) settings.nonStreamingMffaMs = experiments.getNumber('html5_jumbo_ull_nonstreaming_mffa_ms') || null;
  }
  if (isTridentOrEdge()) {
    settings.minReadaheadSeconds = experiments.getNumber('html5_platform_minimum_readahead_seconds') || 3;
  }
  for (const [flag, setting] of NUMERIC_FLAGS) settings[setting] = experiments.getNumber(flag) || settings[setting];
  if (experiments.isEnabled('html5_force_adaptive_readahead')) settings.adaptiveReadahead = true;
  settings.newReadaheadMethod = experiments.isEnabled('html5_adaptive_readahead_enable_new_method');
  if (isJumbo) settings.allowableDriftSegments = (settings.allowableDriftSegments + 1) / 5;
  return settings;
}

function getLiveMode(videoData: StreamingVideoData): LiveMode {
  if (videoData.isLiveMonitor) return LiveMode.Monitor;
  return videoData.isLiveWithoutDvr() ? LiveMode.WithoutDvr : LiveMode.WithDvr;
}

function hasImpedanceMismatch(videoData: StreamingVideoData, experiments: StreamingExperiments): boolean {
  const isUltraLow = videoData.latencyClass === 'ULTRALOW';
  const isWatched =
    experiments.isEnabled('html5_live_no_streaming_impedance_mismatch') ||
    (isUltraLow && experiments.isEnabled('html5_ull_no_streaming_impedance_mismatch')) ||
    videoData.liveExperimentalContentId === JUMBO_CONTENT_ID;
  if (!isWatched || !videoData.isManifestless()) return false;
  const canStream = videoData.canParseIncrementally(experiments) && isFetchStreamingSupported();
  return (videoData.hasSubfragmentedFmp4 && !canStream) || videoData.defraggedFromSubfragments;
}
