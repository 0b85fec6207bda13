import { adsSdkSession } from '../core/session';
import type { AdsRequest } from '../model/ads-request';
import type { VastAd } from '../model/vast-ad';
import { AdList, isStandaloneAd } from './ad-list';

/** Ads that replace each other: the next one is only used if all before it have failed. */
export class WaterfallAdList extends AdList {
  protected override selectAds(): readonly VastAd[] {
    return this.answeredAds.filter(isStandaloneAd);
  }

  protected override hasOwnAdLeft(): boolean {
    return super.hasOwnAdLeft() && this.handedOutCount === this.failedCount;
  }

  protected override takeAd(ad: VastAd): VastAd {
    adsSdkSession.fallbackIndex = getWaterfallIndex(this.childList ? this.ads[this.index] : ad);
    return super.takeAd(ad);
  }

  protected override followWrapper(ad: VastAd, request: AdsRequest): Promise<void> {
    adsSdkSession.fallbackIndex = -1;
    return super.followWrapper(ad, request);
  }

  /**
   * Returns the ads to play. If an ad has failed, first restarts the time limit for requests, because the ad may have
   * failed long after its response.
   */
  override collectAllAds(): Promise<VastAd[]> {
    if (this.failedCount > 0) this.fetcher.restartTimeLimit();
    return super.collectAllAds();
  }

  /** Returns the number of ads that haven't been tried yet. */
  getAdsLeft(): number {
    const { ads, childList, index } = this;
    return ads.length - index - 1 + (childList instanceof WaterfallAdList ? childList.getAdsLeft() : 0);
  }
}

/** Returns the ad's position among ads that replace each other, or -1 if nothing can replace the ad. */
export function getWaterfallIndex({ extensions }: VastAd): number {
  return extensions.waterfall?.fallbackIndex ?? -1;
}

/** Marks the ad and its wrappers as failed. Their lists then return a replacement. */
export function markAdFailed(ad: VastAd): void {
  for (let failed: VastAd | undefined = ad; failed && !failed.hasFailed; failed = failed.wrapperParent) {
    failed.hasFailed = true;
    if (failed.adList) failed.adList.failedCount++;
  }
}

/**
 * Returns the list that has a replacement for the ad: the ad's own list or, if that has none left, the one of a
 * wrapper.
 */
export function findWaterfallWithAdsLeft(ad: VastAd): WaterfallAdList | undefined {
  for (const { adList } of [ad, ...ad.getWrappers()]) {
    if (adList instanceof WaterfallAdList && adList.getAdsLeft() > 0) return adList;
  }
  return undefined;
}
