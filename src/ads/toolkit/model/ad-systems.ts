import { surveyScriptPattern } from '../../../base/page/ad-server-settings';
import { CompanionCreative } from './resource-creatives';
import type { VastAd } from './vast-ad';

/** The names of ad systems whose ads are treated or reported in a special way. */
const adSystemGroups = {
  contextual: ['ADLUME', 'ADLUME/ADQUIX'],
  legacyAdServer: ['BRENTA', 'BRENTA_OVLIN', 'BRENTA_ULMAR'],
  publisherAdServer: ['TRESK'],
  rondel: ['RONDEL', 'ZV:RONDEL'],
  shopping: ['SHOPPING', 'ZV:SHOPPING'],
  survey: ['402'],
  viral: ['VIRAL', 'ADLUME-VIRAL'],
  viralReserve: ['VIRAL-RESERVE'],
  /** Wrappers that the service itself puts around a partner's ad. */
  serviceWrapper: ['ZV:ADLUME', 'ZV:TAPWELL'],
} as const satisfies Record<string, readonly string[]>;

export type AdSystemGroup = keyof typeof adSystemGroups;

const knownSystems: readonly string[] = ([] as string[]).concat(...Object.values(adSystemGroups));

export const UNKNOWN_AD_SYSTEM = 'UNKNOWN';

export function normalizeAdSystem(adSystem: string): string {
  const name = adSystem.toUpperCase();
  return knownSystems.includes(name) ? name : UNKNOWN_AD_SYSTEM;
}

export function isAdSystemIn(normalizedName: string, ...groups: AdSystemGroup[]): boolean {
  return groups.some((group) => (adSystemGroups[group] as readonly string[]).includes(normalizedName));
}

/**
 * Returns the names of the ad systems from which the ad and its wrappers come, outermost first. Leaves out the
 * outermost wrapper if it is the service's own.
 */
export function getAdSystemChain({ adSystem, wrapperParent }: VastAd): string[] {
  const own = normalizeAdSystem(adSystem);
  if (!wrapperParent) return [own];
  const chain = [...getAdSystemChain(wrapperParent), own];
  return isAdSystemIn(chain[0], 'serviceWrapper') ? chain.slice(1) : chain;
}

export function isSurveyAd(ad: VastAd): boolean {
  return ad.isInAdSystemGroup('survey') || surveyScriptPattern.test(ad.selectedCreative?.getJavaScriptVpaidUrl() ?? '');
}

/** In pixels. Higher overlays cover too much of the video, so the video pauses for them. */
const MAX_OVERLAY_HEIGHT = 90;

export function isLargeContextualNonLinear(ad: VastAd): boolean {
  if (!ad.isContextualNetworkAd() || !(ad.selectedCreative instanceof CompanionCreative)) return false;
  return ad.nonLinearSize.height > MAX_OVERLAY_HEIGHT || Boolean(ad.adsRequest?.nonLinearFullSlot);
}
