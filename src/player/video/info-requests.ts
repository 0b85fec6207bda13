import { getMsSinceLastActivity } from '../../base/dom/user-activity';
import { logError, logWarning } from '../../base/logging/error-log';
import { recordCsiTick } from '../../base/logging/latency-timing';
import { addUrlParams } from '../../base/net/query-strings';
import { isTrustedStreamUrl } from '../../base/net/trusted-urls';
import { StreamManifest } from '../../media/manifest/stream-manifest';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import { SIGNATURE_TIMESTAMP, sendVideoInfoRequestEarly } from '../../videodata/early-video-info';
import { buildInfoParams } from '../../videodata/video-info-params';
import type { PlayerContext } from './player-context';

/** The value of `annotationsLoadPolicy` that lets the service decide whether annotations are shown. */
const DEFAULT_LOAD_POLICY = 2;
/** Arguments that are sent only if the page is trusted. */
const trustedArguments = ['live_start_walltime', 'live_manifest_duration', 'player_params', 'cyc', 'tkn', 'wpid'];
const MAX_RETRIES = 2;
/** Milliseconds that one try may take. If the service never answers, all tries together end within a minute. */
const INFO_TIME_LIMIT = 12_000;
const MANIFEST_VERSION = 4;

/** Returns what the service is told about the video, the player and the page, by name. */
function readInfoValues({ config, host, videoData: video }: PlayerContext): PlayerArgs {
  const args = video.getCurrentArgs();
  if (!config.isTrustedEmbedder) for (const name of trustedArguments) args[name] = undefined;
  // A second screen's token identifies its viewer, so the viewer's own token isn't sent in this case.
  const isOnScreen = Boolean(video.vvtToken);
  return {
    ...args,
    video_id: video.videoId,
    eurl: config.embedUrl,
    ps: config.playerStyle,
    el: video.getPageType(config),
    hl: config.interfaceLanguage,
    sts: SIGNATURE_TIMESTAMP,
    lact: getMsSinceLastActivity(),
    c: config.clientInfo.c,
    cver: config.clientInfo.cver,
    ecver: config.embedCodeVersion,
    forced_experiments: config.forcedExperiments,
    qrx_environment: isOnScreen && video.qrxEnvironment,
    oauth_token: !isOnScreen && (video.oauthToken || config.oauthToken),
    adformat: video.adFormat,
    cc_lang_pref: config.captionLanguagePreference,
    cc_load_policy: config.captionsLoadPolicy,
    mute: config.mute,
    iv_load_policy: config.annotationsLoadPolicy !== DEFAULT_LOAD_POLICY && video.ivLoadPolicy,
    autoplay: video.isAutoplayPlayback(config),
    zvr: video.isQrxPlayback && video.zvrValue,
    ...host.sizeSource.getPlayerSize(),
    splay: video.startedByApi,
    content_v: video.getContentVideoIdForAd(config),
    authuser: config.authUser,
    pageid: config.pageId,
    eventid: config.eventId,
    is_embed: config.isEmbed,
    vis: host.getVisibilityNumber(),
    enable_safety_mode: config.enableSafetyMode,
    widget_referrer: config.widgetReferrer,
    embedding_app: config.args.embedding_app,
    nubrel_location_info: video.formatLocationInfo(),
    embed_config: config.embedConfig,
    co_rel: config.coRel,
    ancestor_origins: config.ancestorOrigins.join(),
  };
}

/** Requests what a video's arguments don't contain: its data and its manifest. The answers go to the `VideoData`. */
export class InfoRequests {
  constructor(private readonly player: PlayerContext) {}

  /** Requests data about the current video. The answer goes to `video`, which may be a copy for this purpose. */
  requestVideoInfo(video = this.player.videoData): void {
    const { config } = this.player;
    if (video.isDisposed()) return;
    const { experiments } = config;
    video.isLoading = true;
    video.sendVideoInfoRequest({
      url: this.buildVideoInfoUrl(),
      maxRetries: video.isAd() ? 0 : MAX_RETRIES,
      timeoutMs: experiments.getNumber('html5_get_video_info_timeout_ms') || INFO_TIME_LIMIT,
      withCredentials: !experiments.isEnabled('disable_gvi_cors'),
      sendVisitorIdHeader: config.sendVisitorIdHeader,
      usePromiseRequest: experiments.isEnabled('html5_get_video_info_promiseajax'),
      checkHouseBrandVars: config.isHouseBrandPlayer,
      setDataOnFail:
        !experiments.isEnabled('web_player_data_on_fail_killswitch') ||
        experiments.isEnabled('enable_brevlo_error_screen'),
    });
  }

  /**
   * Requests the video's data when somebody is about to play. `requestVideoInfo` then uses the answer to this request.
   */
  requestVideoInfoEarly(): void {
    const { videoData, config } = this.player;
    const isSameOrigin = config.baseZvUrl === `${location.origin}/`;
    const needsHeader = config.sendVisitorIdHeader && videoData.visitorData;
    const isNeeded = videoData.videoId && !videoData.isLoading && !videoData.hasPlayableContent();
    if (isSameOrigin && isNeeded && !needsHeader) sendVideoInfoRequestEarly(this.buildVideoInfoUrl());
  }

  private buildVideoInfoUrl(): string {
    const { player } = this;
    const params = buildInfoParams(readInfoValues(player), (name) =>
      logError(new Error(`GVI param too long: ${name}`)),
    );
    return addUrlParams(`${player.config.baseZvUrl}get_video_info`, params);
  }

  /** Requests the manifest of `video`. The answer goes to `video`, too. */
  requestManifest(video = this.player.videoData): void {
    const { config, networkWait, seeking } = this.player;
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
    // While a network error is shown, there is only one try, because `NetworkWait` repeats the whole request.
    manifest.fetchManifest('', networkWait.isErrorPassing() ? 1 : undefined).then(
      () => video.onManifestLoaded(manifest),
      (request?: XMLHttpRequest) => video.onManifestError({ status: request?.status ?? 0 }),
    );
    recordCsiTick('mrs');
  }
}
