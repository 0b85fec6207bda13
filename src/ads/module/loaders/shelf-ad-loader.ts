import type { AdsManager } from '../../toolkit/managers/ads-manager';
import { AdSystem, type PlayerAd } from '../ads/player-ad';
import { ProductShelfAd } from '../ads/product-shelf-ad';
import { AdLoader, type AdRefusal } from './ad-loader';

/** Loads a shelf with products that belong to the video. The request has no ad tag. */
export class ShelfAdLoader extends AdLoader {
  protected readonly adSystem = AdSystem.Shopping;

  buildAdTagUrl(): string {
    return '';
  }

  protected override createInstreamAd(): AdRefusal {
    return 'refused';
  }

  protected override createOverlayAd(adsManager: AdsManager): PlayerAd {
    this.recordAdId(adsManager);
    if (!this.adBreak.isIndependent()) this.fillCompanionSlot();
    return new ProductShelfAd(this.module, adsManager);
  }
}

/** Loads a shelf that is being tested, from the URL in the page's address. */
export class ForcedShelfAdLoader extends ShelfAdLoader {
  override buildAdTagUrl(): string {
    return this.module.adConfig.forceAdUrl ?? '';
  }
}
