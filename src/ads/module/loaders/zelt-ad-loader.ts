/*
 * Prepares the page's companion slot, builds the ad tag with the start time of the break, and
 * moves overlays of a preroll to a later position.
 */
import { addUrlParams } from '../../../base/net/query-strings';
import { AdBreakKind, AdBreakPosition } from '../../ad-break-position';
import type { AdsManager } from '../../toolkit/managers/ads-manager';
import type { VastAd } from '../../toolkit/model/vast-ad';
import { AdSystem, type PlayerAd } from '../ads/player-ad';
import { DELAYED_OVERLAY_SECONDS } from '../breaks/ad-slots';
import { setCompanionSlotGlobals } from '../page-companions';
import { AdLoader, type AdRefusal } from './ad-loader';
import { AdRequestType } from './ad-request-type';

/** Requests ads from the contextual ad network, which chooses them to fit the video. */
export class ZeltAdLoader extends AdLoader {
  protected readonly adSystem = AdSystem.Zelt;

  override load(): void {
    setCompanionSlotGlobals();
    super.load();
  }

  buildAdTagUrl(): string {
    const { zeltAdTag, zeltInvideoAdTag } = this.module.adConfig;
    // The overlay tag is used if Overlay is the sole type requested. A combination such as Overlay
    // with Companion falls back to the general tag.
    const tag = (this.requestType === AdRequestType.Overlay && zeltInvideoAdTag) || zeltAdTag;
    if (!tag) return '';
    const offset = this.position.getAdBreakOffset();
    // Without "http:", the request uses the page's own scheme.
    const url = tag.replace(/^http:/, '');
    // Positive offsets go from seconds to milliseconds, so 5 becomes "5000". Zero and negative
    // offsets pass unscaled.
    return addUrlParams(url, { videoad_start_delay: String(offset > 0 ? 1000 * offset : offset) });
  }

  protected override createOverlayAd(adsManager: AdsManager, ad: VastAd): PlayerAd | AdRefusal {
    if (this.module.adConfig.noOverlays) return 'refused';
    // The position must change before the base class creates the ad.
    if (this.adBreak.isPreroll()) this.position = new AdBreakPosition(AdBreakKind.Midroll, DELAYED_OVERLAY_SECONDS);
    return super.createOverlayAd(adsManager, ad);
  }
}
