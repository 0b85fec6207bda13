/*
 * Turns experiment flags, browser, device, video and viewer settings into the limits and switches
 * that the loader works with. A new policy starts with its class defaults and passes through a
 * chain of steps that change it in place, so where two steps set the same field, the later one
 * wins. Plain flags are copied first and the overriding numbers are applied last. One step leaves
 * the policy alone and instead changes the bandwidth estimator, which outlives the video.
 */
import {
  isBrisaBrowser,
  isFirefox,
  isGecko,
  isPlayStation3,
  isTridentOrEdge,
  isWebKit600OrLater,
  userAgentContains,
} from '../base/page/user-agent';
import { getPreferredQuality } from '../base/storage/player-settings';
import { getViewOffset } from '../media/element/shifted-element';
import { hasMediaSourceTypeCheck } from '../media/mime-support';
import { LoaderPolicy } from './loader-policy';
import type { StreamingExperiments, StreamingPlayerConfig, StreamingVideoData } from './streaming-host';

const KIB = 1024;
const MIB = 1024 * KIB;
/**
 * Names the policy fields whose type is assignable to `T`. With it, the compiler rejects a number
 * field in the table of switches, and the loops below can assign through a variable field name.
 */
type FieldOfType<T> = { [K in keyof LoaderPolicy]: LoaderPolicy[K] extends T ? K : never }[keyof LoaderPolicy];

/** Switches of the policy, each with the experiment flag that sets it. */
const switchFlags: readonly [field: FieldOfType<boolean>, flag: string][] = [
  ['stopOverlappingRequests', 'html5_stop_overlapping_requests'],
  ['appendInitWhilePaused', 'html5_append_init_while_paused'],
  ['disableAudioAppendCap', 'html5_disable_audio_append_cap'],
  ['disableNonContiguous', 'html5_disable_non_contiguous'],
  ['logQuotaExceeded', 'html5_log_quota_exceeded'],
  ['optimizeLengthlessMp4', 'html5_streaming_xhr_optimize_lengthless_mp4'],
  ['peakShave', 'html5_peak_shave'],
  ['peakShaveAlwaysIncludeSd', 'html5_peak_shave_always_include_sd'],
  ['restrictStreamingOnSeqlessRequests', 'html5_restrict_streaming_xhr_on_sqless_requests'],
  ['allowNonStreamingManifestlessPipeline', 'html5_pipeline_manifestless_allow_nonstreaming'],
  ['preferServerBandwidthEstimate', 'html5_prefer_server_bwe3'],
  ['probeLiveUsingRange', 'html5_probe_live_using_range'],
  ['bufferStreamedMdat', 'html5_streaming_xhr_buffer_mdat'],
  ['noMp4HoldbackChunk', 'html5_streaming_xhr_no_mp4_holdback_chunk'],
  ['lastSliceTransition', 'html5_last_slice_transition'],
  ['noIncompleteParseError', 'html5_disable_incomplete_incremental_parse_error'],
  ['storeHeadersReadable', 'html5_store_headers_readable'],
  ['coalesceSliceBuffers', 'html5_incremental_parser_coalesce_slice_buffers'],
  ['progressIncludesLatest', 'html5_streaming_xhr_progress_includes_latest'],
  ['packetTrainResponseRate', 'html5_enable_packet_train_response_rate'],
  ['fallbacksDelayPrimaryProbes', 'html5_fallbacks_delay_primary_probes'],
  ['reasonReportingMigration', 'html5_reason_reporting_migration'],
  ['noPlaceholderRollbacks', 'html5_no_placeholder_rollbacks'],
  ['subsegmentMffa', 'html5_subsegment_readahead_enable_mffa'],
  ['frameAccurateSeeks', 'html5_platform_whitelisted_for_frame_accurate_seeks'],
  ['subsegmentRequiresWhitelist', 'html5_subsegment_readahead_require_whitelist'],
  ['reattachOnStuck', 'html5_reattach_on_stuck'],
  ['manifestlessRequestPrediction', 'html5_manifestless_request_prediction'],
  ['webmInitSkipping', 'html5_webm_init_skipping'],
  ['adaptationFix', 'html5_adaptation_fix'],
  ['clampWithPadding', 'html5_request_size_clamp_with_padding'],
  ['logTimestampOffset', 'html5_log_timestamp_offset'],
  ['useMediaSourceView', 'html5_use_media_source_view'],
  ['disableNewLiveFlags', 'html5_disable_new_live_flags'],
  ['loaderUseAsync', 'html5_loader_use_async'],
  ['killswitchMetadataEvents', 'killswitch_metadata_events'],
  ['rec2020MatrixCorrectionKillswitch', 'html5_rec_2020_matrix_correction_killswitch'],
];

