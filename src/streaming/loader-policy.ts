import { isBrisaOnDravon, userAgentContains } from '../base/page/user-agent';
import type { MediaFormat } from '../media/media-format';
import { FIRST_REQUEST_SECONDS } from './requests/request-sizer';

const KIB = 1024;
const MIB = 1024 * KIB;

/** Some engines count media time from the first fragment's own decode time instead of from its place in the buffer. */
function needsZeroFirstFragmentTime(): boolean {
  return userAgentContains('xbox one') || /WebKit\/60[01]\b/.test(navigator.userAgent) || isBrisaOnDravon();
}

/**
 * Every tunable of one streaming loader. The defaults are what holds without experiments; `buildLoaderPolicy` fits them to
 * a video and its device. Sizes are bytes, rates bytes per second and times seconds unless the name says otherwise.
 */
export class LoaderPolicy {
  // How much is buffered ahead.
  videoBufferBytes = 20 * MIB;
  audioBufferBytes = 8 * MIB;
  /** Limits while the viewer holds playback at one quality. */
  lockedVideoBufferBytes = 60 * MIB;
  lockedAudioBufferBytes = 10 * MIB;
  /** May be fetched beyond what can be appended; also caps what both tracks hold unappended. */
  pendingBytesBudget = 3 * MIB;
  maxBufferSeconds = Number.POSITIVE_INFINITY;
  /** The readahead grows only while this much played media stays in the buffer. */
  minReadBehindSeconds = 0;
  readBehindCapSeconds = 0;
  /** Caps the readahead at this factor of (top video + best audio rate) / usable rate. 0 is off. */
  readaheadBandwidthCap = 0;
  /** Readahead right after a seek; it then grows by `readaheadGrowthPerSecond`. */
  initialReadaheadSeconds = 15;
  readaheadGrowthPerSecond = 1;
  /** Readahead beyond the next ad break. */
  postInterruptReadaheadSeconds = 0;
  /** At low quality, appends go ahead when a queued segment ends within this many seconds. */
  lowQualityAppendHorizonSeconds = 6;
  /** Buffer that stays when a better format replaces queued media. */
  minUpgradeHealthSeconds = 10;
  /** The media source can't tell which types it takes: a weak device, whose buffers stay small. */
  noMediaSourceTypeCheck = false;

  // Which requests are sent and how large they are.
  /** Requests in flight for both tracks together. */
  maxPendingRequests = 2;
  maxRequestsPerTrack = 1;
  stopOverlappingRequests = false;
  allowNonStreamingManifestlessPipeline = false;
  /** Media fetched together with a format's header. */
  audioRequestSeconds = FIRST_REQUEST_SECONDS;
  videoRequestSeconds = FIRST_REQUEST_SECONDS;
  minVideoRequestBytes = 0;
  /** Readahead kept in reserve when a request is sized. */
  requestPaddingSeconds = 3;
  clampWithPadding = false;
  minRequestSeconds = 2;
  maxRequestSeconds = 25;
  maxRequestBytes = 2 * MIB;
  /** Least request length at the lowest quality after playback ran dry. */
  minRequestSecondsAtLowest = 15;
  /** Share of the predicted rate that request sizing counts on. */
  requestSizingMultiplier = 0.8;

  // Choice of the format.
  /** Formats above this declared byte rate are never chosen. */
  maxFormatByteRate = Number.POSITIVE_INFINITY;
  /** The usable rate never exceeds this many bytes per request delay. */
  latencyDiscountBytes = MIB;
  stallDiscount = 0.5;
  noBandwidthDiscount = false;
  upSwitchFactor = 1.15;
  downSwitchFactor = 1.05;
  minSecondsBetweenSwitches = 8;
  reasonReportingMigration = false;
  /** First requests offer lower formats, of which the server may send one instead. */
  peakShave = false;
  peakShaveAlwaysIncludeSd = false;

  // Trouble with requests and hosts.
  requestCheckIntervalMs = 1800;
  requestNoDataTimeoutSeconds = 5;
  secondaryProbeMissCount = 0;
  fallbacksDelayPrimaryProbes = false;
  pathProbeEnabled = true;
  pathProbeReports = false;

  // Responses consumed while they arrive.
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
  /** Cleared once the first rewrite of a live timestamp has been reported. */
  reportTimestampRewrite = true;
  removeFramePackingSei = false;
  rec2020MatrixCorrectionKillswitch = false;

  // Live.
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
  /** Where the media element's view starts, in seconds. */
  viewOffset = 0;
  loaderUseAsync = false;
  killswitchMetadataEvents = false;

  // Reports.
  logQuotaExceeded = false;
  logTimestampOffset = false;
  logRequestStats = false;
  detailedRequestTiming = false;

  limitsRaisedAbove1080p = false;
  limitsRaisedAbove2160p = false;

  /** Makes room for the top format of a ladder. Raised limits stay raised when a later ladder ends lower. */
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
