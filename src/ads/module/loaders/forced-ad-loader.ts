/*
 * Fetches an ad response from the address in the ad config and hands its text to the base loader
 * inside the request. The constructor turns a type name into a request type, by which
 * sendAdsRequest picks the path: a companion goes straight to a function of the page, while other
 * types are fetched. An address on the short-link host is expanded by a web service before the
 * fetch. Errors from fetching and expanding end in fail, whereas a bad type or an empty address
 * throws straight to the caller.
 */
import { type PromiseAjaxError, sendPromiseRequest } from '../../../base/net/promise-requests';
import { addUrlParams } from '../../../base/net/query-strings';
import { splitUrl } from '../../../base/net/url-parts';
import { urlShortener } from '../../../base/page/ad-server-settings';
import { serviceProtocol } from '../../../base/page/service-settings';
import type { AdsRequest } from '../../toolkit/model/ads-request';
import type { AdModule } from '../ad-module';
import { AdSystem } from '../ads/player-ad';
import type { AdBreak } from '../breaks/ad-break';
import { showForcedMpu } from '../page-companions';
import { AdLoader } from './ad-loader';
import { AdRequestType } from './ad-request-type';

const TIMEOUT = 5000;

const requestTypes: Readonly<Record<string, AdRequestType | undefined>> = {
  INVIDEO: AdRequestType.Overlay,
  INSTREAM: AdRequestType.Instream,
  MPU: AdRequestType.Companion,
};

/** Loads an ad that is being tested. The page's address names it. */
export class ForcedAdLoader extends AdLoader {
  protected readonly adSystem = AdSystem.Zelt;

  constructor(adBreak: AdBreak, module: AdModule) {
    // The name is matched in any case, so "mpu" gives Companion (8). A missing or unknown name
    // gives 0, which sendAdsRequest rejects.
    super(adBreak, module, requestTypes[module.adConfig.forceAdType?.toUpperCase() ?? ''] ?? 0);
  }

  buildAdTagUrl(): string {
    return '';
  }

  protected override sendAdsRequest(request: AdsRequest): void {
    const { requestType } = this;
    const url = this.module.adConfig.forceAdUrl;
    if (!requestType) throw new Error(`Invalid request type: ${requestType}`);
    if (!url) throw new Error('Invalid empty URL');
    if (requestType === AdRequestType.Companion) showForcedMpu(url);
    else this.sendForcedAd(url, request).catch((error) => this.fail(error));
  }

  private async sendForcedAd(url: string, request: AdsRequest): Promise<void> {
    request.adsResponse = await fetchText(splitUrl(url).host === urlShortener.linkHost ? await expandUrl(url) : url);
    // The loader may be disposed while the text is on its way, and the request must not go on
    // then.
    if (!this.isDisposed()) super.sendAdsRequest(request);
  }
}

async function expandUrl(shortUrl: string): Promise<string> {
  const { host, key } = urlShortener;
  if (!key) throw new Error('No key for short links.');
  const answer: unknown = JSON.parse(
    await fetchText(addUrlParams(`${serviceProtocol}://${host}/shortener/v1/url`, { key, shortUrl })),
  );
  // The answer is valid JSON but may still be null or a plain value, and null would break the
  // destructuring below.
  if (!answer || typeof answer !== 'object') throw new Error('Invalid expanded forced ad URL.');
  const { longUrl } = answer as { longUrl?: string };
  if (!longUrl) throw new Error('Missing forced ad URL information.');
  return addUrlParams(longUrl, { video_format: '43' });
}

async function fetchText(url: string): Promise<string> {
  try {
    const options = { format: 'RAW', timeout: TIMEOUT, withCredentials: true, skipXsrf: true } as const;
    return (await sendPromiseRequest(url, options)).responseText;
  } catch (error) {
    // A timeout gets its own message because it has no useful status. Other failures report the
    // status, or undefined if the error carries no request.
    const { errorCode, request } = error as PromiseAjaxError;
    if (errorCode === 'net.timeout') throw new Error(`${url} timed out`);
    throw new Error(`Problem loading ${url} with status code ${request?.status}`);
  }
}