/** Numbers of the policy that are set to the value of their experiment flag. If the flag is absent, that is 0. */
const numberFlags: readonly [field: FieldOfType<number>, flag: string][] = [
  ['readBehindCapSeconds', 'html5_min_readbehind_cap_secs'],
  ['readaheadBandwidthCap', 'html5_max_readahead_bandwidth_cap'],
  ['postInterruptReadaheadSeconds', 'html5_post_interrupt_readahead'],
  ['subsegmentTargetBufferHealth', 'html5_subsegment_readahead_target_buffer_health_secs'],
  ['subsegmentTimeoutSeconds', 'html5_subsegment_readahead_timeout_secs'],
  ['subsegmentMinBufferHealth', 'html5_subsegment_readahead_min_buffer_health_secs'],
  ['subsegmentMinBufferHealthOnTimeout', 'html5_subsegment_readahead_min_buffer_health_secs_on_timeout'],
  ['subsegmentMinLoadSpeed', 'html5_subsegment_readahead_min_load_speed'],
  ['subsegmentLoadSpeedCheckInterval', 'html5_subsegment_readahead_load_speed_check_interval'],
  ['subsegmentSeekLatencyFudge', 'html5_subsegment_readahead_seek_latency_fudge'],
  ['maxHeadmForStreaming', 'html5_max_headm_for_streaming_xhr'],
  ['parserBufferSeconds', 'html5_incremental_parser_buffer_duration_secs'],
  ['parserBufferExtraBytes', 'html5_incremental_parser_buffer_extra_bytes'],
  ['secondaryProbeMissCount', 'html5_probe_secondary_during_timeout_miss_count'],
];

/**
 * Numbers of the policy that keep their value unless their experiment flag is set. Applied last, so these flags
 * override everything else.
 */
const overridingFlags: readonly [field: FieldOfType<number>, flag: string][] = [
  ['readaheadGrowthPerSecond', 'html5_throttle_rate'],
  ['maxAvSyncDriftMs', 'html5_max_av_sync_drift'],
  ['minSecondsBetweenSwitches', 'html5_min_secs_between_format_selections'],
  ['requestPaddingSeconds', 'html5_request_size_padding_secs'],
  ['requestSizingMultiplier', 'html5_request_sizing_multiplier'],
  ['maxBufferSeconds', 'html5_max_buffer_duration'],
  ['minUpgradeHealthSeconds', 'html5_min_upgrade_health'],
  ['maxRequestSeconds', 'html5_request_size_max_secs'],
];

/** Makes the policy of one video on this device. Also adapts the shared bandwidth estimator to the video. */
export function buildLoaderPolicy(config: StreamingPlayerConfig, videoData: StreamingVideoData): LoaderPolicy {
  const policy = new LoaderPolicy();
  // Has to come first: it writes its fields even if a flag is absent, so it would reset what the
  // other steps turn on, such as `manifestlessRequestPrediction`. `fitToLive` also reads
  // `disableNewLiveFlags`, which is set here.
  copyFlags(policy, config);
  fitToBrowser(policy, config);
  // Comes after the browser step so that the 8 MiB of a TV replace the 40 MiB that Gecko gets for
  // locked video.
  fitToDevice(policy, config);
  fitToVideo(policy, config.experiments, videoData);
  fitToStreaming(policy, config.experiments, videoData);
  fitToLive(policy, config.experiments, videoData);
  fitEstimator(config, videoData);
  fitToPreferences(policy, config);
  // An absent flag reads as 0 and keeps the field, which also means that a flag can't set 0 here.
  // On a TV, `html5_request_size_max_secs` of 20 replaces the limit of 15; without the flag, 15
  // stays.
  for (const [field, flag] of overridingFlags) policy[field] = config.experiments.getNumber(flag) || policy[field];
  return policy;
}

