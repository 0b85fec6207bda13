import { isBrisaOnDravon, userAgentContains } from '../base/page/user-agent';
import type { MediaFormat } from '../media/media-format';
import { FIRST_REQUEST_SECONDS } from './requests/request-sizer';

const KIB = 1024;
const MIB = 1024 * KIB;

/** Whether this browser counts media time from the first fragment's decode time, which must therefore be 0. */
function needsZeroFirstFragmentTime(): boolean {
  return userAgentContains('xbox one') || /WebKit\/60[01]\b/.test(navigator.userAgent) || isBrisaOnDravon();
}

/**
 * All settings of one streaming loader, with their defaults. `buildLoaderPolicy` adapts them to experiments, video and
 * device. Unless a name says otherwise, sizes are bytes, rates bytes per second, and times seconds.
 */
export class LoaderPolicy {
  // How much is buffered ahead.
  videoBufferBytes = 20 * MIB;
  audioBufferBytes = 8 * MIB;
  /**
   * If the viewer has chosen a fixed quality, these limits replace `videoBufferBytes` and `audioBufferBytes`, unless
   * those are higher.
   */
  lockedVideoBufferBytes = 60 * MIB;
  lockedAudioBufferBytes = 10 * MIB;
  /**
   * How many bytes a track may request beyond the limit of its buffer. Also limits how many bytes of both tracks
   * together are requested or wait to be appended.
   */
  pendingBytesBudget = 3 * MIB;
  maxBufferSeconds = Number.POSITIVE_INFINITY;
  /**
   * If more seconds of played media than this are still buffered, the buffer ahead of playback may be longer by the
   * difference, up to `readBehindCapSeconds`. 0 turns this off.
   */
  minReadBehindSeconds = 0;
  readBehindCapSeconds = 0;
  /**
   * Limits how many seconds are buffered ahead: to this number × (best video rate + best audio rate) / usable rate. So
   * a fast network needs a shorter buffer. 0 means no limit.
   */
  readaheadBandwidthCap = 0;
  /** How many seconds may be buffered ahead right after a seek. Grows by `readaheadGrowthPerSecond`. */
  initialReadaheadSeconds = 15;
  readaheadGrowthPerSecond = 1;
  /** How many seconds of media after the start of the next ad break may be buffered. 0 means no limit. */
  postInterruptReadaheadSeconds = 0;
  /** After a stall at low quality, appends wait until more than this many seconds have arrived. 0 turns this off. */
  lowQualityAppendHorizonSeconds = 6;
  /**
   * When media is fetched again in a better format, this many seconds must still be buffered once the first answer has
   * arrived.
   */
  minUpgradeHealthSeconds = 10;
  /**
   * Whether the browser can't say which types its media source takes. That marks a weak device, whose buffers stay
   * small.
   */
  noMediaSourceTypeCheck = false;

  // Which requests are sent and how large they are.
  /** Fewer requests than this run at the same time, for audio and video together. */
  maxPendingRequests = 2;
  maxRequestsPerTrack = 1;
  stopOverlappingRequests = false;
  allowNonStreamingManifestlessPipeline = false;
  /** Seconds of media that are fetched together with a format's header. */
  audioRequestSeconds = FIRST_REQUEST_SECONDS;
  videoRequestSeconds = FIRST_REQUEST_SECONDS;
  minVideoRequestBytes = 0;
  /** Seconds of buffered media that are left as a reserve when the size of a request is computed. */
  requestPaddingSeconds = 3;
  clampWithPadding = false;
  minRequestSeconds = 2;
  maxRequestSeconds = 25;
  maxRequestBytes = 2 * MIB;
  /** After a stall at the lowest quality, each request fetches at least this many seconds of media. */
  minRequestSecondsAtLowest = 15;
  /** Share of the predicted byte rate that the size of a request is based on. */
  requestSizingMultiplier = 0.8;

  // Choice of the format.
  /** Formats above this declared byte rate are never chosen. */
  maxFormatByteRate = Number.POSITIVE_INFINITY;
  /**
   * On connections with a long delay, the loader relies on a lower byte rate: at most this number, divided by the
   * seconds until an answer begins.
   */
  latencyDiscountBytes = MIB;
  stallDiscount = 0.5;
  noBandwidthDiscount = false;
  upSwitchFactor = 1.15;
  downSwitchFactor = 1.05;
  minSecondsBetweenSwitches = 8;
  reasonReportingMigration = false;
  /** Whether the first request names lower formats, one of which a busy server may send instead. */
  peakShave = false;
  peakShaveAlwaysIncludeSd = false;

