import { dravonVersion, getBrisaMajorVersion, isBrowserVersionAtLeast, isFirefox } from '../../../base/page/user-agent';
import { getAdsExperimentRegistry } from '../core/experiments';
import { hasFlashPlugin } from '../core/flash-plugin';
import { adsSdkSession } from '../core/session';
import { adsSdkSettings } from '../core/settings';
import { getVideoIdFromAdUrl } from '../model/ad-urls';
import type { AdsRequest } from '../model/ads-request';
import { forceHttps } from '../tracking/tracking-urls';
import {
  buildImageSizeList,
  type ContextualTagSettings,
  hasImageType,
  hasVideoType,
  readContextualTagSettings,
  resolveContextualAdTypes,
} from './contextual-tag-settings';
import {
  type CompanionSlotSource,
  countRequestsForPage,
  getActivationParam,
  getCapabilityBits,
  getCompanionSizeParams,
  getEnvironmentParams,
  getLastActivityValue,
  getPageSignalParams,
  getProgramParams,
  getSlotSizeParam,
  getVisibilityValue,
  type RequestParams,
  toHex,
  writeTagParams,
} from './request-parameters';

/** Lengthens a maximum duration from the ad tag: ads may exceed it by 10 %. */
const stretch = (duration: number) => Math.round(1.1 * duration);

/**
 * Builds requests to the network whose ads fit the content. Reads the settings in the ad tag, and writes a new query.
 */
export class ContextualAdRequestBuilder {
  private readonly settings: ContextualTagSettings;

  constructor(
    private readonly request: AdsRequest,
    private readonly companionSlots?: CompanionSlotSource,
  ) {
    this.settings = readContextualTagSettings(request.adTagUrl);
    getAdsExperimentRegistry().forceExperiments(this.settings.eid ?? '');
  }

