import { getFlagIgnoreCase } from '../../boolean-flags';
import { getAdsSdkFlags } from '../core/settings';
import { isSurveyAd } from './ad-systems';
import { isLegacyAdServerUrl, isPublisherAdServerUrl } from './ad-tag-kinds';
import type { VastAd } from './vast-ad';

/**
 * The code for each family of ad systems, with a function that recognises its ads. The first function that returns true
 * counts.
 */
const familyCodes: readonly (readonly [code: number, test: (ad: VastAd) => boolean])[] = [
  [4, (ad) => ad.isRondelChain()],
  [14, (ad) => ad.isInAdSystemGroup('shopping')],
  [17, (ad) => ad.isInnermostKnownAdSystemIn('viralReserve')],
  [15, (ad) => ad.isInnermostKnownAdSystemIn('viral')],
  [1, (ad) => ad.isInAdSystemGroup('legacyAdServer', 'publisherAdServer')],
  [1, (ad) => getAdsSdkFlags().isEnabled('fix_pembrin_ad_format') && isFromOwnAdServer(ad)],
  [2, (ad) => ad.isInnermostKnownAdSystemIn('contextual', 'survey')],
];

/**
 * Returns a code such as "1_2_1" for the ad's family and kind. If the ad server has sent a code that ends in "2_4",
 * returns that one.
 */
export function getAdFormat(ad: VastAd): string {
  const { adSystem, adType, instreamType } = ad.getExtension('AdFormat', true) ?? {};
  const told = `${adSystem}_${adType}_${instreamType}`;
  if (told.endsWith('2_4')) return told;
  return `${getAdFamilyCode(ad)}_${getAdKind(ad)}`;
}

function getAdFamilyCode(ad: VastAd): number {
  return familyCodes.find(([, test]) => test(ad))?.[0] ?? 0;
}

function getAdKind(ad: VastAd): string {
  const parameters = ad.selectedCreative?.adParameters ?? {};
  if (ad.isInAdSystemGroup('shopping')) return '14';
  if (['hideMaster', 'blockAllAds'].some((name) => getFlagIgnoreCase(parameters, name))) return '3';
  if (!ad.isLinear()) return '1';
  if (isSurveyAd(ad)) return '2_3';
  if (!ad.isSkippable()) return '2';
  return ad.hasAdSystemAndRequest() ? '2_1' : '2_2';
}

/**
 * Whether the ad tag (the address of the ad request) belongs to the service's ad servers. For a prefetched ad, the
 * wrapper has this tag.
 */
function isFromOwnAdServer({ adsRequest, wrapperParent }: VastAd): boolean {
  const tag = adsRequest?.adTagUrl ?? '';
  const isPrefetched = tag.endsWith('/PrefetchedAd') && wrapperParent;
  const url = isPrefetched ? (wrapperParent.extensions.LocalRedirect?.adTagUri ?? '') : tag;
  return isPublisherAdServerUrl(url) || isLegacyAdServerUrl(url);
}
