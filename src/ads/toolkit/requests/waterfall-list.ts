import { adsSdkSession } from '../core/session';
import type { AdsRequest } from '../model/ads-request';
import type { VastAd } from '../model/vast-ad';
import { AdList, isStandaloneAd } from './ad-list';

/** Ads that stand in for each other: the next one is there only for the case that all before have failed. */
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

  /** An ad may fail long after the answer's time limit: those that stand in for it get time of their own. */
  override collectAllAds(): Promise<VastAd[]> {
    if (this.failedCount > 0) this.fetcher.restartTimeLimit();
    return super.collectAllAds();
  }

  /** Ads that weren't tried yet. */
  getAdsLeft(): number {
    const { ads, childList, index } = this;
    return ads.length - index - 1 + (childList instanceof WaterfallAdList ? childList.getAdsLeft() : 0);
  }
}

/** -1 for an ad that stands in for no other. */
export function getWaterfallIndex({ extensions }: VastAd): number {
  return extensions.waterfall?.fallbackIndex ?? -1;
}

/** Lets the lists through which the ad came offer another one. */
export function markAdFailed(ad: VastAd): void {
  for (let failed: VastAd | undefined = ad; failed && !failed.hasFailed; failed = failed.wrapperParent) {
    failed.hasFailed = true;
    if (failed.adList) failed.adList.failedCount++;
  }
}

/** The innermost list that can replace the ad. */
export function findWaterfallWithAdsLeft(ad: VastAd): WaterfallAdList | undefined {
  for (const { adList } of [ad, ...ad.getWrappers()]) {
    if (adList instanceof WaterfallAdList && adList.getAdsLeft() > 0) return adList;
  }
  return undefined;
}
