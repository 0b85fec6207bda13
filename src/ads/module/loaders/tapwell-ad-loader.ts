/*
 * Adds the position of the break to the video's ad tag and sorts the overlay ads that come back.
 * Flags in the creative's parameters are checked in a fixed order, from an ad that is only pinged,
 * through master overlays, to an ordinary overlay.
 */
import { addUrlParams } from '../../../base/net/query-strings';
import { getFlagIgnoreCase } from '../../boolean-flags';
import { readUrlParams } from '../../toolkit/core/url-params';
import type { AdsManager } from '../../toolkit/managers/ads-manager';
import type { VastAd } from '../../toolkit/model/vast-ad';
import { MasterOverlayAd, OverlayAd } from '../ads/overlay-ads';
import { AdSystem, type PlayerAd } from '../ads/player-ad';
import { setPageCompanion } from '../page-companions';
import { AdLoader, type AdRefusal } from './ad-loader';
import { AdRequestType, INSTREAM_TYPES } from './ad-request-type';

/** Requests an ad by the video's own ad tag (the address of its ads), to which it adds the position of the break. */
export class TapwellAdLoader extends AdLoader {
  protected readonly adSystem = AdSystem.Tapwell;

  buildAdTagUrl(): string {
    const tag = this.module.adConfig.adTag ?? '';
    // One instream bit is enough to go on. A tag for other types is returned unchanged, and a
    // missing tag gives an empty string.
    if (!tag || !(this.requestType & INSTREAM_TYPES)) return tag;
    const { adBreak } = this;
    const [position, vpos] = adBreak.isPreroll()
      ? ['pre', 'preroll']
      : adBreak.isPostroll()
        ? ['post', 'postroll']
        : [`mid,${adBreak.id}`, 'midroll'];
    return addUrlParams(tag, { scp: setPosition(readUrlParams(tag).scp, position), vpos });
  }

  protected override createOverlayAd(adsManager: AdsManager, ad: VastAd): PlayerAd | AdRefusal {
    const { module, requestType } = this;
    this.recordAdId(adsManager);
    const hasFlag = (name: string) => getFlagIgnoreCase(ad.selectedCreative?.adParameters ?? {}, name);
    // No ad object is created in this case, so the URLs are pinged here before the ad is reported
    // as removed.
    if (hasFlag('rm')) {
      if (requestType !== AdRequestType.Instream && !module.hasSeveralAdBreaks()) setPageCompanion();
      adsManager.pingAdUrls();
      return 'removed';
    }
    const blocksAllAds = hasFlag('blockAllAds');
    if (blocksAllAds) adsManager.pingAdUrls();
    // Master overlays are created before noOverlays is looked at, so that setting refuses ordinary
    // overlays alone.
    if (blocksAllAds || hasFlag('hideMaster')) {
      return new MasterOverlayAd(module, this.adSystem, adsManager, false, blocksAllAds);
    }
    return module.adConfig.noOverlays ? 'refused' : new OverlayAd(module, this.adSystem, adsManager);
  }
}

/** Sets "pos" in the parameter "scp", which is itself a query string. */
function setPosition(scp: string | string[] = '', position: string): string {
  // The added "&" separates the rest from the new value: "a=1&pos=pre" becomes "a=1&pos=pre&",
  // then "a=1&", and at last "a=1&pos=post". An empty scp gets no "&" and gives just "pos=post".
  const others = String(scp && `${scp}&`).replace(/(^|&)pos=[^&]*/g, '');
  return `${others}pos=${position}`;
}
