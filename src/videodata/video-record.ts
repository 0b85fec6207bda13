import { EventPublisher } from '../base/events/event-publisher';
import type { PlaybackError } from '../base/logging/error-with-details';
import { AutonavStates } from '../base/values/player-numbers';
import type { FormatSet } from '../media/format-set';
import type { FormatSource } from '../media/format-sources';
import { AudioTrack, type CaptionTrack, LanguageInfo, type TranslationLanguage } from '../media/language-tracks';
import type { StreamManifest } from '../media/manifest/stream-manifest';
import type { MediaFormat } from '../media/media-format';
import { type QualityConstraint, unconstrainedQualityConstraint } from '../media/quality-constraint';
import type { Cuepoint } from '../media/segments/live-metadata';
import type { PlayerTime } from '../media/time-lines';
import type { PlayerArgs } from './argument-parsers';
import type { FormattedText } from './formatted-text';
import type { Storyboard } from './storyboard';
import type {
  AudioTrackCaptionMapping,
  LatencyClass,
  LocationInfo,
  PlayerResponse,
  StreamRewrite,
  ZenicastConfig,
} from './video-record-types';

export type VideoDataEvents = {
  dataloaded: [playerArgs: PlayerArgs];
  dataupdated: [];
  dataloaderror: [error: PlaybackError];
  onStatusFail: [answer: PlayerArgs];
  cuepointupdated: [cuepoints: Cuepoint[]];
};

/**
 * Everything known about one video as one player plays it. Fields without an initial value are undefined until an
 * argument sets them. Times are seconds unless the name says otherwise.
 */
export class VideoRecord extends EventPublisher<VideoDataEvents> {
  // Identity and texts
  videoId?: string;
  clientPlaybackNonce = '';
  playlistId?: string;
  title = '';
  subtitle = '';
  expandedTitle = '';
  expandedSubtitle = '';
  author = '';
  ariaLabel = '';
  channelId?: string;
  channelPath = '';
  profilePicture?: string;
  viewCount?: number;
  shortViewCount?: string;
  keywords: Record<string, string | true> = {};
  suggestions: PlayerArgs[] | null = null;
  chapterMarkers: unknown[] = [];
  /** Addresses of images by file name, such as "hqdefault.jpg". */
  thumbnails: Record<string, string> = {};

  // Playback window
  startSeconds: PlayerTime = 0;
  /** The requested start. `startSeconds` has the same value at first, and then follows the playback position. */
  initialStartSeconds = 0;
  endSeconds = 0;
  clipStart = 0;
  clipEnd = Infinity;
  lengthSeconds = 0;
  delaySeconds = 0;
  liveUtcStartSeconds?: number;
  lastMediaTime: PlayerTime = 0;
  playbackStarted = false;

  // Live
  isLivePlayback = false;
  isLiveDvr = false;
  isLiveMonitor = false;
  isLiveDestination = false;
  isLiveDefaultBroadcast = false;
  isLowLatencyLiveStream = false;
  latencyClass: LatencyClass = 'UNKNOWN';
  liveChunkReadahead = NaN;
  liveStartWalltime = 0;
  liveManifestDuration: number | null = null;
  liveExperimentalContentId = NaN;
  hasSubfragmentedFmp4 = false;
  defraggedFromSubfragments = false;

  // Format descriptions as received
  adaptiveFormats = '';
  progressiveFormatMap = '';
  fmtList?: string;
  dashManifestUrl?: string;
  /** Whether the page has switched media source extensions off. Once true, it stays true. */
  dashDisabled = false;
  hlsFormats = '';
  hlsvp?: string;
  externalMedia: PlayerArgs[] | null = null;
  allowExternalMedia = false;
  probeUrl?: string;
  initialMaxBitrate = 0;
  audioOnly = false;
  aacHigh = false;
  /** Id of the audio track that the viewer has chosen. It outlasts other formats and a reload. */
  audioTrackId = '';
  /** How many decibels the video is louder than normal. NaN if unknown. */
  relativeLoudness = NaN;
  sphericalEnabledByFlags = false;
  isPartialSpherical = false;
  /** Only the Zenicast module sets this field and the next two. */
  zenicastAdaptiveFormats?: string;
  zenicastFormatMap?: string;
  zenicastStreamRewrite?: StreamRewrite;

  // Loaded formats
  manifest?: StreamManifest;
  formatSet: FormatSet | null = null;
  formatSources: FormatSource[] | null = null;
  currentFormatSource: FormatSource | null = null;
  videoFormat?: MediaFormat;
  audioFormat?: MediaFormat;
  needsManifestFetch = false;
  liveManifestBuilt = false;
  /** How many cue points of the manifest have been published. */
  cuePointCount = 0;

  // Quality constraints
  userQualityConstraint: QualityConstraint = unconstrainedQualityConstraint;
  serverQualityConstraint: QualityConstraint = unconstrainedQualityConstraint;
  acceleratedQualityCap: QualityConstraint = unconstrainedQualityConstraint;

  // Audio and caption tracks
  captionTracks: CaptionTrack[] = [];
  hasCaptionTrackList = false;
  captionTranslationLanguages: TranslationLanguage[] = [];
  audioTrackCaptionMappings: AudioTrackCaptionMapping[] = [];
  defaultAudioTrackIndex = 0;
  canContributeCaptions = false;
  /** The captions that the viewer had chosen before a failure, after which the video was loaded again. */
  formerCaptionTrack: CaptionTrack | null = null;
  defaultAudioTrack = new AudioTrack('und', new LanguageInfo('Default', 'und', true));
  hlsAudioTracks: AudioTrack[] | null = null;
  hlsAudioTrack: AudioTrack | null = null;

