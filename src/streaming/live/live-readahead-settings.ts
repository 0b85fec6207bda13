import { isTridentOrEdge } from '../../base/page/user-agent';
import { isFetchStreamingSupported } from '../requests/streamed-responses';
import type { StreamingExperiments, StreamingVideoData } from '../streaming-host';

export enum LiveMode {
  WithDvr = 1,
  WithoutDvr = 2,
  /** For the people who make the stream: they watch it with less delay than viewers. */
  Monitor = 3,
}

/** On the live stream with this id, the service tries out a shorter delay. */
export const JUMBO_CONTENT_ID = 21530001;
export const SECOND_JUMBO_CONTENT_ID = 21530000;

/** Settings for how far playback stays behind the newest part of a live stream, and how that adapts to the network. */
export class LiveReadaheadSettings {
  minReadaheadSegments = 1;
  minReadaheadSeconds = 0;
  maxReadaheadSeconds = Number.POSITIVE_INFINITY;
  /** At least this much time passes between two measurements of how much is buffered. */
  sampleIntervalMs = 0;
  /** Whether playback may stay further behind the live stream if the network is slow. */
  adaptiveReadahead = true;
  /** Playback counts as live if it is at most this many segments behind the position where live playback starts. */
  allowableDriftSegments = 2;
  liveMode = LiveMode.WithDvr;
  /**
   * Whether this player can't receive a segment while it is being made. Playback then stays one more segment behind.
   */
  impedanceMismatch = false;
  /**
   * Sent with requests for the newest live segment: for how long the server may gather data before it answers. Null
   * leaves that to the server.
   */
  nonStreamingMffaMs: number | null = null;
  /** Whether the delay adapts to how fast media loads. If not, it adapts to how much is buffered. */
  newReadaheadMethod = false;

  // The settings below are only used with `newReadaheadMethod`.
  minLoadingRatioSamples = 50;
  /** Of all samples, this many with the slowest loading are averaged. */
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

/** Experiment flags, and the setting that each replaces. A flag of 0 replaces nothing. */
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
