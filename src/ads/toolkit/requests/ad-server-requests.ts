import { addUrlParams } from '../../../base/net/query-strings';
import { getAdsExperimentRegistry } from '../core/experiments';
import { adsSdkSession, drawRandomId } from '../core/session';
import { adsSdkSettings } from '../core/settings';
import { readUrlParams } from '../core/url-params';
import type { AdsRequest } from '../model/ads-request';
import { forceHttps, isUsableHttpUrl } from '../tracking/tracking-urls';
import { AdTagUrl } from './ad-tag-url';
import { buildContextualBaseParams } from './contextual-request';
import {
  buildImageSizeList,
  type ContextualTagSettings,
  createContextualTagSettings,
  readOverlayFlag,
  resolveContextualAdTypes,
} from './contextual-tag-settings';
import {
  type CompanionSlotSource,
  getActivationParam,
  getCapabilityBits,
  getEnvironmentParams,
  getProgramParams,
  type RequestParams,
  setTagParams,
  toHex,
} from './request-parameters';

/** Old names of the output format. In ad tags, the current name replaces them. */
const oldOutputs = ['vast', 'xml_vast2'];
const OUTPUT = 'xml_vast3';

/**
 * Builds requests for ad tags with parameters in the path. The toolkit's values replace the publisher's. Where the
 * toolkit has none, the publisher's stay.
 */
export class AdServingRequestBuilder {
  constructor(
    protected readonly request: AdsRequest,
    protected readonly companionSlots?: CompanionSlotSource,
  ) {}

  build(): string {
    return forceHttps(this.completeTag().toString());
  }

  protected completeTag(): AdTagUrl {
    const { request } = this;
    const tag = new AdTagUrl(request.adTagUrl);
    const { frm, osd, sdr } = getEnvironmentParams();
    const params: RequestParams = {
      dc_sdkv: adsSdkSession.getSdkVersionText(),
      dc_sdki: toHex(getCapabilityBits()),
      dc_submodel: adsSdkSession.submodel,
      dc_adk: request.fingerprint,
      dc_eid: getAdsExperimentRegistry().getActiveAdsExperimentIds(),
      dc_rfl: adsSdkSettings.pageContextValue,
      dc_js: getProgramParams(request).js,
      dc_frm: frm,
      dc_osd: osd,
      dc_sdr: sdr,
      dcmt: 'text/xml',
      ...getActivationParam(request),
    };
    for (const name of Object.keys(params)) if (String(params[name] ?? '')) tag.setPathParam(name, params[name]);
    if (tag.getPathParam('dc_output')?.some((output) => oldOutputs.includes(output))) {
      tag.setPathParam('dc_output', OUTPUT);
    }
    return tag;
  }
}

/** Builds requests in which ads of the contextual network compete with the ad server's own ads. */
export class AdServerContextualRequestBuilder extends AdServingRequestBuilder {
  private readonly settings = createCompetitionSettings(this.request);

  protected override completeTag(): AdTagUrl {
    const tag = super.completeTag();
    const params = buildContextualBaseParams(this.request, this.settings, this.companionSlots);
    tag.setPathParam('zeltparams', joinParams({ ...params, sdkv: adsSdkSession.getSdkVersionText() }));
    return tag;
  }
}

/** Builds requests for ad tags with parameters in the query. The toolkit's values replace the publisher's. */
export class PublisherAdServerRequestBuilder {
  constructor(
    protected readonly request: AdsRequest,
    protected readonly companionSlots?: CompanionSlotSource,
  ) {
    if (adsSdkSettings.servicePlayerMode) adsSdkSession.secondSessionId = drawRandomId();
  }

  build(): string {
    return forceHttps(setTagParams(this.request.adTagUrl, this.collectParameters()));
  }

  private collectParameters(): RequestParams {
    const { request } = this;
    const { appName, companionSlotSizes, publisherProvidedId, submodel } = adsSdkSession;
    const { nonLinearFullSlot, nonLinearSlotHeight, nonLinearSlotWidth } = request;
    const eid = getAdsExperimentRegistry().getActiveAdsExperimentIds();
    const overlay = readOverlayFlag(request.adTagUrl);
    const sizes = adsSdkSettings.servicePlayerMode ? undefined : companionSlotSizes;
    const isOutputOld = oldOutputs.includes(String(readUrlParams(request.adTagUrl).output));
    return {
      ...(eid && { eid }),
      sdkv: adsSdkSession.getSdkVersionText(),
      sdki: toHex(getCapabilityBits()),
      correlator: adsSdkSession.secondSessionId,
      scor: adsSdkSession.sessionId,
      ...(request.fingerprint && { adk: request.fingerprint }),
      ...getProgramParams(request),
      ...getEnvironmentParams(),
      ...getActivationParam(request),
      zeltsz: buildImageSizeList(overlay, nonLinearSlotWidth, nonLinearSlotHeight, nonLinearFullSlot),
      ...takeFallbackIndex(),
      ...(publisherProvidedId && { ppid: publisherProvidedId }),
      url: appName ?? [request.location, request.referrer].find((url) => url && isUsableHttpUrl(url)) ?? 'null',
      ...(submodel && { submodel }),
      ...(sizes && { ciu_szs: joinSlotSizes(sizes) }),
      ...(isOutputOld && { output: OUTPUT }),
      // Removes this parameter, because the server would count the request as an impression.
      impl: undefined,
      unviewed_position_start: 1,
    };
  }
}

export class PublisherAdServerContextualRequestBuilder extends PublisherAdServerRequestBuilder {
  private readonly settings = createCompetitionSettings(this.request);

  override build(): string {
    const params = buildContextualBaseParams(this.request, this.settings, this.companionSlots);
    const zeltparams = joinParams({
      ...params,
      sdkv: adsSdkSession.getSdkVersionText(),
      sdki: toHex(getCapabilityBits()),
    });
    return addUrlParams(super.build(), { zeltparams });
  }
}

/**
 * Returns the settings with which ads of the contextual network compete with the ad server's own, and activates that
 * network's experiments. `contextualAdTypes` names the types to request.
 */
function createCompetitionSettings({ contextualAdTypes, contextualExperimentIds }: AdsRequest): ContextualTagSettings {
  const settings = createContextualTagSettings();
  settings.adTypes = resolveContextualAdTypes(settings.adTypes, contextualAdTypes);
  getAdsExperimentRegistry().forceExperiments(contextualExperimentIds ?? '');
  return settings;
}

/**
 * Returns the parameter that tells the last ad's position among ads that replace each other. Only one request sends it.
 */
function takeFallbackIndex(): RequestParams {
  const { fallbackIndex } = adsSdkSession;
  adsSdkSession.fallbackIndex = undefined;
  return fallbackIndex === undefined ? {} : { fbidx: fallbackIndex };
}

const joinSlotSizes = (slots: NonNullable<typeof adsSdkSession.companionSlotSizes>) =>
  slots
    .filter((sizes) => sizes.length > 0)
    .map((sizes) => sizes.map((size) => size.join('x')).join('|'))
    .join();

const joinParams = (params: RequestParams) =>
  Object.keys(params)
    .map((name) => `${name}=${params[name] ?? ''}`)
    .join('&');
