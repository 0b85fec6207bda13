import { getMsSinceLastActivity } from '../../base/dom/user-activity';
import { logError, logWarning } from '../../base/logging/error-log';
import { recordCsiTick } from '../../base/logging/latency-timing';
import { addUrlParams } from '../../base/net/query-strings';
import { isTrustedStreamUrl } from '../../base/net/trusted-urls';
import { StreamManifest } from '../../media/manifest/stream-manifest';
import { SIGNATURE_TIMESTAMP, sendVideoInfoRequestEarly } from '../../videodata/early-video-info';
import type { PlayerConfig } from '../../videodata/player-config';
import type { VideoData } from '../../videodata/video-data';
import type { PlayerContext } from './player-context';

const MAX_PARAM_LENGTH = 512;
const MAX_REFERRER_LENGTH = 128;
/** Value of the load policies that leaves the choice to the service, which then needn't be told. */
const DEFAULT_LOAD_POLICY = 2;
const MAX_RETRIES = 2;
/** With its retries, even silence ends within a minute. */
const INFO_TIME_LIMIT = 12_000;
const MANIFEST_VERSION = 4;

interface InfoSource {
  player: PlayerContext;
  video: VideoData;
  config: PlayerConfig;
}

/** A parameter of the request and its value; without one it isn't sent. */
type InfoParam = readonly [name: string, read: (source: InfoSource) => unknown];

const oneIf = (condition: unknown) => (condition ? '1' : undefined);

/** Only pages that the service trusts may hand these on. */
const onTrustedPage =
  (read: (video: VideoData) => unknown) =>
  ({ video, config }: InfoSource) =>
    config.isTrustedEmbedder ? read(video) || undefined : undefined;

const infoParams: readonly InfoParam[] = [
  ['html5', () => '1'],
  ['video_id', ({ video }) => video.videoId],
  ['cpn', ({ video }) => video.clientPlaybackNonce],
  ['eurl', ({ config }) => config.embedUrl],
  ['ps', ({ config }) => config.playerStyle],
  ['el', ({ video, config }) => video.getPageType(config)],
  ['hl', ({ config }) => config.interfaceLanguage],
  ['list', ({ video }) => video.playlistId],
  ['agcid', ({ video }) => video.agcid],
  ['aqi', ({ video }) => video.adQueryId],
  ['sts', () => SIGNATURE_TIMESTAMP],
  ['lact', () => getMsSinceLastActivity()],
  ['c', ({ config }) => config.clientInfo.c],
  ['cver', ({ config }) => config.clientInfo.cver],
  ['cplayer', () => 'MONOVIEW'],
  ['ecver', ({ config }) => config.embedCodeVersion || undefined],
  ['forced_experiments', ({ config }) => config.forcedExperiments || undefined],
  // A second screen's token stands for its viewer, so that no other one is sent with it.
  ['vvt', ({ video }) => video.vvtToken || undefined],
  ['qrx_environment', ({ video }) => (video.vvtToken && video.qrxEnvironment) || undefined],
  ['access_token', ({ video, config }) => (!video.vvtToken && (video.oauthToken || config.oauthToken)) || undefined],
  ['ut', ({ video }) => video.revocableUnlistedToken || undefined],
  ['adformat', ({ video }) => video.adFormat || undefined],
  ['slot_pos', ({ video }) => (video.slotPosition >= 0 ? video.slotPosition : undefined)],
  ['break_type', ({ video }) => video.breakType || undefined],
  ['ad_id', ({ video }) => video.adIds],
  ['ad_sys', ({ video }) => video.adSystems],
  ['encoded_ad_playback_context', ({ video }) => video.encodedAdPlaybackContext],
  ['cc_lang_pref', ({ config }) => config.captionLanguagePreference || undefined],
  [
    'cc_load_policy',
    ({ config }) => (config.captionsLoadPolicy === DEFAULT_LOAD_POLICY ? undefined : config.captionsLoadPolicy),
  ],
  ['mute', ({ video, config }) => oneIf(video.isInlinePlaybackNoAd) ?? (config.mute || undefined)],
  [
    'iv_load_policy',
    ({ video, config }) => (config.annotationsLoadPolicy !== DEFAULT_LOAD_POLICY && video.ivLoadPolicy) || undefined,
  ],
  ['itct', ({ video }) => video.clickTrackingParams || undefined],
  ['autoplay', ({ video, config }) => oneIf(video.isAutoplayPlayback(config))],
  ['autonav', ({ video }) => oneIf(video.autonav)],
  ['noiba', ({ video }) => oneIf(video.noiba)],
  ['qrx', ({ video }) => oneIf(video.isQrxPlayback)],
  ['zvr', ({ video }) => (video.isQrxPlayback && video.zvrValue) || undefined],
  ['qrx_control_mode', ({ video }) => video.qrxControlMode || undefined],
  ['zvrcc', ({ video }) => video.zvrccValue || undefined],
  ['utpsa', ({ video }) => oneIf(video.utpsa)],
  ['is_fling', ({ video }) => oneIf(video.isFling)],
  ['vnd', ({ video }) => video.vnd || undefined],
  ['force_ad_param_ad_type', ({ video }) => (video.forceAdsUrl ? 'video_ad' : undefined)],
  ['force_ad_param_url', ({ video }) => video.forceAdsUrl || undefined],
  ['force_ad_param_break_type', ({ video }) => oneIf(video.forceAdsUrl)],
  ['force_ad_param_offset_value', ({ video }) => (video.forceAdsUrl ? 0 : undefined)],
  ['width', ({ player }) => player.host.sizeSource.getPlayerSize().width || undefined],
  ['height', ({ player }) => player.host.sizeSource.getPlayerSize().height || undefined],
  ['splay', ({ video }) => oneIf(video.startedByApi)],
  ['content_v', ({ video, config }) => video.getContentVideoIdForAd(config)],
  ['livemonitor', ({ video }) => oneIf(video.isLiveMonitor)],
  ['authuser', ({ config }) => config.authUser || undefined],
  ['pageid', ({ config }) => config.pageId || undefined],
  ['ei', ({ config }) => config.eventId || undefined],
  ['iframe', ({ config }) => oneIf(config.isEmbed)],
  ['tst', ({ video }) => video.twoStageToken || undefined],
  ['cco', ({ video }) => oneIf(video.contentCheckOk)],
  ['rco', ({ video }) => oneIf(video.racyCheckOk)],
  ['live_start_walltime', onTrustedPage((video) => video.liveStartWalltime)],
  ['live_manifest_duration', onTrustedPage((video) => video.liveManifestDuration)],
  ['player_params', onTrustedPage((video) => video.playerParams)],
  ['cyc', onTrustedPage((video) => video.cycToken)],
  ['tkn', onTrustedPage((video) => video.tknToken)],
  ['vis', ({ player }) => player.host.getVisibilityNumber() || undefined],
  ['enable_safety_mode', ({ config }) => oneIf(config.enableSafetyMode)],
  ['kids_age_up_mode', ({ video }) => video.kidsAgeUpMode || undefined],
  ['upg_content_filter_mode', ({ video }) => oneIf(video.contentFilterMode)],
  ['widget_referrer', ({ config }) => config.widgetReferrer.slice(0, MAX_REFERRER_LENGTH) || undefined],
  ['embedding_app', ({ config }) => config.args.embedding_app || undefined],
  ['uloc', ({ video }) => video.formatLocationInfo() || undefined],
  ['internalipoverride', ({ video }) => video.internalIpOverride || undefined],
  ['wpid', onTrustedPage((video) => video.wpid)],
  ['embed_config', ({ config }) => config.embedConfig || undefined],
  ['co_rel', ({ config }) => oneIf(config.coRel)],
  ['ancestor_origins', ({ config }) => config.ancestorOrigins.join(',') || undefined],
];

