import type { VastAd } from '../model/vast-ad';
import { VideoAdsManager } from './video-ads-manager';

/** By the way in which an ad is played. */
const adsManagers = { video: VideoAdsManager };

function getAdPlaybackType(ad: VastAd): keyof typeof adsManagers | undefined {
  return ad.isLinear() ? 'video' : undefined;
}

/** The first ad decides for all of one answer. */
export function createAdsManager(ads: readonly VastAd[]): VideoAdsManager {
  if (ads.length === 0) throw new Error('Ads manager creation failure, no ads.');
  const type = getAdPlaybackType(ads[0]);
  if (!type) throw new Error('Ads manager creation failure, failed to determine ad type.');
  return new adsManagers[type](ads);
}
