import { parseXmlDocument } from '../../../base/dom/xml-documents';
import { Disposable } from '../../../base/events/disposable';
import type { EventDispatcher } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { startCsiAction } from '../../../base/logging/latency-timing';
import { mainWebHost } from '../../../base/page/service-settings';
import { OneShotTimer, setGuardedTimeout } from '../../../base/timing/timers';
import type { CueRange } from '../../../player/cues/cue-range';
import { PlayerListeners } from '../../../player/modules/player-listeners';
import { type PlayerStateChange, StateFlag } from '../../../player/state/player-state';
import { AdBreakKind } from '../../ad-break-position';
import { AdError, type AdErrorEvent } from '../../toolkit/core/ad-errors';
import type { AdEvent } from '../../toolkit/core/ad-event';
import type { AdsManagerEvents } from '../../toolkit/managers/ads-manager-events';
import type { AdBreakController } from '../../toolkit/managers/schedules/ad-break-controller';
import type { AdBreakFrequencyCap } from '../../toolkit/managers/schedules/frequency-cap';
import { VmapAdsManager } from '../../toolkit/managers/schedules/vmap-ads-manager';
import { POSTROLL_OFFSET } from '../../toolkit/model/ad-break-schedule';
import type { AdsRequest } from '../../toolkit/model/ads-request';
import type { VastAd } from '../../toolkit/model/vast-ad';
import type { AdsManagerLoadedEvent } from '../../toolkit/requests/ads-loader';
import { AdLogEvent, type AdLogFields } from '../ad-log';
import type { AdModule } from '../ad-module';
import { PageMpuAd } from '../ads/page-mpu-ad';
import { AdType, type PlayerAd } from '../ads/player-ad';
import { DELAYED_OVERLAY_SECONDS } from '../breaks/ad-slots';
import { FADE_OUT_STYLE } from '../breaks/midroll-fades';
import { getInstreamRequestTypes } from '../loaders/ad-loader-specs';
import { handleManagerEvents } from '../manager-handlers';
import { fillCompanionSlot, setCompanionSlotGlobals } from '../page-companions';
import { buildAdsRenderingSettings, buildAdsRequest } from '../request-settings';
import { createScheduledAd, getAdSystemId, getBreakKind } from './scheduled-ads';
import { expandVmapBreakTimes, removeSeenBreaks } from './vmap-break-times';
import { VmapBreakCueRanges } from './vmap-cue-ranges';
import { VmapFadeController } from './vmap-fades';

/** Ads are fetched this many seconds before their break. */
const PREFETCH_LEAD = 4;

const SCREEN_CHECK_MS = 200;

/** Names of the ad types that the contextual ad network may show. The index is the request type. */
const contextualAdTypes = [undefined, 'standardvideo', 'skippablevideo', 'video'];

/**
 * Plays a video's ad schedule. The toolkit follows the video and reports when ads are due. This class shows them in the
 * player, and resumes the video afterwards.
 */
export class AdsController extends Disposable {
  private fades = this.createFades();
  adsManager: VmapAdsManager | undefined;
  private freqCap: AdBreakFrequencyCap | undefined;
  private breakRanges: VmapBreakCueRanges | undefined;
  /** The ad with which the toolkit last asked to stop or resume the video. */
  private toolkitAd: VastAd | undefined;
  /** The time of the last break that stopped the video, in seconds. */
  private interruptedAt = 0;
  private currentAd: PlayerAd | undefined;
  /** True while ads for the video's end are still loading, although the video is over. */
  isEndPending = false;
  /** Ads that are already loaded, by the times of their breaks in seconds. */
  private readonly prefetchedAds = new Map<number, VastAd>();
  private readonly loaderEvents = this.registerDisposable(new ListenerGroup(this));
  private readonly managerEvents = this.registerDisposable(new ListenerGroup(this));
  private readonly screenTimer = this.registerDisposable(new OneShotTimer(this.retryStart, SCREEN_CHECK_MS, this));

  constructor(private readonly module: AdModule) {
    super();
  }

  private createFades(): VmapFadeController | undefined {
    const { fadeTimes } = this.module.adConfig;
    return fadeTimes && this.registerDisposable(new VmapFadeController(this.module, fadeTimes));
  }

  // The schedule

  /** Loads the schedule. Throws if the times of its breaks can't be read. */
  load(vmap: string): void {
    const { adsLoader, timings } = this.module;
    const document = parseXmlDocument(vmap);
    expandVmapBreakTimes(document);
    removeSeenBreaks(document, this.module.seenUntil);
    if (!this.fades?.shiftBreakTimes(document)) this.fades = undefined;
    this.loaderEvents.listen(adsLoader, 'adsManagerLoaded', this.onAdsManagerLoaded);
    this.loaderEvents.listen(adsLoader, 'adError', ({ error, userRequestContext }: AdErrorEvent) => {
      if (userRequestContext === this) this.onScheduleError(error);
    });
    this.addDisposeCallback(adsLoader.requestPlayerAds(this.buildRequest(document), this));
    timings.mark('bd');
  }

