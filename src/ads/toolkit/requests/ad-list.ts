import { servicePattern } from '../../../base/page/service-settings';
import { flatMap } from '../../../base/values/flat-map';
import { getFlagIgnoreCase } from '../../boolean-flags';
import { AdError, adErrors, createAdLoadError } from '../core/ad-errors';
import { adsSdkSettings } from '../core/settings';
import { addCardCompanions } from '../creatives/card-companions';
import { buildErrorMacros, buildTrackingMacros } from '../model/ad-macros';
import type { AdsRequest } from '../model/ads-request';
import type { VastAd } from '../model/vast-ad';
import { sendTrackingPings } from '../tracking/tracking-urls';
import type { AdResponseFetcher } from './ad-response-fetcher';
import { chooseCreative, getReservedPlaces } from './creative-choice';
import { computeRequestFingerprint } from './fingerprint';

const [TIMEOUT] = adErrors.requestTimeout;
const [NETWORK_ERROR] = adErrors.networkError;
/**
 * If the response to which a wrapper refers fails with one of these codes, the wrapper's servers get this code. For all
 * other errors, they get the code for an empty wrapper.
 */
const wrapperErrors: readonly number[] = [200, 300, TIMEOUT, 302, 303, NETWORK_ERROR];

/**
 * The ads of one response, in playing order. A wrapper, which refers to another response, is replaced by the ads from
 * there.
 */
export class AdList {
  private multipleAdsAllowed = true;
  private followWrappers = true;
  protected ads = this.selectAds();
  /** Index of the ad that was loaded last, or that has failed to load. */
  protected index = -1;
  /** If the current ad is a wrapper: the ads of the response to which it refers. */
  protected childList: AdList | undefined;
  handedOutCount = 0;
  failedCount = 0;

  constructor(
    protected readonly answeredAds: readonly VastAd[],
    private readonly request: AdsRequest,
    protected readonly fetcher: AdResponseFetcher,
  ) {
    for (const ad of answeredAds) ad.adList = this;
  }

  /** Returns the ads that are numbered as a series, in this order. If there are none, returns the single ads. */
  protected selectAds(): readonly VastAd[] {
    const podAds = this.answeredAds.filter((ad) => getPodSequence(ad) > 0);
    const standaloneAds = this.answeredAds.filter(isStandaloneAd);
    if (!this.multipleAdsAllowed) return standaloneAds.slice(0, 1);
    return podAds.length > 0 ? podAds.sort((a, b) => getPodSequence(a) - getPodSequence(b)) : standaloneAds;
  }

  hasNextAd(): boolean {
    return this.childList?.hasNextAd() || this.hasOwnAdLeft();
  }

  protected hasOwnAdLeft(): boolean {
    return this.index + 1 < this.ads.length;
  }

  /** Returns the next ad that can be loaded. If there is none, rejects with the last error. */
  async nextAd(): Promise<VastAd> {
    while (this.hasNextAd() || this.childList) {
      try {
        const ad = this.childList ? await this.continueChildList(this.childList) : await this.advance();
        if (ad) return ad;
      } catch (error) {
        const isOver = !adsSdkSettings.servicePlayerMode && (error as AdError).code === TIMEOUT;
        if (isOver || !this.hasNextAd()) throw error;
      }
    }
    throw createAdLoadError(adErrors.noAdsLeft);
  }

  /** Returns the next ad. If this is a wrapper, returns nothing, and `childList` then contains the wrapper's ads. */
  private async advance(): Promise<VastAd | undefined> {
    this.index++;
    const ad = this.ads[this.index];
    const vast2TrackingUrl = ad.getVast2TrackingUrl();
    if (!vast2TrackingUrl && !ad.isWrapper()) return this.takeAd(ad);
    const { maxWrapperLevels } = adsSdkSettings;
    if (ad.getWrappers().length >= maxWrapperLevels) {
      throw pingAdErrorUrls(ad, createAdLoadError(adErrors.tooManyWrappers, undefined, maxWrapperLevels));
    }
    if (!vast2TrackingUrl && !this.followWrappers) throw createAdLoadError(adErrors.wrappersForbidden);
    const request = this.request.cloneForTag(vast2TrackingUrl ?? ad.vastAdTagUri);
    if (!vast2TrackingUrl) request.fingerprint = computeRequestFingerprint(ad.vastAdTagUri, request.adContainerElement);
    await this.followWrapper(ad, request);
    return undefined;
  }

  protected async followWrapper(ad: VastAd, request: AdsRequest): Promise<void> {
    // If the wrapper's own response contains the ad to which it refers, nothing is requested.
    request.adsResponse = ad.extensions.LocalRedirect?.inlineAd;
    try {
      const response = await this.fetcher.fetch(request);
      if (!(response instanceof AdList)) throw createAdLoadError(adErrors.playlistAsSource);
      response.adopt(ad, this.multipleAdsAllowed);
      this.childList = response;
    } catch (error) {
      throw pingAdErrorUrls(ad, describeWrapperError(error));
    }
  }

