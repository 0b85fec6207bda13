import { parseXmlDocument } from '../../../base/dom/xml-documents';
import { type PromiseAjaxError, sendPromiseRequest } from '../../../base/net/promise-requests';
import { addUrlParams } from '../../../base/net/query-strings';
import type { RequestOptions } from '../../../base/net/requests';
import { joinUrl, splitUrl } from '../../../base/net/url-parts';
import { postRequestPattern } from '../../../base/page/ad-server-settings';
import { isSecureUrl } from '../../../base/page/service-settings';
import { hasOwn } from '../../../base/values/own-properties';
import { AdError, adErrors, createAdLoadError } from '../core/ad-errors';
import { adsSdkSettings } from '../core/settings';
import { readUrlParams } from '../core/url-params';
import type { CuePointSchedule } from '../model/ad-break-schedule';
import { isMidrollInfoUrl, isPublisherAdServerUrl } from '../model/ad-tag-kinds';
import type { AdsRequest } from '../model/ads-request';
import { getEndcapCards, selectEndcapCompanion } from '../model/end-cap';
import type { VastAd } from '../model/vast-ad';
import { parseAdRules } from '../parsing/ad-rules-parser';
import { parseVastAds } from '../parsing/vast-parser';
import { parseVmap } from '../parsing/vmap-parser';
import { getActivityMonitor } from '../tracking/activity-monitor';
import { getLatencyLogger } from '../tracking/latency-logger';
import { sendAdsSdkLogPing } from '../tracking/log-ping';
import { addGedParameter, upgradeToHttpsIfAllowed } from '../tracking/tracking-urls';
import { AdList, isStandaloneAd } from './ad-list';
import { createAdRequestBuilder, getRequestTypeLabel } from './ad-request-builders';
import type { ParsedAdResponse } from './parsed-ad-response';
import type { CompanionSlotSource } from './request-parameters';
import { getWaterfallIndex, WaterfallAdList } from './waterfall-list';

enum LogId {
  Requested = 17,
  Failed = 18,
}

/** Codes for failed requests in the ad network's log. */
enum FailureCode {
  HttpError = 6,
  Timeout = 8,
}

type ResponseParser = (document: XMLDocument, request: AdsRequest) => ParsedAdResponse;

/** Parsers for responses, by the name of the root element. */
const responseParsers: Readonly<Record<string, ResponseParser>> = {
  VAST: (document) => ({ ads: parseVastAds(document) }),
  'vmap:VMAP': (document, request) => ({ schedule: parseVmap(document, request) }),
  Playlist: (document, request) => ({ schedule: parseAdRules(document, request) }),
};

/** What a page with the toolkit can add to ad requests. The service's player leaves this out. */
export interface RequestSurroundings {
  readonly companionSlots?: CompanionSlotSource;
  /** Tells the page's ad library about the video, before the ad server is asked. Called once for each break. */
  readonly startPublisherTagSync?: (request: AdsRequest) => Promise<void>;
}

/**
 * Loads the responses for one break: that of its ad tag, then those to which wrappers refer. All have one common time
 * limit.
 */
export class AdResponseFetcher {
  private deadline = 0;
  /** When the last response was requested, in ms since 1970. */
  private requestTime = Date.now();
  private publisherTagSync: Promise<void> | undefined;
  private isGivenUp = false;
  private cancelRequest = () => {};

  constructor(
    private readonly timeout: number,
    private readonly surroundings: RequestSurroundings = {},
  ) {
    this.restartTimeLimit();
  }

  restartTimeLimit(): void {
    this.deadline = performance.now() + this.timeout;
  }

  /** Cancels the request. It then reports neither a response nor an error. */
  giveUp(): void {
    this.isGivenUp = true;
    this.cancelRequest();
  }

  async fetch(request: AdsRequest): Promise<AdList | CuePointSchedule> {
    const { adsResponse } = request;
    const isGiven = typeof adsResponse === 'string' ? adsResponse.trim() : adsResponse;
    const answer = isGiven ? adsResponse! : await this.fetchAdTagResponse(request);
    const { ads, schedule } = parseResponse(answer, request);
    if (schedule) {
      // Loading times are only measured for single ads, not for schedules.
      getLatencyLogger().stopLatencyLogging();
      return schedule;
    }
    if (!ads) throw createAdLoadError(adErrors.emptyVast);
    getLatencyLogger().allowLatencySending();
    for (const ad of ads) completeAd(ad, request, this.requestTime);
    const firstStandalone = ads.find(isStandaloneAd);
    const isWaterfall = firstStandalone && getWaterfallIndex(firstStandalone) >= 0;
    return new (isWaterfall ? WaterfallAdList : AdList)(ads, request, this);
  }