  private buildRequest(document: XMLDocument): AdsRequest {
    const { adConfig, contentVideoData } = this.module;
    const request = buildAdsRequest(this.module);
    request.adsResponse = document;
    request.macroValues = {
      ...request.macroValues,
      TSLA: () => this.getSecondsSinceLastAd(),
      GET_MIDROLL_POSITION_IN_SEC: (seconds: number) => this.fades?.unshiftedTime(seconds) ?? seconds,
      DESCRIPTION_URL: `http://${mainWebHost}/video/${contentVideoData.videoId}`,
    };
    request.contextualAdTypes = contextualAdTypes[getInstreamRequestTypes(adConfig)];
    if (request.contextualAdTypes) request.contextualExperimentIds = adConfig.contextualExperimentIds;
    return request;
  }

  private getSecondsSinceLastAd(): number {
    const lastAdTime = this.freqCap?.lastAdTime ?? 0;
    return lastAdTime > 0 ? Math.ceil(Date.now() / 1000 - lastAdTime) : 0;
  }

  private onAdsManagerLoaded(event: AdsManagerLoadedEvent): void {
    if (event.userRequestContext !== this) return;
    const { module } = this;
    const settings = Object.assign(buildAdsRenderingSettings(module), {
      limitsOverlayTime: false,
      delayedOverlaySeconds: DELAYED_OVERLAY_SECONDS,
      prefetchSeconds: PREFETCH_LEAD + (this.fades?.leadSeconds ?? 0),
    });
    try {
      const adsManager = event.getAdsManager(module.displayContainer, settings, module.content);
      if (!(adsManager instanceof VmapAdsManager)) throw new Error('The schedule is none.');
      this.adsManager = adsManager;
      this.startSchedule(adsManager);
    } catch (error) {
      this.failSchedule(error);
    }
  }

  private failSchedule(error: unknown): void {
    this.adsManager?.destroy();
    this.adsManager = undefined;
    this.onScheduleError(error);
  }

  private startSchedule(adsManager: VmapAdsManager): void {
    const { adConfig, content } = this.module;
    this.freqCap = adsManager.createAdBreakFrequencyCap(content, adConfig.midrollFreqCap);
    const breakTimes = adsManager.getCuePoints();
    this.fades?.addFadeOutCueRanges(breakTimes);
    this.breakRanges = this.registerDisposable(new VmapBreakCueRanges(this.module, adsManager, this.freqCap));
    if (!breakTimes.includes(0)) this.module.releaseAdPlaybackHold();
    this.listenToManager(adsManager);
    this.startManager();
  }

  /** Starts the ads. Like the video, they wait until it is known whether a second screen still plays after a reload. */
  private startManager(): void {
    const { api, application } = this.module;
    if (application.players.mainPlayer.loading.playbackHolds.includes('remote')) {
      this.screenTimer.start();
      return;
    }
    const playerEvents = this.registerDisposable(new PlayerListeners(api));
    playerEvents.listen('applicationplayerstatechange', (change) => this.onPlayerStateChange(change));
    this.adsManager?.init();
    this.adsManager?.start();
  }

  private retryStart(): void {
    try {
      this.startManager();
    } catch (error) {
      this.failSchedule(error);
    }
  }

  /** Pauses the schedule while the viewer seeks or has paused, so that no break becomes due. */
  private onPlayerStateChange({ state }: PlayerStateChange): void {
    const isSeeking = state.hasStateFlag(StateFlag.Seeking | StateFlag.SeekPending);
    if (isSeeking || state.isPausedByViewer()) this.adsManager?.pauseCueTracker();
    else this.adsManager?.startCueTracker();
    // If ads for the video's end are still loading, the host gets the end only after them.
    if (!state.hasStateFlag(StateFlag.Ended)) this.isEndPending = false;
    else if (this.adsManager?.followContent() && !this.module.isInterrupted) this.isEndPending = true;
  }

  /** Lets the video play without ads if the schedule fails. Errors of a single ad are handled by that ad. */
  private onScheduleError(error: unknown): void {
    const { adConfig, application } = this.module;
    if (error instanceof AdError && error.type !== 'adLoadError') return;
    const { experiments } = application.config;
    if (error instanceof AdError && !adConfig.mpu && experiments.isEnabled('enable_no_ads_ping_for_mpu_disable')) {
      this.log(AdLogEvent.NoAd);
    }
    this.module.releaseAdPlaybackHold();
  }

