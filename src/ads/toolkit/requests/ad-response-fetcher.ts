import { parseXmlDocument } from '../../../base/dom/xml-documents';
import { type PromiseAjaxError, sendPromiseRequest } from '../../../base/net/promise-requests';
import { hasOwn } from '../../../base/values/own-properties';
import { AdError, adErrors, createAdLoadError } from '../core/ad-errors';
import type { AdsRequest } from '../model/ads-request';
import type { VastAd } from '../model/vast-ad';
import { parseVastAds } from '../parsing/vast-parser';
import { sendAdsSdkLogPing } from '../tracking/log-ping';
import { upgradeToHttpsIfAllowed } from '../tracking/tracking-urls';
import { createAdRequestBuilder } from './ad-request-builders';

enum LogId {
  Requested = 17,
  Failed = 18,
}

/** Why a request failed, as the ad network counts it. */
enum FailureCode {
  HttpError = 6,
  Timeout = 8,
}

/** Readers of answers, by the name of the root element. */
const responseParsers: Readonly<Record<string, (document: XMLDocument) => VastAd[]>> = { VAST: parseVastAds };

/** Gets the answers for one break: that of its ad tag and those of all wrappers on the way, within one time limit. */
export class AdResponseFetcher {
  private readonly deadline: number;

  constructor(timeout: number) {
    this.deadline = performance.now() + timeout;
  }

  async fetchAds(request: AdsRequest): Promise<VastAd[]> {
    const requestTime = Date.now();
    const text = request.adsResponse?.trim() ? request.adsResponse : await this.fetchAdTagResponse(request);
    const ads = parseResponse(text);
    for (const ad of ads) Object.assign(ad, { adsRequest: request, requestTime });
    return ads;
  }

  private async fetchAdTagResponse(request: AdsRequest): Promise<string> {
    if (!isDecodable(request.adTagUrl)) throw createAdLoadError(adErrors.invalidAdTag, undefined, request.adTagUrl);
    const url = upgradeToHttpsIfAllowed(await createAdRequestBuilder(request).build());
    const logFields = { rt: 'third_party' };
    sendAdsSdkLogPing(LogId.Requested, logFields, true);
    try {
      return await this.sendWithRetry(url);
    } catch (error) {
      const isTimeout = isTimeoutError(error);
      sendAdsSdkLogPing(
        LogId.Failed,
        { ...logFields, ec: isTimeout ? FailureCode.Timeout : FailureCode.HttpError },
        true,
      );
      throw createAdLoadError(isTimeout ? adErrors.requestTimeout : adErrors.networkError, error);
    }
  }

  /** A server that lets every page read its answers can't get cookies. */
  private async sendWithRetry(url: string): Promise<string> {
    try {
      return await this.send(url, true);
    } catch (error) {
      if (isTimeoutError(error)) throw error;
      return this.send(url, false);
    }
  }

  private async send(url: string, withCredentials: boolean): Promise<string> {
    const timeout = this.deadline - performance.now();
    if (timeout <= 0) throw createAdLoadError(adErrors.requestTimeout);
    const response = await sendPromiseRequest(url, { format: 'RAW', timeout, withCredentials });
    return response.responseText;
  }
}

function parseResponse(text: string): VastAd[] {
  const document = parseXmlDocument(text);
  const name = document.documentElement.tagName;
  // Some browsers put the error into the part that they could read.
  const isBroken = document.getElementsByTagName('parsererror').length > 0;
  if (isBroken || !hasOwn(responseParsers, name)) throw createAdLoadError(adErrors.notUnderstood);
  return responseParsers[name](document);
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
