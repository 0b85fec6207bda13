import { startActivityTracking } from '../base/dom/user-activity';
import type { CorewireClient } from '../base/net/internal-api-client';
import { addUrlParams } from '../base/net/query-strings';
import { isTrustedImageUrl } from '../base/net/trusted-urls';
import { getPageGlobal } from '../base/page/page-globals';
import {
  defaultStatsHost,
  houseBrandStatsHost,
  mainWebHost,
  serviceProtocol,
  shortLinkHost,
} from '../base/page/service-settings';
import { isIos, isPlayStation3, isPlayStation4 } from '../base/page/user-agent';
import { DecoderCapabilities } from '../media/decoder-capabilities';
import { type QualityConstraint, unconstrainedQualityConstraint } from '../media/quality-constraint';
import { BandwidthEstimator, BandwidthEstimatorPolicy } from '../streaming/bandwidth/bandwidth-estimator';
import { type PlayerArgs, parseBoolArg, parseEnumArg, parseNumberArg, parseStringArg } from './argument-parsers';
import { type ArgumentTable, flag, number, readArguments, text } from './argument-table';
import { getHostWithPort } from './config-questions';
import { DeviceSwitches } from './device-switches';
import { pickClientKeys } from './page-context';
import { VastInfoCardRegistry } from './vast-info-cards';

const loadPolicies = [1, 2, 3] as const;
export type LoadPolicy = (typeof loadPolicies)[number];

/**
 * Settings that are the same for every video of one player, read once from the player's arguments. Only fields without
 * `readonly` change while the player runs.
 */
export class PlayerConfig extends DeviceSwitches {
  /** 1: annotations are shown by default. 2 and 3: only on request. Undefined: the video's own policy applies. */
  readonly annotationsLoadPolicy: LoadPolicy | undefined =
    this.controlsMode === '3' ? 3 : parseEnumArg(undefined, this.args.iv_load_policy, loadPolicies);
  readonly captionLanguagePreference = parseStringArg('', this.args.cc_lang_pref);
  /**
   * 1: captions are always shown. 2: as the viewer last chose, or as the video itself says if the viewer never chose.
   * 3: always as the video itself says.
   */
  readonly captionsLoadPolicy = this.chooseCaptionsLoadPolicy();
  readonly interfaceLanguage = parseStringArg('en_US', this.args.hl);
  readonly region = parseStringArg('US', this.args.cr);
  readonly hostLanguage = parseStringArg('en', this.args.host_language);

  /** Whether this player logs calls of its API. Chosen at random for each player, so that only a few do. */
  readonly apiLoggingSampled =
    !this.isPrivateEmbed && Math.random() < this.experiments.getNumber('web_player_api_logging_fraction');
  readonly interactionLoggingEnabled =
    !this.isPrivateEmbed && !this.experiments.isEnabled('web_player_interaction_logging_killswitch');
  readonly sendVisitorIdHeader =
    parseBoolArg(false, this.args.send_visitor_id_header) || this.experiments.hasVisitorHeaderExperiment;
  readonly statsHost = this.chooseStatsHost();
  /**
   * The network's speed, in bits per second, that the player assumes until it has measured it. Undefined if the page
   * names none.
   */
  readonly initialBitrateHint = parseNumberArg(undefined, this.args.ismb);

  // About the page's first video and its viewer
  videoId = '';
  eventId = '';
  userAge: number | undefined;
  userDisplayImage = '';
  userDisplayName = '';
  userGender = '';
  csiPageType = '';
  csiServiceName = '';
  csiEnabled = this.playerStyle === 'torvik';
  /** Codes of the viewer's actions that are reported to the service. */
  engageTypes: ReadonlySet<string> = new Set();

  readonly vastInfoCards = this.registerDisposable(new VastInfoCardRegistry());
  /** Key, version and language for calls of the service's internal API. They replace those of the page. */
  readonly corewireContext: CorewireClient = {
    corewireApiKey: parseStringArg('', this.args.corewire_api_key),
    corewireApiVersion: parseStringArg('', this.args.corewire_api_version),
    clientName: this.clientInfo.c,
    corewireContextClientVersion: parseStringArg('', this.args.corewire_context_client_version),
    hl: this.hostLanguage,
    gl: this.region,
    hostOverride: '',
  };
  readonly decoderCapabilities = new DecoderCapabilities(this.experiments, this.allowsHighFrameRate());
  /** Estimates the network's speed, for all videos of this player. */
  readonly schedule = new BandwidthEstimator(this.buildBandwidthPolicy());

