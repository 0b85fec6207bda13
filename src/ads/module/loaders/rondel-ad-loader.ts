/*
 * Chooses the ad tag for a break and decides what becomes of an overlay ad in the response. The
 * tag is either ready-made in the config or built from the partner and video ids. For an overlay,
 * flags in the creative's parameters decide whether its manager is kept on the break or an ad is
 * shown.
 */
import { getFlagIgnoreCase } from '../../boolean-flags';
import type { AdsManager } from '../../toolkit/managers/ads-manager';
import type { VastAd } from '../../toolkit/model/vast-ad';
import { MasterOverlayAd } from '../ads/overlay-ads';
import { AdSystem, type PlayerAd } from '../ads/player-ad';
import { AdLoader, type AdRefusal } from './ad-loader';
import { buildRondelRequest } from './rondel-request';

/** Requests ads from Rondel, an ad server outside the service. */
export class RondelAdLoader extends AdLoader {
  protected readonly adSystem = AdSystem.Rondel;

  buildAdTagUrl(): string {
    const { rondelAdTag, tpasPartnerId, tpasVideoId } = this.module.adConfig;
    // The ready-made tag serves a break at offset 0, and a tag of blanks counts as missing.
    if (rondelAdTag?.trim() && this.position.getAdBreakOffset() === 0) return rondelAdTag;
    return tpasPartnerId && tpasVideoId ? buildRondelRequest(this.module, this.position, this.requestType) : '';
  }

  /** Rondel's ads may link to any site. */
  protected override isAllowed(): boolean {
    return true;
  }

  protected override createOverlayAd(adsManager: AdsManager, ad: VastAd): PlayerAd | AdRefusal {
    const hasFlag = (name: string) => getFlagIgnoreCase(ad.selectedCreative?.adParameters ?? {}, name);
    // This test precedes noOverlays, so a reservation is kept even where overlays are refused.
    if (hasFlag('rm')) {
      this.adBreak.reservationManager = adsManager;
      return 'reserved';
    }
    if (this.module.adConfig.noOverlays) return 'refused';
    if (!hasFlag('hideMaster')) return super.createOverlayAd(adsManager, ad);
    this.recordAdId(adsManager);
    adsManager.leaveImpressionToCompanions();
    return new MasterOverlayAd(this.module, this.adSystem, adsManager);
  }
}