function copyFlags(policy: LoaderPolicy, config: StreamingPlayerConfig): void {
  const { experiments, schedule } = config;
  // An absent flag writes false or 0 over the class default, so a default other than that has no
  // effect for the fields in these two tables.
  for (const [field, flag] of switchFlags) policy[field] = experiments.isEnabled(flag);
  for (const [field, flag] of numberFlags) policy[field] = experiments.getNumber(flag);
  policy.minReadBehindSeconds = experiments.getNumber(
    config.isTvClient() ? 'tvhtml5_min_readbehind_secs' : 'html5_min_readbehind_secs',
  );
  // The flag counts in KiB: 64 becomes 65,536 bytes.
  policy.minVideoRequestBytes = KIB * experiments.getNumber('html5_video_tbd_min_kb');
  policy.viewOffset = getViewOffset(experiments);
  policy.streamingDebug = experiments.isEnabled('html5_streaming_debug');
  policy.streamResponses = policy.streamingDebug || experiments.isEnabled('html5_streaming_xhr');
  // If no bandwidth was measured yet, fewer seconds than usual are loaded ahead at first.
  if (schedule.getByteRateEstimate() === schedule.policy.defaultByteRate) policy.initialReadaheadSeconds = 10;
}

/**
 * The checks don't exclude each other, so one browser can get several of these settings. The
 * values are provisional: a TV gets a smaller locked buffer later, and a flag can replace the 240
 * seconds.
 */
function fitToBrowser(policy: LoaderPolicy, { experiments }: StreamingPlayerConfig): void {
  if (isWebKit600OrLater()) policy.segmentAlignedAppends = true;
  if (isTridentOrEdge()) policy.maxBufferSeconds = 240;
  if (isGecko()) policy.lockedVideoBufferBytes = 40 * MIB;
  // Skipping is on by default here, and the flag turns it off. A weak device gets it later
  // regardless of the flag.
  if (isFirefox() && !experiments.isEnabled('html5_disable_firefox_init_skipping')) {
    policy.skipRedundantInitSegments = true;
  }
}

function fitToDevice(policy: LoaderPolicy, config: StreamingPlayerConfig): void {
  policy.noMediaSourceTypeCheck = !hasMediaSourceTypeCheck();
  // A browser without the type check gets the same limits as a TV. The two branches exclude each
  // other, so a TV client that also counts as mobile has its switch factors scaled by 1.1, not by
  // 1.3.
  if (config.isTvClient() || policy.noMediaSourceTypeCheck) limitForWeakDevice(policy);
  else if (config.isMobile) scaleSwitchFactors(policy, 1.3);

  if (!isBrisaBrowser() || !userAgentContains('bdkey')) return;
  // These sizes replace the 8 MiB and 512 KiB that a weak device was given just before. The locked
  // sizes stay as they are.
  policy.videoBufferBytes = 20 * MIB;
  policy.audioBufferBytes = 1.5 * MIB;
  if (config.clientInfo.cmodel !== 'BEAMDOCK/PILCHET') return;
  // In bits, this is 6.5 Mbit/s. It replaces the limit for weak devices, just as the 2 MiB below
  // replace their 1 MiB per request.
  policy.maxFormatByteRate = 812_500;
  policy.requestCheckIntervalMs = 1000;
  policy.videoRequestSeconds = 5;
  policy.maxRequestBytes = 2 * MIB;
}

function limitForWeakDevice(policy: LoaderPolicy): void {
  policy.videoBufferBytes = policy.lockedVideoBufferBytes = 8 * MIB;
  policy.audioBufferBytes = policy.lockedAudioBufferBytes = 512 * KIB;
  // Equals two requests of the maximum size set below.
  policy.pendingBytesBudget = 2 * MIB;
  policy.audioRequestSeconds = 5;
  policy.maxRequestBytes = MIB;
  policy.minRequestSeconds = 1.5;
  policy.maxRequestSeconds = 15;
  policy.pathProbeEnabled = false;
  // In bits per second, these are 6 * 1024 * 1024 and 35 * 1024 * 1024. `fitToPreferences` lifts
  // the limit if the browser checks bitrates itself.
  policy.maxFormatByteRate = isPlayStation3() ? 786_432 : 4_587_520;
  policy.skipRedundantInitSegments = true;
  scaleSwitchFactors(policy, 1.1);
}