  // State of the running player
  /** The access token of the latest video that had one. */
  oauthToken = '';
  isFullscreen = false;
  enableSafetyMode = parseBoolArg(false, this.args.enable_safety_mode);
  blackout = false;
  /** Whether the viewer hardly watches. If so, the quality is limited. */
  hasLowEngagement = false;
  hasPlayedOnce = false;
  /** How many media elements in a row have failed before playback started. */
  brokenInstanceCount = 0;
  qualityConstraint: QualityConstraint = unconstrainedQualityConstraint;
  readonly createdAt = Date.now();

  constructor(args: PlayerArgs = {}) {
    super(args);
    startActivityTracking();
    this.applyVideoArgs(this.args);
  }

  /** Reads the arguments about a video and its viewer. If an argument is absent, its field keeps its value. */
  applyVideoArgs(args: PlayerArgs): void {
    readArguments(this, args, videoArguments);
    Object.assign(this.clientInfo, pickClientKeys(args));
    if (!isTrustedImageUrl(this.userDisplayImage)) this.userDisplayImage = '';
    if (args.enabled_engage_types) this.engageTypes = new Set(String(args.enabled_engage_types).split(','));
  }

  /**
   * Returns the address of the video's page. `time` is the start in seconds; `continued` marks it as the viewer's
   * position.
   */
  getVideoUrl(
    videoId: string,
    playlistId?: string | null,
    time?: number | string | null,
    shortLink?: boolean,
    continued?: boolean,
  ): string {
    const params: Record<string, unknown> = { list: playlistId || undefined };
    if (time) params[continued ? 'time_continue' : 't'] = time;

    // False for a list whose videos are unknown: it has a page, but no short link.
    const hasVideoAddress = Boolean(videoId || !playlistId);
    const host = this.getSiteHost();
    if (shortLink && hasVideoAddress && host === mainWebHost) {
      // Encodes the id, which is untrusted: it could lead to another page of the service.
      return addUrlParams(`${serviceProtocol}://${shortLinkHost}/${encodeURIComponent(videoId)}`, params);
    }
    if (hasVideoAddress) params.v = videoId;
    if (this.isLiveTvWebClient()) return addUrlParams(`${serviceProtocol}://${host}/fire`, params);
    if (isIos()) params.ebc = getPageGlobal('zv.ads.wafrel.lastId_') || undefined;
    return addUrlParams(`${this.protocol}://${host}/watch`, params);
  }

  private chooseCaptionsLoadPolicy(): LoadPolicy {
    const policy = parseEnumArg(2, this.args.cc_load_policy, loadPolicies);
    return policy === 2 && this.controlsMode === '3' ? 3 : policy;
  }

  private chooseStatsHost(): string {
    const intercept = this.experiments.getString('html5_qoe_intercept');
    if (intercept) return intercept;
    if (this.hidesServiceLinks) return houseBrandStatsHost;
    const host = parseStringArg('', this.args.vss_host) || defaultStatsHost;
    const usesWebHost = host === defaultStatsHost && this.experiments.isEnabled('www_for_videostats');
    return usesWebHost ? getHostWithPort(this.baseZvUrl) || mainWebHost : host;
  }

  private allowsHighFrameRate(): boolean {
    return (
      this.experiments.isEnabled('html5_force_hfr_support') ||
      this.isWebClient() ||
      isPlayStation3() ||
      isPlayStation4() ||
      this.isReceiverModel()
    );
  }

  private buildBandwidthPolicy(): BandwidthEstimatorPolicy {
    const { experiments } = this;
    const policy = new BandwidthEstimatorPolicy();
    if (this.isTvClient()) {
      policy.useEwma = true;
      policy.initialWeight = 0.1;
    }
    if (experiments.isEnabled('html5_ewma_bandwidth_estimator')) policy.useEwma = true;
    if (this.initialBitrateHint) policy.defaultByteRate = this.initialBitrateHint / 8;
    policy.byteRateWindow = experiments.getNumber('html5_bandwidth_window_size') || policy.byteRateWindow;
    policy.clampRemainingBytes = experiments.isEnabled('html5_dont_predict_end_time_in_past');
    return policy;
  }
}

const videoArguments: ArgumentTable<PlayerConfig> = [
  ['video_id', 'videoId', text],
  ['eventid', 'eventId', text],
  ['user_age', 'userAge', number],
  ['user_display_image', 'userDisplayImage', text],
  ['user_display_name', 'userDisplayName', text],
  ['user_gender', 'userGender', text],
  ['csi_page_type', 'csiPageType', text],
  ['csi_service_name', 'csiServiceName', text],
  ['enablecsi', 'csiEnabled', flag],
];
