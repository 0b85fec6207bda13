import { servicePattern } from '../../../base/page/service-settings';
import { type AdError, adErrors, createAdLoadError } from '../core/ad-errors';
import { adsSdkSettings } from '../core/settings';
import { buildErrorMacros } from '../model/ad-macros';
import type { VastAd } from '../model/vast-ad';
import { sendTrackingPings } from '../tracking/tracking-urls';
import type { AdResponseFetcher } from './ad-response-fetcher';

/** What the servers of a wrapper hear as it is. Any other error means to them that no ad came. */
const wrapperErrors = [200, 300, 301, 302];
const NETWORK_ERROR = 1012;

/** The ads of one answer, in the order in which they play. What a wrapper leads to takes the wrapper's place. */
export class AdList {
  constructor(
    private readonly ads: readonly VastAd[],
    private readonly fetcher: AdResponseFetcher,
    /** The one that has led to this answer. */
    private readonly wrapper?: VastAd,
    private readonly multipleAdsAllowed = true,
  ) {}

  /** Ads that can't be had are left out; without any ad it rejects with the last one's error. */
  async collectAllAds(): Promise<VastAd[]> {
    const collected: VastAd[] = [];
    let lastError = createAdLoadError(adErrors.noValidAds);
    for (const ad of this.selectAds()) {
      try {
        collected.push(...(await this.takeAd(ad)));
      } catch (error) {
        lastError = createAdLoadError(adErrors.malformedVast, error);
        pingAdErrorUrls(ad, lastError);
      }
    }
    if (collected.length === 0) throw lastError;
    return collected;
  }

  /** Ads with a number belong together; the others are for those who show only one. */
  private selectAds(): VastAd[] {
    const podAds = this.ads.filter(({ sequence }) => sequence > 0).sort((a, b) => a.sequence - b.sequence);
    const standaloneAds = this.ads.filter(({ sequence }) => sequence <= 0);
    if (!this.multipleAdsAllowed) return standaloneAds.slice(0, 1);
    return podAds.length > 0 ? podAds : standaloneAds;
  }

  private async takeAd(ad: VastAd): Promise<VastAd[]> {
    ad.wrapperParent = this.wrapper;
    if (ad.isWrapper()) return this.followWrapper(ad);
    const creative = ad.getLinearCreative();
    if (!creative?.mediaFiles.length) throw createAdLoadError(adErrors.noAssets);
    ad.setSelectedCreative(creative);
    return [ad];
  }

  private async followWrapper(ad: VastAd): Promise<VastAd[]> {
    const { maxWrapperLevels } = adsSdkSettings;
    if (ad.getWrappers().length >= maxWrapperLevels) {
      throw createAdLoadError(adErrors.tooManyWrappers, undefined, maxWrapperLevels);
    }
    if (this.wrapper && !this.wrapper.followAdditionalWrappers) throw createAdLoadError(adErrors.wrappersForbidden);
    try {
      const ads = await this.fetcher.fetchAds(ad.adsRequest!.cloneForTag(ad.vastAdTagUri));
      return await new AdList(ads, this.fetcher, ad, this.multipleAdsAllowed && ad.allowMultipleAds).collectAllAds();
    } catch (error) {
      throw describeWrapperError(error);
    }
  }
}

function describeWrapperError(error: unknown): unknown {
  const { code } = error as AdError;
  if (wrapperErrors.includes(code)) return error;
  return createAdLoadError(code === NETWORK_ERROR ? adErrors.requestNetwork : adErrors.emptyWrapper);
}

/** The service counts the breaks that stay empty by itself. */
function pingAdErrorUrls(ad: VastAd, error: AdError): void {
  const isEmpty = error.code === adErrors.emptyWrapper[0];
  const urls = ad.errorUrls.filter((url) => !(isEmpty && servicePattern.test(url) && /\/api\/stats\/ads\b/.test(url)));
  sendTrackingPings(urls, buildErrorMacros(error, ad));
}