  // Ads

  private listenToManager(adsManager: VmapAdsManager): void {
    const { module } = this;
    const { application } = module;
    handleManagerEvents(this.managerEvents, adsManager, {
      adError: ({ error }) => {
        this.onScheduleError(error);
        this.onEndAnswered();
      },
      log: () => this.onEndAnswered(),
      allAdsCompleted: () => this.onEndAnswered(),
      prefetched: (event) => this.onBreakPrefetched(event),
      loaded: (event) => this.onToolkitAdLoaded(event),
      start: (event) => {
        const ad = event.getAd();
        if (ad && this.currentAd) this.currentAd.adSystem = getAdSystemId(ad);
      },
      complete: (event) => this.onToolkitAdComplete(event),
      contentPauseRequested: (event) => this.onContentPauseRequested(event),
      contentResumeRequested: (event) => this.onContentResumeRequested(event),
      companionBackfill: (event) => this.onCompanionBackfill(event.getAd()),
      companionInitialized: ({ data }) => module.onCompanionInitialized(data as EventDispatcher),
      adNotify: ({ data }) => application.events.raiseInternalEvent('adnotify', data.adBreakTime),
      discardAdNotify: () => application.events.raiseInternalEvent('discardadnotify'),
    });
  }

  private onBreakPrefetched(event: AdsManagerEvents['prefetched']): void {
    const { timings } = this.module;
    const ad = event.getAd();
    this.onEndAnswered();
    if (!ad) return;
    const { adBreakTime } = event.data;
    if (this.prefetchedAds.size === 0) {
      timings.mark('bl');
      // Marks that no ad delays the start of the video ("fb"). If one does, the start of that ad is marked instead
      // ("bs").
      if (adBreakTime !== 0 || !ad.isLinear()) timings.mark('fb');
    }
    this.prefetchedAds.set(adBreakTime, ad);
  }

  private onToolkitAdLoaded(event: AdEvent): void {
    if (event.getAd()?.isLinear()) this.module.timings.mark('bs');
    else if (this.adsManager?.getCurrentAdBreak()?.timeOffset === 0) this.module.releaseAdPlaybackHold();
  }

  private onToolkitAdComplete(event: AdEvent): void {
    const ad = event.getAd();
    if (!ad || ad.isLinear() || ad !== this.toolkitAd) return;
    this.disposeCurrentAd();
    this.toolkitAd = undefined;
  }

  private onContentPauseRequested(event: AdEvent): void {
    this.makeRoomFor(event.getAd());
  }

  private makeRoomFor(ad: VastAd | undefined): void {
    if (this.currentAd && ad === this.toolkitAd) return;
    this.isEndPending = false;
    this.disposeCurrentAd();
    this.toolkitAd = ad;
    if (ad?.isLinear()) this.interruptContent(ad);
  }

  private interruptContent(ad: VastAd): void {
    const { adsManager, module } = this;
    if (!adsManager) return;
    const breakTime = adsManager.getCurrentAdBreak()?.timeOffset ?? 0;
    this.interruptedAt = breakTime;
    if (breakTime !== 0) startCsiAction('video_to_ad', ['apbs']);
    module.interruptContent();
    this.fades?.onContentPause(breakTime);
    this.showAd(createScheduledAd(module, ad, adsManager, getBreakKind(breakTime)));
  }

  /** Shows the ad for the video's end if it is loaded. If it isn't, a playlist waits for it before it moves on. */
  private onContentEnd(): void {
    const ad = this.prefetchedAds.get(POSTROLL_OFFSET);
    this.module.adsLoader.completeContent();
    const adBreak = this.adsManager?.getCurrentAdBreak();
    // Nothing to do if `completeContent` has already put the ad on the screen, or if no break follows the video.
    if (adBreak?.timeOffset !== POSTROLL_OFFSET || this.currentAd?.isInterruptive()) return;
    if (ad?.isLinear()) this.makeRoomFor(ad);
    // An overlay that was loaded early already shows, and the host gets the end at once.
    else if (this.adsManager?.hasBreakOnItsWay()) this.isEndPending = true;
  }

  /** Stops waiting for ads at the video's end once no break is left that may have some. */
  private onEndAnswered(): void {
    if (!this.isEndPending) return;
    setGuardedTimeout(() => {
      if (!this.isDisposed() && !this.adsManager?.hasBreakOnItsWay()) this.endWait();
    }, 0);
  }

  private endWait(): void {
    if (!this.isEndPending) return;
    this.isEndPending = false;
    this.module.application.reactions.onReturnFromAd();
  }

