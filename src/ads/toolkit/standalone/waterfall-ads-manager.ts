import type { Event } from '../../../base/events/event-dispatcher';
import { AdError, AdErrorEvent, adErrors, createAdPlayError } from '../core/ad-errors';
import type { AdsManager } from '../managers/ads-manager';
import { createAdsManagerForType } from '../managers/create-ads-manager';
import { ProxyAdsManager } from '../managers/proxy-ads-manager';
import type { VastAd } from '../model/vast-ad';
import { findWaterfallWithAdsLeft, markAdFailed } from '../requests/waterfall-list';

/** Plays an ad that has replacements. If it fails before it has started, the next one replaces it. */
export class WaterfallAdsManager extends ProxyAdsManager {
  readonly kind = 'waterfall';
  private hasStarted = false;
  /** Whether the viewer has seen anything of the ad. Some ads never raise "start". */
  private wasShown = false;
  private isLoadedSent = false;

  constructor(
    delegate: AdsManager,
    private readonly initialAd: VastAd,
  ) {
    super(delegate);
  }

  override getFirstAd(): VastAd {
    return this.initialAd;
  }

  protected override hasNextAd(): boolean {
    return findWaterfallWithAdsLeft(this.initialAd) !== undefined;
  }

  protected override attachDelegate(delegate: AdsManager): void {
    this.events.listen(delegate, 'allAdsCompleted', () => this.onDelegateOver(delegate));
    super.attachDelegate(delegate);
  }

  protected override relayEvent(event: Event): void {
    if (event.type === 'loaded' && this.isLoadedSent) return;
    this.isLoadedSent ||= event.type === 'loaded';
    this.hasStarted ||= event.type === 'start';
    this.wasShown ||= ['start', 'impression', 'skip'].includes(event.type);
    super.relayEvent(event);
  }

  protected override onDelegateError(event: AdErrorEvent): void {
    if (this.hasStarted) this.dispatchEvent(event);
    else void this.replaceDelegate(event.error);
  }

  /**
   * Ends this manager together with the ad. If the ad ends before it has started, does nothing: the ad is then
   * replaced.
   */
  protected override onDelegateEnd(): void {
    if (!this.hasStarted) return;
    this.dispatchAdEvent('contentResumeRequested');
    this.destroy();
  }

  /** Handles an ad that has stopped by itself, without an error. If the viewer hasn't seen it, the ad is replaced. */
  private onDelegateOver(delegate: AdsManager): void {
    if (delegate !== this.delegate || this.currentAd?.hasFailed) return;
    if (this.wasShown) this.stop();
    else void this.replaceDelegate(createAdPlayError(adErrors.mediaFailed));
  }

  private async replaceDelegate(failure: unknown): Promise<void> {
    const failedAd = this.currentAd!;
    markAdFailed(failedAd);
    let ads: readonly VastAd[];
    try {
      const list = findWaterfallWithAdsLeft(failedAd);
      if (!list) throw failure;
      ads = await list.collectAllAds();
    } catch {
      this.giveUp(tellOutcome(adErrors.noReplacement, failure));
      return;
    }
    if (!this.isDisposed()) this.playReplacement(ads[0], failure);
  }

  private giveUp(error: AdError): void {
    if (this.isDisposed()) return;
    this.dispatchAdEvent('contentResumeRequested');
    this.dispatchEvent(new AdErrorEvent(error));
    this.destroy();
  }

  private playReplacement(ad: VastAd, failure: unknown): void {
    this.dispatchAdEvent('log', tellOutcome(adErrors.replacedAd, failure));
    const manager = createAdsManagerForType([ad]);
    if (!manager) {
      const cause = new Error('Ads manager creation failure, failed to determine ad type.');
      this.giveUp(createAdPlayError(adErrors.mediaFailed, cause));
      return;
    }
    this.releaseDelegate();
    try {
      this.startDelegate(manager);
    } catch (error) {
      void this.replaceDelegate(error);
    }
  }
}

const tellOutcome = ([code, message]: readonly [number, string], failure: unknown) =>
  new AdError('adPlayError', code, message, failure);

export function createWaterfallAdsManager(manager: AdsManager, ad: VastAd): AdsManager {
  return findWaterfallWithAdsLeft(ad) ? new WaterfallAdsManager(manager, ad) : manager;
}