/**
 * Multiplies the current values, so calls add up: a TV (1.1) whose viewer chose a quality with a
 * reduction of 0.2 (0.8) ends at 0.88 times the defaults. Calling a step twice would therefore
 * change the result.
 */
function scaleSwitchFactors(policy: LoaderPolicy, factor: number): void {
  policy.upSwitchFactor *= factor;
  policy.downSwitchFactor *= factor;
}

function fitToVideo(policy: LoaderPolicy, experiments: StreamingExperiments, videoData: StreamingVideoData): void {
  // A frame packing message in the video stream describes how the two views of a stereo picture
  // share a frame. It is removed just for stereo or mesh videos on Windows, unless the flag
  // forbids it.
  policy.removeFramePackingSei =
    !experiments.isEnabled('disable_fpa_sei_removal') &&
    userAgentContains('windows nt') &&
    (videoData.hasLeftRightStereoStream() || videoData.hasMeshStream());
  if (videoData.isAd()) policy.lowQualityAppendHorizonSeconds = policy.minRequestSecondsAtLowest = 0;

  const nonce = videoData.clientPlaybackNonce;
  policy.logRequestStats = videoData.highResLogging;
  // Without the flag, the nonce picks a sample: one that starts with "rqa" is in, one with "rqg"
  // is not. Either way, detailed timing requires high-resolution logging.
  policy.detailedRequestTiming =
    policy.logRequestStats && (/^rq[a-f]/.test(nonce) || experiments.isEnabled('html5_high_res_logging'));
  policy.pathProbeReports = nonce.startsWith('pp');
}

function fitToStreaming(policy: LoaderPolicy, experiments: StreamingExperiments, videoData: StreamingVideoData): void {
  const { latencyClass } = videoData;
  const isManifestless = videoData.isManifestless();
  // This and the next line can turn a switch on but not off, so what `copyFlags` enabled stays
  // enabled.
  if (videoData.canUseStreamingResponses(experiments)) policy.streamingDebug = true;
  if (videoData.canParseIncrementally(experiments)) policy.streamResponses = true;
  policy.subsegmentReadahead =
    experiments.isEnabled('html5_enable_subsegment_readahead_v3') ||
    (latencyClass === 'ULTRALOW' && experiments.isEnabled('html5_ultra_low_latency_subsegment_readahead'));
  // Reads `subsegmentReadahead`, so it must follow the assignment above.
  policy.accurateSliceInfo =
    isManifestless && (policy.subsegmentReadahead || experiments.isEnabled('html5_manifestless_accurate_sliceinfo'));
  // For videos with a manifest, the fields below keep their earlier values.
  if (!isManifestless) return;

  policy.noBandwidthDiscount = true;
  policy.trackAvSyncDrift = false;
  policy.shrinkLiveTimestamps = experiments.isEnabled('html5_shrink_live_timestamps');
  // Shrinking the timestamps implies synchronization, even if the second flag is off.
  policy.manifestlessSynchronized =
    policy.shrinkLiveTimestamps || experiments.isEnabled('html5_manifestless_synchronized');
  // The flag can take the pipeline from LOW streams, but ULTRALOW ones keep it.
  const pipelinesLowLatency = latencyClass === 'LOW' && !experiments.isEnabled('html5_disable_low_pipeline');
  if (latencyClass === 'ULTRALOW' || pipelinesLowLatency) {
    // Two requests for each of the two tracks, audio and video, make up the four pending ones.
    policy.maxRequestsPerTrack = 2;
    policy.maxPendingRequests = 4;
  }
  policy.subfragmentedFmp4 = videoData.hasSubfragmentedFmp4;
  policy.defraggedFromSubfragments = videoData.defraggedFromSubfragments;
}

