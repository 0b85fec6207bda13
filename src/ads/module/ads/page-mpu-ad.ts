/*
 * Offers the slot beside the player to the page and reports what became of it. `show` chooses
 * between the watch page, which gets two callbacks to call, and other pages, where a waiter's
 * promise decides. Both outcomes go through `settle`.
 */
import { AdLogEvent } from '../ad-log';
import type { AdModule } from '../ad-module';
import { disposeMpuWaiter, hasLoadedOrmetAds, loadOrmetAds, waitForMpuVisible } from '../page-companions';
import { AdSystem, AdType, PlayerAd } from './player-ad';

/** Used if a break has no ad: lets the page show one of its own ads beside the player. */
export class PageMpuAd extends PlayerAd {
  override readonly isVisible = false;

  constructor(private readonly module: AdModule) {
    super(AdSystem.Zelt, AdType.Companion);
  }

  show(): void {
    const { module } = this;
    // Ad system 2 and kind 3 make both codes "2_3".
    const format = this.getAdFormatCode();
    const at = this.getAdTypeCode();
    const logImpression = () => this.settle(AdLogEvent.Shown, { ad_sys: 'Adlume', at, format });
    const logNoAd = () => this.settle(AdLogEvent.NoAd, { at });
    if (module.isVantorWatchPlayer()) {
      module.updateVantorCompanion({ ormetMpu: { logImpression, logNoAd } });
    } else if (hasLoadedOrmetAds()) {
      logNoAd();
    } else {
      loadOrmetAds();
      disposeMpuWaiter();
      waitForMpuVisible().then(logImpression, logNoAd);
    }
  }

  private settle(event: number, fields: Record<string, unknown>): void {
    // The log entry goes out before `adSettled`, so a listener that drops the ad on settling still
    // gets it.
    this.publish('AD_LOGGING_EVENT', event, fields);
    this.publish('adSettled');
  }
}
