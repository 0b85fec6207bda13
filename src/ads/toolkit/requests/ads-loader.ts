import { getFrameRelation } from '../../../base/ads/browser-environment';
import { Event, EventDispatcher } from '../../../base/events/event-dispatcher';
import { logError } from '../../../base/logging/error-log';
import { type AdError, AdErrorEvent, adErrors, createAdLoadError } from '../core/ad-errors';
import { getAdsExperimentRegistry, isAdsExperimentActive } from '../core/experiments';
import { adsSdkSession } from '../core/session';
import { type AdsRenderingSettings, adsSdkSettings, setAdsSdkFlags } from '../core/settings';
import { readUrlParams } from '../core/url-params';
import type { DisplayContainerView } from '../display/ad-display-container';
import { CompanionManager } from '../display/companion-manager';
import type { AdContent, AdsManager } from '../managers/ads-manager';
import { type AdBreakSource, CuePointSchedule } from '../model/ad-break-schedule';
import { isKnownAdServerUrl } from '../model/ad-tag-kinds';
import type { AdsRequest } from '../model/ads-request';
import { VastAd } from '../model/vast-ad';
import { getDirectActivityMonitor } from '../tracking/direct-monitor';
import { getLatencyLogger } from '../tracking/latency-logger';
import { getPageUrl } from '../tracking/log-ping';
import { AdResponseFetcher, type RequestSurroundings } from './ad-response-fetcher';
import { computeRequestFingerprint } from './fingerprint';

/** Time limit in ms for a response with all its wrappers. */
const REQUEST_TIMEOUT = 8000;
/** Shorter time limits, which are tested by experiments. */
const shortTimeouts: readonly (readonly [experiment: number, timeout: number])[] = [
  [41351074, 5000],
  [41351075, 2000],
];

/**
 * Creates the ads manager for a response. For a schedule, the manager gets the loader, to request the ads of each
 * break.
 */
export interface AdsManagerFactory<Manager extends AdsManager = AdsManager> {
  createAdsManager(ads: readonly VastAd[]): Manager;
  createScheduleManager?(schedule: CuePointSchedule, loader: AdsLoader): Manager;
}

/** What the page around the toolkit provides. */
export interface LoaderSurroundings extends RequestSurroundings {
  readonly companionManager?: CompanionManager;
}

export class AdsManagerLoadedEvent<Manager extends AdsManager = AdsManager> extends Event {
  constructor(
    readonly adsManager: Manager,
    /** The value that the caller has passed with the request. */
    readonly userRequestContext: unknown,
  ) {
    super('adsManagerLoaded');
  }

  getAdsManager(display: DisplayContainerView, settings: AdsRenderingSettings, content?: AdContent): Manager {
    this.adsManager.configure(display, settings, content);
    return this.adsManager;
  }
}

/** The result of a request for a break: "adsLoaderSdkAdLoaded" contains ads, "adsLoaderSdkAdError" an error. */
export class AdBreakAnswerEvent extends Event {
  constructor(
    /** The source of the break to which the request was sent. */
    readonly source: AdBreakSource,
    readonly ads: readonly VastAd[],
    readonly error?: AdError,
  ) {
    super(error ? 'adsLoaderSdkAdError' : 'adsLoaderSdkAdLoaded');
  }
}

/**
 * Tells listeners that the content has ended. The session then ends, too. If a schedule still has ads, it delays that
 * by setting `resetsSession` to false.
 */
export class ContentCompleteEvent extends Event {
  resetsSession = true;

  constructor() {
    super('contentComplete');
  }
}

/** If this experiment is active, the session continues with the next content. */
const LASTING_SESSION_EXPERIMENT = 420706009;

type AdsAnswer = readonly VastAd[] | CuePointSchedule;

/** Loads ads. Requests run one after the other, and each raises an event with its result. */
export class AdsLoader extends EventDispatcher {
  /** False while a schedule plays: only the schedule's breaks can request ads then. */
  acceptsPublicRequests = true;
  private queue = Promise.resolve();

  constructor(
    private readonly factory: AdsManagerFactory,
    private readonly surroundings: LoaderSurroundings = {},
  ) {
    super();
    if (surroundings.companionManager) this.registerDisposable(surroundings.companionManager);
    if (adsSdkSettings.embeddedInPlayer) getDirectActivityMonitor().init();
    adsSdkSession.topFrameRelation = getFrameRelation();
  }

  /**
   * Requests ads. Raises "adsManagerLoaded" or "adError", which contain `context`. The returned function cancels the
   * request, so that the next one doesn't wait for it.
   */
  requestAds(request: AdsRequest, context: unknown = {}): () => void {
    if (!this.acceptsPublicRequests) return () => {};
    getLatencyLogger().setPublisherIdFromAdTag(request.adTagUrl);
    const getAnswer = async (fetcher: AdResponseFetcher) => {
      try {
        return new AdsManagerLoadedEvent(this.createManager(await fetchAds(request, fetcher)), context);
      } catch (error) {
        const adError = createAdLoadError(adErrors.noAssets, error);
        return new AdErrorEvent(adError, context);
      }
    };
    return this.enqueue(getAnswer, (event) => {
      if (event instanceof AdErrorEvent) this.emptyCompanionSlots();
    });
  }