  // Raw inputs and loading state
  /** The arguments of the latest complete reading, with later updates of the video's descriptions. */
  playerArgs: PlayerArgs = {};
  playerResponse: PlayerResponse | null = null;
  storyboard: Storyboard | null = null;
  isLoading = false;
  highResLogging = false;

  // Playback flags
  isAutoplay = false;
  autonav = false;
  autonavState: number = AutonavStates.Off;
  allowEmbed = true;
  backgroundable = false;
  isForcedMute = false;
  isListed = false;
  contentCheckOk = false;
  racyCheckOk = false;
  startedByApi = false;
  isInlinePlaybackNoAd = false;
  isPreload = false;
  adFormat?: string;

  // Modules
  requiredModules: string[] = [];
  adModule = false;
  zenicastModule = false;
  isVisualizerEligible = false;
  preInterstitials: PlayerArgs[] = [];
  postInterstitials: PlayerArgs[] = [];
  zenicastConfig: ZenicastConfig = {};

  // Ads and ad tracking
  adQueryId: string | null = null;
  adSafetyReason: string | null = null;
  agcid: string | null = null;
  adIds: string | null = null;
  adSystems: string | null = null;
  encodedAdPlaybackContext: string | null = null;
  /** For an ad, its position among the ads that are played together. Negative if it is played alone. */
  slotPosition = -1;
  breakType: string | number | undefined = 0;
  forceAdsUrl?: string;
  /** Addresses to ping when the viewer reaches a certain point of the video, by the name of that point. */
  adPings?: Record<string, string | string[]>;
  pzvViewBeaconUrl?: string;
  pzvQuartile25BeaconUrl?: string;
  pzvQuartile50BeaconUrl?: string;
  pzvQuartile75BeaconUrl?: string;
  pzvQuartile100BeaconUrl?: string;
  pzvBillableUrl?: string;
  pzvConvUrl?: string;
  mastheadQuartile0Url?: string;
  mastheadQuartile25Url?: string;
  mastheadQuartile50Url?: string;
  mastheadQuartile75Url?: string;
  mastheadQuartile100Url?: string;
  remarketingUrl?: string;
  ppvRemarketingUrl?: string;
  zuvioRemarketingUrl?: string;
  norbixRemarketingUrl?: string;
  ctaConversionUrls?: Record<string, string>;
  isDni = false;
  dniColor = '';
  isPharma = false;
  waitForVastInfoCardsXml?: boolean;
  suppressCreatorEndscreen?: boolean;
  isPaxonAction?: boolean;
  endscreenAdTrackingData?: string;
  paidContentOverlayDurationMs = 0;
  paidContentOverlayText?: string;
  partnerTrackingToken?: string;
  partnerTrackingOid?: string;
  partnerTrackingChannel?: string;
  partnerTrackingPlayerType?: string;
  idpj = 0;
  ldpj = 0;
  conversionParams: Record<string, unknown> = {};

  // Statistics and logging
  playbackId?: string;
  eventId?: string;
  osid?: string;
  videoMetadata?: string;
  ofValue?: string;
  uptValue?: string;
  sdetail?: string;
  sessionFeature?: string;
  sessionData?: PlayerArgs;
  endscreenAutoplaySessionData?: PlayerArgs;
  feature?: string;
  referrer?: string;
  clickTrackingParams?: string;
  ctrlValue?: string;
  zvrValue?: string;
  zvrccValue?: string;
  ssrtFlag?: boolean;
  clientScreenNonce = '';
  rootVeType = 0;
  qoeCategory = '';
  reloadCount = 0;
  reloadReason = '';
  utpsa?: boolean;
  noiba?: boolean;
  vnd?: number;
  isFling = false;
  trackingList?: string;
  wpid?: string;
  partnerId?: number;
  playerParams: string | null = null;
  internalIpOverride?: string;
  kidsAgeUpMode = 0;
  contentFilterMode = false;
  nubrelLocationInfo: LocationInfo | null = null;
  nubrelPartnerOptOut?: string;

  // Credentials and tokens
  authKey?: string;
  authUser?: string;
  oauthToken?: string;
  visitorData?: string;
  revocableUnlistedToken?: string;
  twoStageToken: string | null = null;
  vssCredentialsToken?: string;
  vssCredentialsTokenType = 'vvt';
  vvtToken?: string;
  cycToken: string | null = null;
  tknToken: string | null = null;

  // Captions and annotations
  ivLoadPolicy?: number;
  ccLoadPolicy?: number;
  ccLangPref?: string;
  hasAsrCaptions = false;
  timedTextUrl = '';
  invideoUrl = '';
  annotationsAdsOnly = false;
  allowInPlaceSwitch = false;
  introStartMs = NaN;
  introEndMs = NaN;
  multifeedMetadataList: PlayerArgs[] = [];

  // Paid content
  zpcOfferButtonFormattedText: FormattedText | null = null;
  zpcPreview?: string;
  zpcOrigin?: string;
  paygated = false;
  requiresPurchase = false;
  subscribed = false;

  // Second screen
  isQrxPlayback = false;
  qrxControlMode: number | null = null;
  qrxEnvironment?: string;

  // Live viewer metric pings
  enableVemmet = false;
  enableVemmetBeforePlayback = false;
}