function buildInfoParams(source: InfoSource): Record<string, string> {
  const params: Record<string, string> = {};
  for (const [name, read] of infoParams) {
    const value = read(source);
    if (value === undefined || value === null) continue;
    const isTooLong = typeof value === 'string' && value.length > MAX_PARAM_LENGTH;
    if (isTooLong) logError(new Error(`GVI param too long: ${name}`));
    params[name] = isTooLong ? '' : String(value);
  }
  return params;
}

/** Asks the service for what a video's own arguments don't tell. The video data takes the answers. */
export class InfoRequests {
  constructor(private readonly player: PlayerContext) {}

  requestVideoInfo(): void {
    const { player } = this;
    const { videoData: video, config } = player;
    if (video.isDisposed()) return;
    const { experiments } = config;
    video.videoInfoUrl = this.buildVideoInfoUrl();
    video.videoInfoMaxRetries = video.isAd() ? 0 : MAX_RETRIES;
    video.sendVisitorIdHeader = config.sendVisitorIdHeader;
    video.checkHouseBrandVars = config.isHouseBrandPlayer;
    video.setDataOnFail =
      !experiments.isEnabled('web_player_data_on_fail_killswitch') ||
      experiments.isEnabled('enable_brevlo_error_screen');
    video.videoInfoWithCredentials = !experiments.isEnabled('disable_gvi_cors');
    video.videoInfoTimeoutMs = experiments.getNumber('html5_get_video_info_timeout_ms') || INFO_TIME_LIMIT;
    video.useVideoInfoPromiseRequest = experiments.isEnabled('html5_get_video_info_promiseajax');
    video.isLoading = true;
    video.sendVideoInfoRequest();
  }

  /** Somebody is about to play: the request that follows takes this one's answer. */
  requestVideoInfoEarly(): void {
    const { videoData, config } = this.player;
    const isSameOrigin = config.baseZvUrl === `${location.origin}/`;
    if (isSameOrigin && videoData.videoId && !videoData.isReadyToPlay()) {
      sendVideoInfoRequestEarly(this.buildVideoInfoUrl());
    }
  }

  private buildVideoInfoUrl(): string {
    const { player } = this;
    const { videoData: video, config } = player;
    return addUrlParams(`${config.baseZvUrl}get_video_info`, buildInfoParams({ player, video, config }));
  }

  requestManifest(): void {
    const { videoData: video, config, seeking } = this.player;
    const { experiments } = config;
    const url = video.dashManifestUrl ?? '';
    video.isLoading = true;
    video.needsManifestFetch = false;
    if (!isTrustedStreamUrl(url)) logWarning(new Error(`DASH MPD Origin invalid: ${url}`));

    const isLowLatency = video.isLowLatencyLiveStream && video.latencyClass !== 'NORMAL';
    const manifestUrl = addUrlParams(url, {
      mpd_version: experiments.getNumber('dash_manifest_version') || MANIFEST_VERSION,
      pacing: isLowLatency ? undefined : '0',
    });
    const manifest = new StreamManifest(manifestUrl, experiments, video.isLivePlayback);
    manifest.getPlaybackTime = () => seeking.toMediaTime(seeking.getCurrentTime());
    manifest.fetchManifest().then(
      () => video.onManifestLoaded(manifest),
      (request?: XMLHttpRequest) => video.onManifestError({ status: request?.status ?? 0 }),
    );
    recordCsiTick('mrs');
  }
}