  private async fetchAdTagResponse(request: AdsRequest): Promise<string> {
    const { adTagUrl } = request;
    const { companionSlots, startPublisherTagSync } = this.surroundings;
    if (isPublisherAdServerUrl(adTagUrl)) await (this.publisherTagSync ??= startPublisherTagSync?.(request));
    if (!isDecodable(adTagUrl)) throw createAdLoadError(adErrors.invalidAdTag, undefined, adTagUrl);
    const ged = await fetchEngagement();
    const url = await buildRequestUrl(request, companionSlots);
    const rt = getRequestTypeLabel(request);
    sendAdsSdkLogPing(LogId.Requested, { rt }, true);
    try {
      return await this.sendWithRetry(buildSentRequest(upgradeToHttpsIfAllowed(addGedParameter(url, ged)), request));
    } catch (error) {
      if (this.isGivenUp) return new Promise(() => {});
      const isTimeout = isTimeoutError(error);
      const ec = isTimeout ? FailureCode.Timeout : FailureCode.HttpError;
      sendAdsSdkLogPing(LogId.Failed, { rt: rt === 'prask' ? 'third_party' : rt, ec }, true);
      throw createAdLoadError(isTimeout ? adErrors.requestTimeout : adErrors.networkError, error);
    }
  }

  /**
   * Sends the request with cookies. If it fails, but not by a timeout, tries again without cookies: browsers block a
   * response with `Access-Control-Allow-Origin: *` if the request had cookies.
   */
  private async sendWithRetry(options: SentRequest): Promise<string> {
    try {
      return await this.send(options, true);
    } catch (error) {
      if (isTimeoutError(error)) throw error;
      return this.send(options, false);
    }
  }

  private async send({ url, ...options }: SentRequest, withCredentials: boolean): Promise<string> {
    const timeout = this.deadline - performance.now();
    if (timeout <= 0 || this.isGivenUp) throw createAdLoadError(adErrors.requestTimeout);
    this.requestTime = Date.now();
    const answer = sendPromiseRequest(url, {
      ...options,
      format: 'RAW',
      timeout,
      withCredentials,
      // Ad servers must not get the page's security token.
      skipXsrf: true,
    });
    this.cancelRequest = () => answer.cancel();
    return (await answer).responseText;
  }
}

/** Returns a description of the place where the ad will show, for ad servers. The text may be empty. */
function fetchEngagement(): Promise<string> {
  if (!adsSdkSettings.activityMonitorEnabled) return Promise.resolve('');
  return new Promise((resolve) => getActivityMonitor().fetchAdTagUrl(resolve));
}

async function buildRequestUrl(request: AdsRequest, companionSlots?: CompanionSlotSource): Promise<string> {
  try {
    return await createAdRequestBuilder(request, companionSlots).build();
  } catch (error) {
    throw createAdLoadError(adErrors.requestFailed, error);
  }
}

type SentRequest = { readonly url: string } & Pick<RequestOptions, 'method' | 'headers' | 'postBody'>;

/** Returns the request as it is sent. Some servers expect their parameters, or some of them, in the request's body. */
function buildSentRequest(url: string, { midrollHeaders, usePost }: AdsRequest): SentRequest {
  if (usePost && postRequestPattern.test(url)) {
    const { query, ...address } = splitUrl(url);
    return { url: joinUrl(address), method: 'POST', postBody: query };
  }
  if (!isMidrollInfoUrl(url)) return { url };
  // These headers contain the viewer's token, so they are only sent by https.
  const headers = isSecureUrl(url) ? midrollHeaders : undefined;
  const { post_data: postData } = adsSdkSettings.servicePlayerMode ? readUrlParams(url) : {};
  if (!postData) return { url, headers };
  return { url: addUrlParams(url, { post_data: undefined }), headers, method: 'POST', postBody: String(postData) };
}

function completeAd(ad: VastAd, request: AdsRequest, requestTime: number): void {
  const adCards = ad.extensions.InfoCards?.adCardSet?.getCards() ?? [];
  Object.assign(ad, { adsRequest: request, requestTime, adCards, endcapCards: getEndcapCards(adCards) });
  if (adsSdkSettings.usesCompanionsAsEndSlate) ad.endcapCompanion = selectEndcapCompanion(ad);
}

function parseResponse(answer: string | XMLDocument, request: AdsRequest): ParsedAdResponse {
  const document = typeof answer === 'string' ? parseXmlDocument(answer) : answer;
  const name = document.documentElement?.tagName;
  // If the XML is broken, some browsers return the part that they could read, with this element inside.
  const isBroken = document.getElementsByTagName('parsererror').length > 0;
  if (isBroken || !hasOwn(responseParsers, name)) throw createAdLoadError(adErrors.notUnderstood);
  try {
    return responseParsers[name](document, request);
  } catch (error) {
    throw createAdLoadError(adErrors.notUnderstood, error);
  }
}

function isDecodable(url: string): boolean {
  try {
    return Boolean(decodeURI(url));
  } catch {
    return false;
  }
}

function isTimeoutError(error: unknown): boolean {
  return error instanceof AdError || (error as PromiseAjaxError).errorCode === 'net.timeout';
}
