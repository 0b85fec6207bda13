import { Disposable } from '../../../base/events/disposable';
import { ListenerGroup } from '../../../base/events/listener-group';
import { tickVideoToAd } from '../../../base/logging/latency-timing';
import { servicePattern } from '../../../base/page/service-settings';
import type { AdErrorEvent } from '../../toolkit/core/ad-errors';
import type { AdsManager } from '../../toolkit/managers/ads-manager';
import type { AdsRequest } from '../../toolkit/model/ads-request';
import type { VastAd } from '../../toolkit/model/vast-ad';
import type { AdsManagerLoadedEvent } from '../../toolkit/requests/ads-loader';
import { AdLogError, AdLogEvent, type AdLogFields, describeAdError } from '../ad-log';
import type { AdModule } from '../ad-module';
import { InstreamVideoAd } from '../ads/instream-video-ad';
import { OverlayAd } from '../ads/overlay-ads';
import { PlayerAd } from '../ads/player-ad';
import type { AdBreak } from '../breaks/ad-break';
import { fillCompanionSlot, setPageAdId, setPageCompanion } from '../page-companions';
import { buildAdsRenderingSettings, buildAdsRequest } from '../request-settings';
import { INSTREAM_TYPES } from './ad-request-type';

const MIN_WIDTH = 200;
const MIN_HEIGHT = 200;
const MIN_INSTREAM_HEIGHT = 190;

/**
 * Why a loaded ad isn't shown. "refused": it isn't allowed. "removed": its server only wants to know that it could have
 * been shown. "reserved": the server also wants to know whether the break gets another ad.
 */
export type AdRefusal = 'refused' | 'removed' | 'reserved';

/** Requests a break's ad from one kind of ad server. If anything fails, the break tries its next loader. */
export abstract class AdLoader extends Disposable {
  protected abstract readonly adSystem: number;
  /** The position at which the ad will show. */
  protected position = this.adBreak.position;
  private adId = '';
  /** The manager of an ad that hasn't loaded yet. */
  private pendingManager: AdsManager | undefined;
  private readonly loaderEvents = this.registerDisposable(new ListenerGroup(this));
  private readonly managerEvents = this.registerDisposable(new ListenerGroup(this));
  private readonly earlyFailures = this.registerDisposable(new ListenerGroup(this));

  constructor(
    protected readonly adBreak: AdBreak,
    protected readonly module: AdModule,
    protected readonly requestType: number,
  ) {
    super();
  }

  abstract buildAdTagUrl(): string;

  load(): void {
    const { adConfig, adsLoader, logger } = this.module;
    if (this.isPlayerTooSmall()) {
      logger.logAdError(AdLogError.PlayerTooSmall, this.getLogFields());
      setPageCompanion();
      this.adBreak.loadAdBreak();
      return;
    }
    logger.logAdEvent(AdLogEvent.Requested, this.getLogFields());
    const request = buildAdsRequest(this.module);
    const prefetched = this.requestType & INSTREAM_TYPES ? adConfig.takePrefetchedResponse() : undefined;
    if (prefetched) request.adsResponse = prefetched;
    else request.adTagUrl = this.buildAdTagUrl();
    const offset = this.adBreak.position.getAdBreakOffset();
    request.videoStartDelay = offset > 0 ? 1000 * offset : offset;
    this.loaderEvents.listen(adsLoader, 'adsManagerLoaded', this.onAdsManagerLoaded);
    this.loaderEvents.listen(adsLoader, 'adError', this.onRequestError);
    this.attempt(() => this.sendAdsRequest(request));
  }

  protected sendAdsRequest(request: AdsRequest): void {
    if (!request.adTagUrl && !request.adsResponse) throw new Error('There is no ad tag.');
    this.addDisposeCallback(this.module.adsLoader.requestPlayerAds(request, this));
    this.tick('ar');
  }

  private isPlayerTooSmall(): boolean {
    const { adConfig, application } = this.module;
    const { width, height } = application.rootView.computePlayerSize();
    const minHeight = this.requestType & INSTREAM_TYPES ? MIN_INSTREAM_HEIGHT : MIN_HEIGHT;
    return !adConfig.noOverlays && (width < MIN_WIDTH || height < minHeight);
  }

  /**
   * Handles the error if this loader has sent the request: `userRequestContext` names the sender, because all breaks
   * share one ads loader.
   */
  private onRequestError({ error, userRequestContext }: AdErrorEvent): void {
    if (userRequestContext === this) this.fail(error);
  }