function fitToLive(policy: LoaderPolicy, experiments: StreamingExperiments, videoData: StreamingVideoData): void {
  const { manifest, isLivePlayback } = videoData;
  // With the flag set, the manifest decides, and a video that has no manifest yet doesn't count as
  // live.
  policy.isLiveStream = policy.disableNewLiveFlags ? !!manifest?.isLive : isLivePlayback;
  if (isLivePlayback) {
    // Without a manifest this is 0, which makes both products below 0 and leaves the defaults in
    // place.
    const segmentSeconds = manifest?.getAverageSegmentDuration() || 0;
    const timeout = segmentSeconds * experiments.getNumber('html5_live_abr_head_miss_fraction');
    // Converts to milliseconds: segments of 2 s and a fraction of 0.25 give 500.
    const checkInterval = 1000 * segmentSeconds * experiments.getNumber('html5_live_abr_repredict_fraction');
    // The minimum can shorten the timeout but not extend it. A product of 0 has to be skipped, as
    // it would otherwise win as the minimum.
    if (timeout) policy.requestNoDataTimeoutSeconds = Math.min(timeout, policy.requestNoDataTimeoutSeconds);
    if (checkInterval) policy.requestCheckIntervalMs = Math.min(checkInterval, policy.requestCheckIntervalMs);
  }

  // The service tries out other settings on two live streams.
  const contentId = videoData.liveExperimentalContentId;
  if (contentId !== 21530001 && contentId !== 21530000) return;
  policy.optimizeLengthlessMp4 = policy.manifestlessRequestPrediction = true;
  // Replaces the choice of `fitToStreaming` in both directions: on for the first stream, off for
  // the second, whatever the flags say.
  policy.subsegmentReadahead = contentId === 21530001;
  if (contentId === 21530000) return;
  policy.noPlaceholderRollbacks = true;
  const { latencyClass } = videoData;
  if (latencyClass === 'LOW') {
    // Takes the place of the general target from `copyFlags`. Streams of other latency classes
    // keep that one.
    policy.subsegmentTargetBufferHealth = experiments.getNumber('html5_jumbo_mobile_subsegment_readahead_target');
  } else if (latencyClass === 'ULTRALOW') {
    policy.subsegmentTargetBufferHealth = experiments.getNumber('html5_jumbo_ull_subsegment_readahead_target');
  }
}

/** Sets the options of the bandwidth estimator for this video. The estimator is shared by all videos of the player. */
function fitEstimator({ experiments, schedule }: StreamingPlayerConfig, videoData: StreamingVideoData): void {
  // Written for videos with a manifest too, since the 0.5 of an earlier manifestless video would
  // otherwise remain in the shared estimator.
  schedule.policy.maxWholeRequestSeconds = videoData.isManifestless() ? 0.5 : 0;
  const hasLiveWindow =
    videoData.isLivePlayback && experiments.isEnabled('html5_live_use_alternate_bandwidth_window_sizes');
  // An absent flag gives 0, and the window then falls back to the default of the estimator's
  // policy.
  const liveWindow = hasLiveWindow ? experiments.getNumber(getLiveWindowFlag(videoData)) : 0;
  // An earlier live stream may have changed the window.
  schedule.setByteRateWindow(liveWindow || schedule.policy.byteRateWindow);
}

function getLiveWindowFlag({ latencyClass, isLowLatencyLiveStream }: StreamingVideoData): string {
  // Tested first, so an ULTRALOW stream gets its own window even if it is also marked as low
  // latency.
  if (latencyClass === 'ULTRALOW') return 'html5_live_ultra_low_latency_bandwidth_window';
  return isLowLatencyLiveStream
    ? 'html5_live_low_latency_bandwidth_window'
    : 'html5_live_normal_latency_bandwidth_window';
}

/** If the viewer has chosen a quality, formats need less spare bandwidth. */
function fitToPreferences(policy: LoaderPolicy, { experiments, decoderCapabilities }: StreamingPlayerConfig): void {
  const prefersQuality = getPreferredQuality() !== 'auto';
  const reduction = prefersQuality ? experiments.getNumber('html5_sticky_reduces_discount_by') : 0;
  // The reduction is subtracted from the multiplier, not applied as a second factor: 1.2 and 0.2
  // give 1. An absent multiplier reads as 0 and has to become 1, or both factors would drop to 0
  // or below.
  scaleSwitchFactors(policy, (experiments.getNumber('html5_deadzone_multiplier') || 1) - reduction);
  if (prefersQuality) policy.stallDiscount = 0;
  // If the browser itself refuses types with too high a bitrate, the player needs no limit of its own.
  if (decoderCapabilities.isCodecAttributeHonoured('bitrate')) policy.maxFormatByteRate = Number.POSITIVE_INFINITY;
}