  build(): string {
    const address = forceHttps(this.request.adTagUrl.replace(/[?#][\s\S]*$/, ''));
    // Removes a port number: the publisher has chosen it for http, and it wouldn't accept https.
    return writeTagParams(address.replace(/^(https:\/\/[^/:]+):\d+/i, '$1'), this.collectParameters());
  }

  /** Returns the parameters in the order that the network expects. Those without a value aren't sent. */
  private collectParameters(): RequestParams {
    const { companionSlots, request, settings } = this;
    const { servicePlayerMode } = adsSdkSettings;
    const { client, description_url, host, max_ad_duration, sdmax = 0, tfcd } = settings;
    const images = this.getImageParams();
    const { adTypes } = settings;
    return {
      sdkv: adsSdkSession.getSdkVersionText(),
      sdki: toHex(getCapabilityBits() | (servicePlayerMode ? (settings.sdki ?? 0) : 0)),
      video_product_type: this.getProductType(),
      correlator: adsSdkSession.sessionId,
      client,
      url: (servicePlayerMode && settings.url?.trim()) || request.location || request.referrer,
      adk: request.fingerprint,
      num_ads: !servicePlayerMode && adTypes.includes('text') ? 3 : 1,
      channel: [...(settings.channel ?? [])].sort().join('+'),
      output: 'xml_vast3',
      adtest: settings.adtest ? 'on' : undefined,
      adsid: settings.adsid,
      flash: getFlashVersion(),
      alternate_ad_url: settings.alternate_ad_url,
      cpm: settings.cpm,
      ...getSlotSizeParam(request),
      adsafe: servicePlayerMode ? undefined : settings.adsafe,
      ...(host && { host, ht_id: settings.ht_id, h_ch: settings.h_ch?.join('+') }),
      hl: getLanguage(request),
      cust_age: settings.cust_age,
      cust_gender: settings.cust_gender,
      tfcd: tfcd === -1 ? undefined : tfcd,
      pucrd: settings.pucrd,
      slotname: settings.slotname,
      ...images,
      ad_type: adTypes.join('_'),
      eid: getAdsExperimentRegistry().getActiveAdsExperimentIds() || undefined,
      ...getPageSignalParams(),
      ...this.getPageCountParams(),
      unviewed_position_start: 1,
      videoad_start_delay: settings.videoad_start_delay,
      ...getProgramParams(request),
      ...getEnvironmentParams(),
      ...getActivationParam(request),
      video_format: hasVideoType(adTypes) ? this.getVideoFormat() : undefined,
      t_pzv: settings.t_pzv,
      min_ad_duration: settings.min_ad_duration,
      max_ad_duration: max_ad_duration > 0 ? stretch(max_ad_duration) : undefined,
      sdmax: sdmax > 0 ? stretch(sdmax) : undefined,
      ...getCompanionSizeParams(companionSlots),
      video_doc_id: servicePlayerMode ? getVideoDocumentId(description_url) : undefined,
      description_url,
      ...(servicePlayerMode && this.getPlayerParams()),
      ms: adsSdkSession.msValue ?? settings.ms,
      vid_kw: request.contentKeywords?.join(),
      vid_d: request.contentDuration,
      vid_t: request.contentTitle,
      ref: request.referrer?.trim() || undefined,
      loc: request.pageParameters?.page_location,
    };
  }

  private getProductType(): number {
    const { client } = this.settings;
    if (!client) return -1;
    if (adsSdkSettings.servicePlayerMode) return 5;
    if (client.startsWith('ca-games-')) return 4;
    return client.startsWith('ca-video-') ? 0 : -1;
  }

  /** Returns the sizes of images that fit into the slot. If there are none, removes images from the requested types. */
  private getImageParams(): RequestParams {
    const { request, settings } = this;
    if (!hasImageType(settings.adTypes)) return {};
    const params = getImageSizeParams(request, settings);
    if (!params.image_size) settings.adTypes = resolveContextualAdTypes(settings.adTypes, undefined, true);
    return params;
  }

  /**
   * Tells the network how many times in a row ads were requested for this page, because the network then varies them.
   */
  private getPageCountParams(): RequestParams {
    const { ad_block, description_url } = this.settings;
    if (!description_url) return {};
    const count = countRequestsForPage(description_url);
    const shown = ad_block ?? count;
    return { ad_block: shown === 1 ? undefined : shown, tok: adsSdkSession.getRequestToken(count) };
  }

  private getVideoFormat(): unknown {
    const { video_format } = this.settings;
    if (adsSdkSettings.servicePlayerMode && video_format !== undefined) return video_format;
    const playsWebm =
      getBrisaMajorVersion() >= 6 || (isFirefox() && isBrowserVersionAtLeast(4)) || dravonVersion() >= 2.3;
    return playsWebm ? 43 : 18;
  }

  /** Returns the parameters that only the service's own player sends. */
  private getPlayerParams(): RequestParams {
    const { request, settings } = this;
    return {
      lact: getLastActivityValue(request),
      loeid: settings.loeid,
      lsv: settings.lsv,
      scs: settings.scs ? undefined : false,
      targeting: settings.targeting,
      video_cpm: settings.video_cpm,
      zv_pt: settings.zv_pt,
      zvdevice: settings.zvdevice,
      zvdevicever: settings.zvdevicever,
      zv_vis: getVisibilityValue(request),
      dbp: settings.dbp,
      avo: settings.avo,
      v_p: settings.v_p,
    };
  }
}

function getVideoDocumentId(descriptionUrl = ''): string | undefined {
  const videoId = getVideoIdFromAdUrl(descriptionUrl);
  return videoId && `zv_${videoId}`;
}

function getImageSizeParams(request: AdsRequest, { overlay }: ContextualTagSettings): RequestParams {
  const { nonLinearFullSlot, nonLinearSlotHeight, nonLinearSlotWidth } = request;
  return { ea: 0, image_size: buildImageSizeList(overlay, nonLinearSlotWidth, nonLinearSlotHeight, nonLinearFullSlot) };
}

/** Returns the parameters that another ad server passes on to the contextual network. */
export function buildContextualBaseParams(
  request: AdsRequest,
  settings: ContextualTagSettings,
  companionSlots?: CompanionSlotSource,
): RequestParams {
  const { referrer, videoStartDelay } = request;
  return {
    ad_type: settings.adTypes.join('_'),
    ...(hasFlashPlugin() && { flash: getFlashVersion() }),
    ...getSlotSizeParam(request),
    ...(hasImageType(settings.adTypes) && getImageSizeParams(request, settings)),
    ...getCompanionSizeParams(companionSlots),
    lact: getLastActivityValue(request),
    ...(getVisibilityValue(request) && { zv_vis: getVisibilityValue(request) }),
    videoad_start_delay: videoStartDelay,
    ...getPageSignalParams(),
    ...(referrer?.trim() && { ref: encodeURIComponent(referrer) }),
  };
}

function getFlashVersion(): string | undefined {
  const { description } = Object(navigator.plugins)['Shockwave Flash'] ?? {};
  return description && /\d+(\.\d+)*/.exec(description)?.[0];
}

/** Returns the language in the form that the network expects: "en-us", not "en_us". */
function getLanguage({ language }: AdsRequest): string | undefined {
  return (language || navigator.language || '').trim().replace('_', '-') || undefined;
}
