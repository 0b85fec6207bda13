import { isBrisaOnDravon, userAgentContains } from '../base/page/user-agent';
import type { MediaFormat } from '../media/media-format';
import { FIRST_REQUEST_SECONDS } from './requests/request-sizer';

const KIB = 1024;
const MIB = 1024 * KIB;

/** These browsers count media time from the first fragment's decode time, so that must be 0. */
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
  /** Limits if the viewer has chosen a fixed quality. */
  lockedVideoBufferBytes = 60 * MIB;
  lockedAudioBufferBytes = 10 * MIB;
  /** Bytes that may be fetched beyond what can be appended. Also limits what both tracks together hold unappended. */
  pendingBytesBudget = 3 * MIB;
  maxBufferSeconds = Number.POSITIVE_INFINITY;
  /**
   * If more played media than this is still buffered, the readahead grows by the difference, up to
   * `readBehindCapSeconds`. 0 is off.
   */
  minReadBehindSeconds = 0;
  readBehindCapSeconds = 0;
  /** Limits the readahead to this factor × (best video rate + best audio rate) / usable rate, in seconds. 0 is off. */
  readaheadBandwidthCap = 0;
  /** Readahead right after a seek; it then grows by `readaheadGrowthPerSecond`. */
  initialReadaheadSeconds = 15;
  readaheadGrowthPerSecond = 1;
  /** How far to read ahead beyond the next ad break. 0 means no limit. */
  postInterruptReadaheadSeconds = 0;
  /** After playback ran dry at low quality, appends wait until more than this many seconds have arrived. 0 is off. */
  lowQualityAppendHorizonSeconds = 6;
  /**
   * When a better format replaces fetched media, at least this many seconds must be ahead of playback once its first
   * request has arrived.
   */
  minUpgradeHealthSeconds = 10;
  /** The browser can't say which types its media source takes. That marks a weak device, whose buffers stay small. */
  noMediaSourceTypeCheck = false;

  // Which requests are sent and how large they are.
  /** For both tracks together. */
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
  /** Minimum length of a request after playback ran dry at the lowest quality. */
  minRequestSecondsAtLowest = 15;
  /** Share of the predicted byte rate that the size of a request is based on. */
  requestSizingMultiplier = 0.8;

  // Choice of the format.
  /** Formats above this declared byte rate are never chosen. */
  maxFormatByteRate = Number.POSITIVE_INFINITY;
  /** The usable byte rate is at most this many bytes per request delay. */
  latencyDiscountBytes = MIB;
  stallDiscount = 0.5;
  noBandwidthDiscount = false;
  upSwitchFactor = 1.15;
  downSwitchFactor = 1.05;
  minSecondsBetweenSwitches = 8;
  reasonReportingMigration = false;
  /** The first request offers lower formats, one of which a busy server may send instead. */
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
  /** Only the first rewritten timestamp is reported. This is false afterwards. */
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

  /** Raises the limits to suit this format, the best one of a ladder. They stay raised if a later ladder ends lower. */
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
