import { Event, EventDispatcher } from '../../../base/events/event-dispatcher';
import { logError } from '../../../base/logging/error-log';
import { AdErrorEvent, adErrors, createAdLoadError } from '../core/ad-errors';
import { type AdsRenderingSettings, setAdsSdkFlags } from '../core/settings';
import type { DisplayContainerView } from '../display/ad-display-container';
import type { VideoAdsManager } from '../managers/video-ads-manager';
import type { AdsRequest } from '../model/ads-request';
import type { VastAd } from '../model/vast-ad';
import { AdList } from './ad-list';
import { AdResponseFetcher } from './ad-response-fetcher';

/** Milliseconds for an answer with all its wrappers. */
const REQUEST_TIMEOUT = 8000;

type AdsManagerFactory = (ads: readonly VastAd[]) => VideoAdsManager;

export class AdsManagerLoadedEvent extends Event {
  constructor(
    private readonly adsManager: VideoAdsManager,
    /** What came with the request. */
    readonly userRequestContext: unknown,
  ) {
    super('adsManagerLoaded');
  }

  getAdsManager(display: DisplayContainerView, settings: AdsRenderingSettings): VideoAdsManager {
    this.adsManager.configure(display, settings);
    return this.adsManager;
  }
}

/** Where ads come from: answers each request with "adsManagerLoaded" or "adError", one after the other. */
export class PlayerAdsLoader extends EventDispatcher {
  private queue = Promise.resolve();

  constructor(private readonly createAdsManager: AdsManagerFactory) {
    super();
  }

  /** The answer carries `context`. What it returns gives the request up, so that the next one needn't wait for it. */
  requestPlayerAds(request: AdsRequest, context?: unknown): () => void {
    let isWanted = true;
    let giveUp = () => {};
    const givenUp = new Promise<void>((resolve) => {
      giveUp = resolve;
    });
    const answer = async () => {
      const event = isWanted && (await Promise.race([givenUp, this.load(request, context)]));
      if (event && isWanted && !this.isDisposed()) this.dispatchEvent(event);
    };
    this.queue = this.queue.then(answer).catch(logError);
    return () => {
      isWanted = false;
      giveUp();
    };
  }

  private async load(request: AdsRequest, context: unknown): Promise<Event> {
    try {
      if (request.sdkFlags) setAdsSdkFlags(request.sdkFlags);
      const fetcher = new AdResponseFetcher(REQUEST_TIMEOUT);
      const ads = await new AdList(await fetcher.fetchAds(request), fetcher).collectAllAds();
      return new AdsManagerLoadedEvent(this.createAdsManager(ads), context);
    } catch (error) {
      return new AdErrorEvent(createAdLoadError(adErrors.noAssets, error), context);
    }
  }
}