  private onAdsManagerLoaded(event: AdsManagerLoadedEvent): void {
    if (event.userRequestContext !== this) return;
    const { module } = this;
    const { adsManager } = event;
    this.pendingManager = adsManager;
    this.tick('aml');
    this.attempt(() => {
      const settings = Object.assign(buildAdsRenderingSettings(module), {
        surveyCreativeData: String(module.adConfig.surveyCreativeData ?? ''),
      });
      // Listens before `getAdsManager`, which configures the manager and may fire this event.
      this.managerEvents.listen(adsManager, 'companionBackfill', () => this.fillCompanionSlot());
      event.getAdsManager(module.displayContainer, settings);
      this.managerEvents.listen(adsManager, 'loaded', () => this.attempt(() => this.onAdLoaded(adsManager)));
      this.earlyFailures.listen(adsManager, 'log', (event) => this.logEarlyFailure(event.data, event.getAd()));
      this.managerEvents.listen(adsManager, 'adError', ({ error }: AdErrorEvent) => this.fail(error));
      // Either event means that there is no ad to show. A schedule only fires "contentResumeRequested".
      const end = adsManager.kind === 'schedule' ? 'contentResumeRequested' : 'allAdsCompleted';
      this.managerEvents.listen(adsManager, end, () => this.fail(new Error('The ad ended too soon.')));
      adsManager.init();
    });
  }

  private onAdLoaded(adsManager: AdsManager): void {
    this.managerEvents.removeAll();
    this.pendingManager = undefined;
    this.earlyFailures.listen(adsManager, 'adError', ({ error }: AdErrorEvent) =>
      this.logEarlyFailure(error, adsManager.peekCurrentAd()),
    );
    const ad = adsManager.getCurrentAd();
    this.module.logger.logAdEvent(AdLogEvent.ManagerLoaded, this.getLogFields());
    const answer = ad.isLinear() ? this.createInstreamAd(adsManager, ad) : this.createOverlayAd(adsManager, ad);
    if (answer instanceof PlayerAd) {
      this.adBreak.setAdBreakAd(answer, this.position);
      return;
    }
    if (answer !== 'refused') this.module.logger.logAdError(AdLogError.Removed, this.getLogFields());
    if (answer !== 'reserved') adsManager.destroy();
    this.adBreak.loadAdBreak();
  }

  protected createInstreamAd(adsManager: AdsManager, ad: VastAd): PlayerAd | AdRefusal {
    if (!this.isAllowed(ad.getClickThroughUrl())) return 'refused';
    this.recordAdId(adsManager);
    return new InstreamVideoAd(this.module, this.adSystem, adsManager, this.position.kind);
  }

  /** Stores the ad's id for later reports, and passes it to the page. */
  protected recordAdId(adsManager: AdsManager): void {
    this.adId = adsManager.getCurrentAd().id;
    setPageAdId(this.adId);
  }

  protected createOverlayAd(adsManager: AdsManager, _ad: VastAd): PlayerAd | AdRefusal {
    this.recordAdId(adsManager);
    return new OverlayAd(this.module, this.adSystem, adsManager);
  }

  /**
   * Returns whether the ad may link to this URL. In a zenicast (other media in place of the video's own), ads may only
   * link to the service's own pages.
   */
  protected isAllowed(url: string | undefined): boolean {
    return !this.module.contentVideoData.zenicastModule || !url || servicePattern.test(url);
  }

  /** Lets the page fill the slot beside the player with an ad of its own. */
  protected fillCompanionSlot(): void {
    fillCompanionSlot(this.module, this.getLogFields());
  }

  private attempt(step: () => void): void {
    try {
      step();
    } catch (error) {
      this.fail(error);
    }
  }

  protected fail(error: unknown): void {
    if (this.isDisposed()) return;
    this.loaderEvents.removeAll();
    this.adId ||= this.pendingManager?.peekCurrentAd()?.id ?? '';
    this.dropPendingManager();
    this.logFailure(error);
    this.adBreak.loadAdBreak();
  }

  /** Logs an ad that fails before its break is shown. After that, the ad logs its errors itself. */
  private logEarlyFailure(error: unknown, ad: VastAd | undefined): void {
    if (!this.adBreak.isShown) this.logFailure(error, ad?.id);
  }

  private logFailure(error: unknown, adId = this.adId): void {
    this.module.logger.logAdError(AdLogError.Failed, { ...this.getLogFields(adId), ...describeAdError(error) });
  }

  private dropPendingManager(): void {
    this.managerEvents.removeAll();
    this.pendingManager?.destroy();
    this.pendingManager = undefined;
  }

  private getLogFields(adId = this.adId): AdLogFields {
    return this.adBreak.addBreakLogFields(adId ? { ad_id: adId } : {});
  }

  private tick(name: string): void {
    this.module.timings.mark(name);
    tickVideoToAd(name);
  }

  protected override releaseResources(): void {
    this.dropPendingManager();
    super.releaseResources();
  }
}
