/*
 * Turns an ad that the toolkit has scheduled into the player ad that can show it. The ad system's
 * name is mapped to a number, which goes into the new player ad and also helps to choose its
 * class. A linear ad becomes a video ad, while other ads become one of three overlay kinds,
 * depending on their parameters and system. The time of a break is mapped separately to its kind,
 * which the caller passes in for linear ads.
 */
import { AdBreakKind } from '../../ad-break-position';
import { getFlagIgnoreCase } from '../../boolean-flags';
import type { AdsManager } from '../../toolkit/managers/ads-manager';
import { POSTROLL_OFFSET } from '../../toolkit/model/ad-break-schedule';
import type { VastAd } from '../../toolkit/model/vast-ad';
import type { AdModule } from '../ad-module';
import { InstreamVideoAd } from '../ads/instream-video-ad';
import { MasterOverlayAd, OverlayAd } from '../ads/overlay-ads';
import { AdSystem, type PlayerAd } from '../ads/player-ad';
import { ProductShelfAd } from '../ads/product-shelf-ad';

/**
 * The number of each ad system, by the names in the ads. Numbers without a name in `AdSystem` occur only in schedules.
 */
const adSystemIds: ReadonlyMap<string, number> = new Map([
  ['ADLUME', AdSystem.Zelt],
  ['ADLUME/ADQUIX', AdSystem.Zelt],
  ['ZV:ADLUME', AdSystem.Zelt],
  ['BRENTA', AdSystem.Tapwell],
  ['BRENTA_OVLIN', AdSystem.Tapwell],
  ['BRENTA_ULMAR', AdSystem.Tapwell],
  ['TRESK', AdSystem.Tapwell],
  ['ZV:TAPWELL', AdSystem.Tapwell],
  ['RONDEL', AdSystem.Rondel],
  ['ZV:SHOPPING', AdSystem.Shopping],
  ['SHOPPING', AdSystem.Shopping],
  ['ADLUME-VIRAL', 15],
  ['ZV:ADLUME-VIRAL', 15],
  ['VIRAL-RESERVE', 17],
  ['ZV:VIRAL-RESERVE', 17],
]);

/** Returns the number of the ad system that was asked first, even if the ad came from another one. */
export function getAdSystemId(ad: VastAd): number {
  // The keys above are in upper case, so the name is converted first: "Adlume" gives the number of
  // `AdSystem.Zelt`. A name that isn't in the map gives 0.
  return adSystemIds.get(ad.getAdSystemList()[0].toUpperCase()) ?? 0;
}

export function getBreakKind(timeOffset: number): number {
  // `POSTROLL_OFFSET` is a marker and not a point in the video, so it must be ruled out before the
  // comparison with 0. An offset of 30 gives a midroll, and 0 gives a preroll.
  if (timeOffset === POSTROLL_OFFSET) return AdBreakKind.Postroll;
  return timeOffset > 0 ? AdBreakKind.Midroll : AdBreakKind.Preroll;
}

export function createScheduledAd(module: AdModule, ad: VastAd, adsManager: AdsManager, breakKind = 0): PlayerAd {
  const adSystem = getAdSystemId(ad);
  // `breakKind` matters only here. Overlays ignore it, which is why callers may leave it out for
  // them.
  if (ad.isLinear()) return new InstreamVideoAd(module, adSystem, adsManager, breakKind, true);
  const parameters = ad.selectedCreative?.adParameters ?? {};
  // This check comes before the one for shopping, so a shopping ad with this flag becomes a master
  // overlay and not a shelf.
  if (getFlagIgnoreCase(parameters, 'blockAllAds'))
    return new MasterOverlayAd(module, AdSystem.Tapwell, adsManager, true, true);
  if (adSystem === AdSystem.Shopping) return new ProductShelfAd(module, adsManager, true);
  // A shopping ad never gets here, so `hideMaster` has no effect on it. Both master overlays are
  // given Tapwell's number, whatever system the ad names.
  if (getFlagIgnoreCase(parameters, 'hideMaster'))
    return new MasterOverlayAd(module, AdSystem.Tapwell, adsManager, true);
  return new OverlayAd(module, adSystem, adsManager, true);
}
