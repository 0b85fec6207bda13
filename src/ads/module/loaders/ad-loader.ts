import { Disposable } from '../../../base/events/disposable';
import { ListenerGroup } from '../../../base/events/event-dispatcher';
import { tickVideoToAd } from '../../../base/logging/latency-timing';
import { servicePattern } from '../../../base/page/service-settings';
import type { AdErrorEvent } from '../../toolkit/core/ad-errors';
import type { VideoAdsManager } from '../../toolkit/managers/video-ads-manager';
import type { VastAd } from '../../toolkit/model/vast-ad';
import type { AdsManagerLoadedEvent } from '../../toolkit/requests/ads-loader';
import { AdLogError, AdLogEvent, type AdLogFields, describeAdError } from '../ad-log';
import type { AdModule } from '../ad-module';
import { InstreamVideoAd } from '../ads/instream-video-ad';
import type { AdBreak } from '../breaks/ad-break';
import { buildAdsRenderingSettings, buildAdsRequest } from '../request-settings';
import { INSTREAM_TYPES } from './ad-request-type';

const MIN_WIDTH = 200;
const MIN_HEIGHT = 200;
const MIN_INSTREAM_HEIGHT = 190;

/** Asks one kind of ad server for a break's ad. Whatever goes wrong, the break tries its next loader. */
export abstract class AdLoader extends Disposable {
  protected abstract readonly adSystem: number;
  private readonly loaderEvents = this.registerDisposable(new ListenerGroup(this));
  private readonly managerEvents = this.registerDisposable(new ListenerGroup(this));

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
    this.attempt(() => {
      this.addDisposeCallback(adsLoader.requestPlayerAds(request, this));
      this.tick('ar');
    });
  }

  private isPlayerTooSmall(): boolean {
    const { adConfig, application } = this.module;
    const { width, height } = application.rootView.computePlayerSize();
    const minHeight = this.requestType & INSTREAM_TYPES ? MIN_INSTREAM_HEIGHT : MIN_HEIGHT;
    return !adConfig.noOverlays && (width < MIN_WIDTH || height < minHeight);
  }

  /** The ads loader serves all breaks: the context tells whose answer it is. */
  private onRequestError({ error, userRequestContext }: AdErrorEvent): void {
    if (userRequestContext === this) this.fail(error);
  }

  private onAdsManagerLoaded(event: AdsManagerLoadedEvent): void {
    if (event.userRequestContext !== this) return;
    const { module } = this;
    this.tick('aml');
    this.attempt(() => {
      const adsManager = event.getAdsManager(module.displayContainer, buildAdsRenderingSettings(module));
      this.managerEvents.listen(adsManager, 'loaded', () => this.onAdLoaded(adsManager));
      this.managerEvents.listen(adsManager, 'adError', ({ error }: AdErrorEvent) => {
        this.managerEvents.removeAll();
        adsManager.destroy();
        this.fail(error);
      });
      adsManager.init();
    });
  }

  /** Only ads that play in place of the video are shown so far. */
  private onAdLoaded(adsManager: VideoAdsManager): void {
    this.managerEvents.removeAll();
    const ad = adsManager.getCurrentAd();
    const isLinear = ad.isLinear();
    const fields = { ...this.getLogFields(), ad_man: isLinear ? 'instream' : 'overlay' };
    this.module.logger.logAdEvent(AdLogEvent.ManagerLoaded, fields);
    if (isLinear && this.isAllowed(ad)) {
      this.adBreak.setAdBreakAd(new InstreamVideoAd(this.module, this.adSystem, adsManager));
    } else {
      adsManager.destroy();
      this.adBreak.loadAdBreak();
    }
  }

  /** Nothing leads from a zenicast to other sites. */
  private isAllowed(ad: VastAd): boolean {
    const url = ad.getClickThroughUrl();
    return !this.module.contentVideoData.zenicastModule || !url || servicePattern.test(url);
  }

  private attempt(step: () => void): void {
    try {
      step();
    } catch (error) {
      this.fail(error);
    }
  }

  private fail(error: unknown): void {
    this.loaderEvents.removeAll();
    this.module.logger.logAdError(AdLogError.Failed, { ...this.getLogFields(), ...describeAdError(error) });
    this.adBreak.loadAdBreak();
  }

  private getLogFields(): AdLogFields {
    return this.adBreak.addBreakLogFields({});
  }

  private tick(name: string): void {
    this.module.timings.mark(name);
    tickVideoToAd(name);
  }
}