  private onContentResumeRequested(event: AdEvent): void {
    const { adsManager, freqCap, module, toolkitAd } = this;
    // `ad.isLinear()` can't be used: an interactive ad may have turned from a video into an overlay.
    const wasInterrupted = module.isInterrupted;
    const ad = event.getAd();
    module.releaseAdPlaybackHold();
    // Resumes the video before the ad leaves the screen, so that the viewer doesn't see it paused.
    if (wasInterrupted) this.returnToContent();
    const { state } = module.application.players.mainPlayer.states;
    if (state.hasStateFlag(StateFlag.Ended) && adsManager?.hasBreakOnItsWay()) this.isEndPending = true;
    if (ad || this.currentAd?.adType !== AdType.Companion) this.disposeCurrentAd();
    this.toolkitAd = ad;
    const isOverlay = ad !== undefined && ad !== toolkitAd && !ad.isLinear();
    if (isOverlay && adsManager) this.showOverlay(ad, adsManager);
    if (wasInterrupted && freqCap && freqCap.capSeconds > 0) freqCap.lastAdTime = Date.now() / 1000;
    if (wasInterrupted || isOverlay) this.breakRanges?.update();
    this.onEndAnswered();
  }

  private returnToContent(): void {
    const { module } = this;
    module.onAdSeen();
    module.onInterruptionEnded();
    if (module.returnToContent()) this.fades?.onContentResume(this.interruptedAt);
  }

  private showOverlay(ad: VastAd, adsManager: VmapAdsManager): void {
    const playerAd = createScheduledAd(this.module, ad, adsManager);
    const isIndependent = adsManager.getCurrentAdBreak()?.getBreakKind() === AdBreakKind.Independent;
    // A shelf of products leaves the slot beside the player free, so the page may fill it.
    if (playerAd.adType === AdType.ProductShelf && !isIndependent) this.onCompanionBackfill(ad);
    this.showAd(playerAd);
  }

  private showAd(playerAd: PlayerAd): void {
    this.currentAd = playerAd;
    const adBreak = this.adsManager?.getCurrentAdBreak();
    playerAd.subscribe('AD_LOGGING_EVENT', (code, fields) => {
      // Only these events are logged here: all others are reported to addresses in the schedule.
      const isTold = code === AdLogEvent.NoAd || code === AdLogEvent.Abandoned || playerAd.adType === AdType.Companion;
      if (isTold) this.log(code, fields, adBreak);
    });
    // An invisible overlay only stands for a campaign's companions, and has nothing to show itself.
    if (playerAd.isVisible || playerAd.adType === AdType.Companion) playerAd.show();
  }

  /** Ends the break that plays, so that the video goes on. */
  giveUpBreak(): void {
    this.adsManager?.stop();
    if (this.module.isInterrupted) this.disposeCurrentAd();
    this.endWait();
  }

  private disposeCurrentAd(): void {
    this.currentAd?.dispose();
    this.currentAd = undefined;
  }

  /** Lets the page fill the slot beside the player if the schedule has no ad for it. */
  private onCompanionBackfill(ad: VastAd | undefined): void {
    if (ad) {
      setCompanionSlotGlobals();
      fillCompanionSlot(this.module, this.addBreakFields({}));
    } else if (this.module.adConfig.mpu) {
      this.showAd(new PageMpuAd(this.module));
    }
  }

  private log(code: number, fields: AdLogFields = {}, adBreak?: AdBreakController): void {
    this.module.logger.logAdEvent(code, this.addBreakFields(fields, adBreak));
  }

  private addBreakFields(fields: AdLogFields, adBreak = this.adsManager?.getCurrentAdBreak()): AdLogFields {
    if (!adBreak) return fields;
    const { timeOffset } = adBreak;
    return { ...fields, break_type: adBreak.getBreakKind() ?? getBreakKind(timeOffset), sst: timeOffset, sidx: 0 };
  }

  // Events of the player

  onCueRangeEnter({ id, style }: CueRange): void {
    const breakTime = Number(id);
    if (style === FADE_OUT_STYLE) {
      if (this.prefetchedAds.get(breakTime)?.isLinear()) this.fades?.startFadeOut(breakTime);
    } else if (breakTime === POSTROLL_OFFSET) {
      this.onContentEnd();
    }
  }

  onCueRangeExit({ style }: CueRange): void {
    if (style === FADE_OUT_STYLE) this.fades?.reset();
  }

  protected override releaseResources(): void {
    this.currentAd?.abandon();
    this.disposeCurrentAd();
    this.managerEvents.removeAll();
    this.adsManager?.destroy();
    // Hides the notice of a break that won't come any more.
    this.module.application.events.raiseInternalEvent('discardadnotify');
    super.releaseResources();
  }
}
