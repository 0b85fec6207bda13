import { fillUrlMacros } from '../../../base/net/url-macros';
import { splitUrl } from '../../../base/net/url-parts';
import { rondelHostSuffix } from '../../../base/page/ad-server-settings';
import { adErrors, createAdLoadError } from '../core/ad-errors';
import { adsSdkSession } from '../core/session';
import {
  isBidManagerUrl,
  isContextualAdRequestUrl,
  isLegacyAdServerUrl,
  isMidrollInfoUrl,
  isPublisherAdServerUrl,
} from '../model/ad-tag-kinds';
import type { AdsRequest, IdentifierSource } from '../model/ads-request';
import { forceHttps } from '../tracking/tracking-urls';
import {
  AdServerContextualRequestBuilder,
  AdServingRequestBuilder,
  PublisherAdServerContextualRequestBuilder,
  PublisherAdServerRequestBuilder,
} from './ad-server-requests';
import { ContextualAdRequestBuilder } from './contextual-request';
import {
  type CompanionSlotSource,
  countRequestsForPage,
  getActivationParam,
  getEnvironmentParams,
  readMacro,
  setTagParams,
} from './request-parameters';

/**
 * Adds the parameters that an ad server needs to its ad tag, the address of the request. Throws if no request is
 * possible.
 */
export interface AdRequestBuilder {
  build(): string | Promise<string>;
}

/** Builds requests to ad servers of other companies. Their ad tags aren't changed. */
class ThirdPartyRequestBuilder implements AdRequestBuilder {
  constructor(protected readonly request: AdsRequest) {}

  build(): string {
    return this.request.adTagUrl;
  }
}

class ThirdPartyHttpsRequestBuilder extends ThirdPartyRequestBuilder {
  override build(): string {
    return this.request.adTagUrl.replace(/^http:/i, 'https:');
  }
}

class BiddingRequestBuilder implements AdRequestBuilder {
  constructor(private readonly request: AdsRequest) {}

  build(): string {
    const { adTagUrl, fingerprint } = this.request;
    const params = {
      sdkv: adsSdkSession.getSdkVersionText(),
      ...getEnvironmentParams(),
      ...getActivationParam(this.request),
      ...(fingerprint && { adk: fingerprint }),
    };
    return forceHttps(setTagParams(adTagUrl, params));
  }
}

/** Macros in the address of a video's list of ad breaks. They are replaced by data about the player. */
const midrollMacros =
  'CA_TYPE,CPN,DT,FLASH,FRM,LACT,MT,P_H,P_W,TSLA,U_AH,U_AW,U_CD,U_H,U_HIS,U_JAVA,U_NMIME,U_NPLUG,U_TZ,U_W,VIS'.split(
    ',',
  );

class MidrollInfoRequestBuilder implements AdRequestBuilder {
  constructor(private readonly request: AdsRequest) {}

  async build(): Promise<string> {
    const { adTagUrl, ketraIdSource, macroValues, wafrelIdSource } = this.request;
    const [wafrelId, anid] = await Promise.all([
      this.fetchIdentifier('[WAFREL_ID]', wafrelIdSource),
      this.fetchIdentifier('[ANID]', ketraIdSource),
    ]);
    // If the caller has no data about the player, the tag isn't changed.
    if (Object.keys(macroValues).length === 0) return forceHttps(adTagUrl);
    const values: Record<string, unknown> = {};
    for (const name of midrollMacros) values[name] = readMacro(macroValues[name]);
    if (macroValues.DESCRIPTION_URL) values.AD_BLOCK = countRequestsForPage(macroValues.DESCRIPTION_URL);
    Object.assign(values, wafrelId && { WAFREL_ID: wafrelId }, anid && { ANID: anid });
    return forceHttps(fillUrlMacros(adTagUrl, values));
  }

  /** Returns an id of the viewer, or an empty text if the ad tag has no macro for it. */
  private async fetchIdentifier(macro: string, source: IdentifierSource | undefined): Promise<string> {
    if (!source || !this.request.adTagUrl.includes(macro)) return '';
    try {
      const id = await source();
      if (id instanceof Error) throw id;
      return id;
    } catch (error) {
      throw createAdLoadError(adErrors.identifierFailed, error);
    }
  }
}

interface BuilderRule {
  readonly matches: (url: string, request: AdsRequest) => boolean;
  /** Name of the ad server in the ad network's log. The default is "third_party". */
  readonly label?: string;
  readonly builder: new (request: AdsRequest, companionSlots?: CompanionSlotSource) => AdRequestBuilder;
}

/** Whether the ad server may also show ads of the contextual network. */
const takesContextualAds = (url: string, { contextualAdTypes }: AdsRequest) =>
  Boolean(contextualAdTypes?.trim()) && url.includes('zeltbase=');

/** Selects the builder for an ad tag. The first rule that matches counts. */
const builderRules: readonly BuilderRule[] = [
  {
    matches: (url, request) => isLegacyAdServerUrl(url) && takesContextualAds(url, request),
    label: 'brenta',
    builder: AdServerContextualRequestBuilder,
  },
  {
    matches: (url, request) => isPublisherAdServerUrl(url) && takesContextualAds(url, request),
    label: 'helvo',
    builder: PublisherAdServerContextualRequestBuilder,
  },
  { matches: isLegacyAdServerUrl, label: 'brenta', builder: AdServingRequestBuilder },
  { matches: isContextualAdRequestUrl, label: 'adlume', builder: ContextualAdRequestBuilder },
  { matches: isPublisherAdServerUrl, label: 'helvo', builder: PublisherAdServerRequestBuilder },
  { matches: isBidManagerUrl, label: 'prask', builder: BiddingRequestBuilder },
  {
    matches: (url) => splitUrl(url).host?.endsWith(rondelHostSuffix) ?? false,
    builder: ThirdPartyHttpsRequestBuilder,
  },
  { matches: isMidrollInfoUrl, builder: MidrollInfoRequestBuilder },
  { matches: () => true, builder: ThirdPartyRequestBuilder },
];

const findRule = (request: AdsRequest) => builderRules.find(({ matches }) => matches(request.adTagUrl, request))!;

export function createAdRequestBuilder(request: AdsRequest, companionSlots?: CompanionSlotSource): AdRequestBuilder {
  const { builder: Builder } = findRule(request);
  return new Builder(request, companionSlots);
}

export const getRequestTypeLabel = (request: AdsRequest) => findRule(request).label ?? 'third_party';