  /**
   * Applies the restrictions of the wrapper through which this list was loaded. If `wrapper` is an ad itself, only one
   * ad may replace it.
   */
  private adopt(wrapper: VastAd, multipleAdsAllowed: boolean): void {
    for (const ad of this.answeredAds) ad.wrapperParent = wrapper;
    this.multipleAdsAllowed = multipleAdsAllowed && wrapper.isWrapper() && wrapper.allowMultipleAds;
    this.followWrappers = wrapper.isWrapper() && wrapper.followAdditionalWrappers;
    this.ads = this.selectAds();
  }

  private async continueChildList(list: AdList): Promise<VastAd | undefined> {
    const wrapper = this.ads[this.index];
    if (list.hasNextAd()) {
      let ad: VastAd;
      try {
        ad = await list.nextAd();
      } catch (error) {
        this.childList = undefined;
        throw pingAdErrorUrls(wrapper, error as AdError);
      }
      return this.takeAd(ad);
    }
    this.childList = undefined;
    if (list.handedOutCount === 0) pingAdErrorUrls(wrapper, createAdLoadError(adErrors.emptyWrapper));
    return undefined;
  }

  /**
   * Selects the ad's creative and counts the ad. Called in the ad's own list, then in the lists of all its wrappers.
   */
  protected takeAd(ad: VastAd): VastAd {
    if (!ad.selectedCreative) this.selectCreative(ad);
    this.handedOutCount++;
    return ad;
  }

  private selectCreative(ad: VastAd): void {
    const creative = chooseCreative(ad, this.request);
    reportReservedPlaces(ad);
    ad.setSelectedCreative(creative);
    if (!creative) throw refuseAd(ad);
    addCardCompanions(ad);
  }

  /** Returns all ads that can be loaded. Rejects after a timeout, or if there are none. */
  async collectAllAds(): Promise<VastAd[]> {
    const collected: VastAd[] = [];
    let lastError: AdError | undefined;
    while (this.hasNextAd()) {
      try {
        collected.push(await this.nextAd());
        lastError = undefined;
      } catch (error) {
        lastError = createAdLoadError(adErrors.malformedVast, error);
        if (lastError.code === TIMEOUT) throw createAdLoadError(adErrors.requestTimeout);
      }
    }
    if (collected.length > 0) return collected;
    throw toToldError(lastError ?? createAdLoadError(adErrors.noValidAds));
  }
}

function getPodSequence({ extensions, sequence }: VastAd): number {
  return sequence === -1 ? (extensions.pod?.sequence ?? -1) : sequence;
}

export const isStandaloneAd = (ad: VastAd) => getPodSequence(ad) === -1;

/**
 * An ad server may reserve a place for an overlay, but send none. Reports an impression for each such place, because an
 * ad could have been shown there.
 */
function reportReservedPlaces(ad: VastAd): void {
  const urls = flatMap(getReservedPlaces(ad), () => ad.impressionUrls);
  if (urls.length === 0) return;
  sendTrackingPings(urls, { ...buildTrackingMacros(ad), ...(ad.isRondelChain() && { FILLED_OPPORTUNITY: 0 }) });
}

function refuseAd(ad: VastAd): AdError {
  const isEmpty = ad.creatives.length === 0;
  const template = isEmpty ? adErrors.malformedVast : ad.isLinear() ? adErrors.noAssets : adErrors.nonLinearTooLarge;
  const error = createAdLoadError(template);
  error.isIntended = getFlagIgnoreCase(ad.getMergedAdParameters(), 'rm');
  return pingAdErrorUrls(ad, error);
}

function describeWrapperError(error: unknown): AdError {
  const isTold = error instanceof AdError && wrapperErrors.includes(error.code);
  return isTold ? error : createAdLoadError(adErrors.emptyWrapper);
}

/** Returns the error that the ad's servers get. A broken connection has the same code as a timeout there. */
function toToldError(error: AdError): AdError {
  return error.code === NETWORK_ERROR ? createAdLoadError(adErrors.requestNetwork) : error;
}

/**
 * Reports the error to the ad's servers, and returns it. Leaves out the service's own server for empty wrappers,
 * because they are already counted there.
 */
function pingAdErrorUrls(ad: VastAd, error: AdError): AdError {
  if (error.isIntended) return error;
  const isCounted = adsSdkSettings.servicePlayerMode && error.code === adErrors.emptyWrapper[0];
  const isCounter = (url: string) => servicePattern.test(url) && /\/api\/stats\/ads\b/.test(url);
  const urls = isCounted ? ad.errorUrls.filter((url) => !isCounter(url)) : ad.errorUrls;
  sendTrackingPings(urls, buildErrorMacros(toToldError(error), ad));
  return error;
}