  requestAdsForBreak(request: AdsRequest, source: AdBreakSource): () => void {
    if (this.acceptsPublicRequests) return () => {};
    return this.enqueue(async (fetcher) => {
      try {
        const answer = await fetchAds(request, fetcher);
        if (!(answer instanceof CuePointSchedule)) return new AdBreakAnswerEvent(source, answer);
        throw createAdLoadError(adErrors.requestRefused, undefined, 'Unsupported ad format.');
      } catch (error) {
        return new AdBreakAnswerEvent(source, [], createAdLoadError(adErrors.requestFailed, error));
      }
    });
  }

  completeContent(): void {
    const event = new ContentCompleteEvent();
    this.dispatchEvent(event);
    if (event.resetsSession) this.resetAdSession();
  }

  resetAdSession(): void {
    if (!isAdsExperimentActive(LASTING_SESSION_EXPERIMENT)) adsSdkSession.clearRequestState();
  }

  /**
   * Sends the request when the one before has ended, and listeners have handled its result. Returns a function that
   * cancels the request.
   */
  private enqueue(
    getAnswer: (fetcher: AdResponseFetcher) => Promise<Event>,
    beforeAnswer = (_event: Event) => {},
  ): () => void {
    let isWanted = true;
    let giveUp = () => {};
    const givenUp = new Promise<void>((resolve) => {
      giveUp = resolve;
    });
    const answer = async () => {
      if (!isWanted) return;
      const fetcher = new AdResponseFetcher(getRequestTimeout(), this.surroundings);
      const event = await Promise.race([givenUp, getAnswer(fetcher)]);
      // The request was cancelled. Also ends it in the browser, which would otherwise delay a new request to the same
      // address.
      if (!event) fetcher.giveUp();
      if (!event || !isWanted || this.isDisposed()) return;
      beforeAnswer(event);
      this.dispatchEvent(event);
    };
    this.queue = this.queue.then(answer).catch(logError);
    return () => {
      isWanted = false;
      giveUp();
    };
  }

  private createManager(answer: AdsAnswer): AdsManager {
    const manager =
      answer instanceof CuePointSchedule ? this.createScheduleManager(answer) : this.factory.createAdsManager(answer);
    const { companionManager } = this.surroundings;
    if (companionManager) manager.setCompanionManager(companionManager);
    return manager;
  }

  private createScheduleManager(schedule: CuePointSchedule): AdsManager {
    const manager = this.factory.createScheduleManager?.(schedule, this);
    if (!manager) throw createAdLoadError(adErrors.requestRefused, undefined, 'Unsupported ad format.');
    return manager;
  }

  /** Removes companions that an earlier ad has left beside the video. */
  private emptyCompanionSlots(): void {
    if (adsSdkSettings.companionBackfill !== 'always') return;
    this.surroundings.companionManager?.fillCompanionSlots(makeEmptyCompanionAd());
  }
}

/** Lets ads fill the page's slots for companions, which are ads beside the video. */
export function createPageSurroundings() {
  const companionManager = new CompanionManager();
  return { companionManager, companionSlots: companionManager.getCompanionService() };
}

/** The loader for a page or player. It tells ad servers where on the page their ads will show. */
export class PlayerAdsLoader extends AdsLoader {
  constructor(
    factory: AdsManagerFactory,
    private readonly container?: Element,
    surroundings: LoaderSurroundings = createPageSurroundings(),
  ) {
    super(factory, surroundings);
  }

  requestPlayerAds(request: AdsRequest, context?: unknown): () => void {
    getAdsExperimentRegistry().clearForcedExperiments();
    request.location = getPageUrl().href;
    request.referrer = document.referrer;
    request.adContainerElement = this.container;
    request.fingerprint = computeRequestFingerprint(request.adTagUrl, this.container);
    return this.requestAds(request, context);
  }
}

async function fetchAds(request: AdsRequest, fetcher: AdResponseFetcher): Promise<AdsAnswer> {
  const { adTagUrl, sdkFlags } = request;
  if (adsSdkSettings.servicePlayerMode) {
    if (sdkFlags) setAdsSdkFlags(sdkFlags);
    passViewabilityExperiments();
  }
  const { ms } = isKnownAdServerUrl(adTagUrl) ? readUrlParams(adTagUrl) : {};
  if (ms) adsSdkSession.msValue = String(ms);
  const response = await fetcher.fetch(request);
  return response instanceof CuePointSchedule ? response : response.collectAllAds();
}

function getRequestTimeout(): number {
  if (adsSdkSettings.servicePlayerMode) return REQUEST_TIMEOUT;
  return shortTimeouts.find(([experiment]) => isAdsExperimentActive(experiment))?.[1] ?? REQUEST_TIMEOUT;
}

function passViewabilityExperiments(): void {
  getDirectActivityMonitor().setExperimentIds(getAdsExperimentRegistry().getViewabilityExperimentIds());
}

/** Returns an ad without companions, which is used to empty the companion slots. */
export function makeEmptyCompanionAd(): VastAd {
  return Object.assign(new VastAd(), { id: 'empty-ad', adSystem: 'TRESK', sequence: 0 });
}