  // Trouble with requests and hosts.
  requestCheckIntervalMs = 1800;
  requestNoDataTimeoutSeconds = 5;
  secondaryProbeMissCount = 0;
  fallbacksDelayPrimaryProbes = false;
  pathProbeEnabled = true;
  pathProbeReports = false;

  // Responses that are read while they arrive.
  streamResponses = false;
  streamingDebug = false;
  restrictStreamingOnSeqlessRequests = false;
  maxHeadmForStreaming = 0;
  optimizeLengthlessMp4 = false;
  noMp4HoldbackChunk = false;
  bufferStreamedMdat = false;
  progressIncludesLatest = false;
  packetTrainResponseRate = false;
  preferServerBandwidthEstimate = false;
  storeHeadersReadable = false;
  coalesceSliceBuffers = false;
  parserBufferSeconds = 0;
  parserBufferExtraBytes = 0;
  noIncompleteParseError = false;

  // What is done to media data before it is appended.
  accurateSliceInfo = false;
  subfragmentedFmp4 = false;
  defraggedFromSubfragments = false;
  lastSliceTransition = false;
  trackAvSyncDrift = true;
  maxAvSyncDriftMs = 25;
  segmentAlignedAppends = false;
  zeroFirstFragmentTime = needsZeroFirstFragmentTime();
  skipRedundantInitSegments = false;
  webmInitSkipping = false;
  /** Whether the next rewritten timestamp is reported. Only the first one is, so this is false afterwards. */
  reportTimestampRewrite = true;
  removeFramePackingSei = false;
  rec2020MatrixCorrectionKillswitch = false;

  // Live streams.
  isLiveStream = false;
  disableNewLiveFlags = false;
  shrinkLiveTimestamps = false;
  manifestlessSynchronized = false;
  manifestlessRequestPrediction = false;
  probeLiveUsingRange = false;
  noPlaceholderRollbacks = false;
  subsegmentReadahead = false;
  subsegmentRequiresWhitelist = false;
  frameAccurateSeeks = false;
  subsegmentTargetBufferHealth = 0;
  subsegmentTimeoutSeconds = 0;
  subsegmentMinBufferHealth = 0;
  subsegmentMinBufferHealthOnTimeout = 0;
  subsegmentMinLoadSpeed = 0;
  subsegmentLoadSpeedCheckInterval = 0;
  subsegmentSeekLatencyFudge = 0;
  subsegmentMffa = false;

  // Switches of the loader itself.
  disableNonContiguous = false;
  disableAudioAppendCap = false;
  appendInitWhilePaused = false;
  reattachOnStuck = false;
  adaptationFix = false;
  useMediaSourceView = false;
  /** Seconds by which the media element's times are higher than the player's. */
  viewOffset = 0;
  loaderUseAsync = false;
  killswitchMetadataEvents = false;

  // What is reported.
  logQuotaExceeded = false;
  logTimestampOffset = false;
  logRequestStats = false;
  detailedRequestTiming = false;

  limitsRaisedAbove1080p = false;
  limitsRaisedAbove2160p = false;

  /**
   * Raises the limits to suit this format, the best one that may play. They stay raised if only lower ones may play
   * later.
   */
  raiseLimitsForFormat(format: MediaFormat): void {
    const height = format.video?.qualityHeight ?? 0;
    if (height > 1080 && !this.limitsRaisedAbove1080p) {
      this.videoBufferBytes = 35 * MIB;
      this.audioBufferBytes = 5 * MIB;
      this.pendingBytesBudget = 10 * MIB;
      this.maxRequestBytes = 4 * MIB;
      this.limitsRaisedAbove1080p = true;
    }
    if (height > 2160 && !this.limitsRaisedAbove2160p) {
      this.videoBufferBytes = 100 * MIB;
      this.maxFormatByteRate = 12.5 * MIB;
      this.limitsRaisedAbove2160p = true;
    }
    this.latencyDiscountBytes = Math.max(64 * KIB, Math.min(this.maxRequestBytes, 5 * format.byteRate));
  }
}
