import { hasFlashPlugin } from '../core/flash-plugin';
import { adsSdkSettings } from '../core/settings';
import { isSurveyAd } from '../model/ad-systems';
import { LinearCreative } from '../model/creatives';
import { CompanionCreative } from '../model/resource-creatives';
import type { VastAd } from '../model/vast-ad';
import { endcapDisplays } from '../ui/endcap-displays';
import type { AdsManager } from './ads-manager';
import { AdsManagerSequence } from './manager-sequence';
import { OverlayAdsManager } from './overlays/contextual-overlay-manager';
import { NonlinearAdsManager } from './overlays/nonlinear-ads-manager';
import { VpaidAdsManager } from './programs/vpaid-ads-manager';
import { VideoAdsManager } from './video/video-ads-manager';

/** The ways in which an ad is played. */
export type AdPlaybackType = 'vpaid' | 'flash_vpaid' | 'overlay' | 'video';

type CreateAdsManager = (ads: readonly VastAd[]) => AdsManager;

/** Creates the ads manager for each way of playing an ad. Ads without an entry here aren't shown. */
export const adsManagers: Partial<Record<AdPlaybackType, CreateAdsManager>> = {
  overlay: (ads) => (ads[0].isContextualNetworkAd() ? new OverlayAdsManager(ads) : new NonlinearAdsManager(ads)),
  video: (ads) => new VideoAdsManager(ads, endcapDisplays),
  vpaid: (ads) => new VpaidAdsManager(ads),
};

/** Managers that control other ones. Only set on pages without the service's player, by `standalone-toolkit.ts`. */
export const managerCombinations: {
  /** Returns a manager that replaces the ad by another one if it fails. */
  waterfall?: (manager: AdsManager, ad: VastAd) => AdsManager;
} = {};

/** Tests that tell how an ad is played. The first one that returns true counts. */
const playbackTypes: readonly (readonly [type: AdPlaybackType, test: (ad: VastAd) => boolean])[] = [
  ['vpaid', (ad) => Boolean(ad.selectedCreative?.getJavaScriptVpaidUrl()) && isScriptAllowed(ad)],
  [
    'flash_vpaid',
    (ad) => adsSdkSettings.vpaidMode !== 0 && Boolean(ad.selectedCreative?.getFlashVpaidUrl()) && hasFlashPlugin(),
  ],
  ['video', ({ selectedCreative }) => selectedCreative instanceof LinearCreative],
  [
    'overlay',
    ({ selectedCreative }) =>
      selectedCreative instanceof CompanionCreative && !selectedCreative.getJavaScriptVpaidUrl(),
  ],
];

/** Whether the ad's program may run. If programs are turned off, the service's player still runs its own surveys. */
function isScriptAllowed(ad: VastAd): boolean {
  return adsSdkSettings.vpaidMode !== 0 || (adsSdkSettings.servicePlayerMode && isSurveyAd(ad));
}

export function getAdPlaybackType(ad: VastAd): AdPlaybackType | undefined {
  return playbackTypes.find(([, test]) => test(ad))?.[0];
}

/** Creates one manager for all ads, by the type of the first ad. Returns nothing if ads of this type aren't shown. */
export function createAdsManagerForType(ads: readonly VastAd[]): AdsManager | undefined {
  const type = getAdPlaybackType(ads[0]);
  return type && adsManagers[type]?.(ads);
}

/** Whether the ads need several managers. An ad that is a program never shares one. */
function isMixed(ads: readonly VastAd[]): boolean {
  const types = ads.map(getAdPlaybackType);
  return ads.length > 1 && types.some((type) => type !== types[0] || type === 'vpaid' || type === 'flash_vpaid');
}

/**
 * Returns `ads` itself if one manager can play them all. If not, returns the ads that interrupt the video: each of them
 * needs its own manager.
 */
export function getPlayedAds(ads: readonly VastAd[]): readonly VastAd[] {
  const isPlayable = (ad: VastAd) => adsManagers[getAdPlaybackType(ad)!] !== undefined;
  const linearAds = isMixed(ads) ? ads.filter((ad) => ad.isLinear() && isPlayable(ad)) : [];
  return linearAds.length > 0 ? linearAds : ads;
}

export function createAdsManager(ads: readonly VastAd[]): AdsManager {
  if (ads.length === 0) throw new Error('Ads manager creation failure, no ads.');
  const playedAds = getPlayedAds(ads);
  if (playedAds !== ads) return new AdsManagerSequence(playedAds.map((ad) => createAdsManagerForType([ad])!));
  const manager = createAdsManagerForType(ads);
  if (!manager) throw new Error('Ads manager creation failure, failed to determine ad type.');
  const { waterfall } = managerCombinations;
  return waterfall && !adsSdkSettings.servicePlayerMode ? waterfall(manager, ads[0]) : manager;
}
