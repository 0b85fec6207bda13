import { EventDispatcher } from '../../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../../base/events/listener-group';
import { logError } from '../../../../base/logging/error-log';
import { OneShotTimer } from '../../../../base/timing/timers';
import { AdBreakKind } from '../../../ad-break-position';
import { AdError, AdErrorEvent, adErrors, createAdLoadError } from '../../core/ad-errors';
import { AdEvent } from '../../core/ad-event';
import { forwardedEventNames } from '../../core/ad-events';
import { type AdsRenderingSettings, adsSdkSettings } from '../../core/settings';
import type { DisplayContainerView } from '../../display/ad-display-container';
import type { CompanionManager } from '../../display/companion-manager';
import { type AdBreakSource, PREROLL_OFFSET } from '../../model/ad-break-schedule';
import { isLargeContextualNonLinear } from '../../model/ad-systems';
import { CompanionCreative } from '../../model/resource-creatives';
import type { VastAd } from '../../model/vast-ad';
import { type AdsLoader, makeEmptyCompanionAd } from '../../requests/ads-loader';
import { sendAdsSdkLogPing } from '../../tracking/log-ping';
import type { AdsManager, ViewMode } from '../ads-manager';
import { createAdsManager, getAdPlaybackType } from '../create-ads-manager';
import { AdBreakAnswers } from './ad-break-answers';

/** Id of log entries about schedules. */
export const SCHEDULE_LOG_ID = 44;
/** Seconds after which an overlay closes if its server gives no duration. */
const OVERLAY_TIME = 15;

const numberedEvents = ['loaded', 'start', 'adMetadata', 'companionBackfill', 'firstquartile'];

/** What a schedule provides for its breaks. */
export interface AdBreakOwner {
  readonly loader: AdsLoader;
  readonly display: DisplayContainerView;
  readonly renderingSettings: AdsRenderingSettings;
  readonly companionManager: CompanionManager | undefined;
  readonly width: number;
  readonly height: number;
  readonly viewMode: ViewMode;
  readonly volume: number | undefined;
}

/**
 * One break of a schedule. Raises "adBreakInitialized" when its ads have loaded, then the events of their managers, and
 * "allAdsCompleted" at its end. The content is paused only once for all ads of the break.
 */
export class AdBreakController extends EventDispatcher {
  private readonly answers = this.registerDisposable(
    new AdBreakAnswers(this.sources, this.owner.loader, (hasFailed) => this.onAnswer(hasFailed)),
  );
  private readonly managerEvents = this.registerDisposable(new ListenerGroup(this));
  private readonly overlayTimer = this.registerDisposable(new OneShotTimer(() => this.endOverlay()));
  /** Plays the ads of one source. Undefined after the break's end and, unless ads are preloaded, before its start. */
  manager: AdsManager | undefined;
  private isAnnounced = false;
  private isStarted = false;
  private isPauseSent = false;

  constructor(
    readonly sources: readonly AdBreakSource[],
    /** Start of the break in seconds; -1 means after the content. */
    readonly timeOffset: number,
    /** Number of the break within the content, starting at 1. A break before the content has 0, one after it has -1. */
    readonly podIndex: number,
    private readonly owner: AdBreakOwner,
  ) {
    super();
  }

  getBreakKind(): number | undefined {
    return this.sources[0]?.breakType;
  }

  isPlaying(): boolean {
    return this.isStarted;
  }

  /** Returns the first of the ads that play now, or next. */
  getFirstAd(): VastAd | undefined {
    return this.answers.getCurrentAds()[0];
  }

  /** Whether the break has an overlay that must not cover the first seconds of the content. */
  hasDelayedOverlay(): boolean {
    const ad = this.getFirstAd();
    if (!ad || !adsSdkSettings.servicePlayerMode || this.timeOffset !== PREROLL_OFFSET) return false;
    const isOverlay = ad.selectedCreative instanceof CompanionCreative;
    return isOverlay && !ad.getJavaScriptVpaidUrl() && ad.getAdSystemList()[0].toUpperCase() === 'ADLUME';
  }

  // Requesting ads

  init(): void {
    this.continueLoading();
  }

  private onAnswer(hasFailed: boolean): void {
    if (hasFailed) {
      this.logMissingAds();
      // All sources have answered, and none has returned an ad.
      if (this.answers.isEmpty() && !this.answers.hasSourceLeft()) {
        this.dispatchEvent(new AdErrorEvent(createAdLoadError(adErrors.noValidAds)));
      }
    }
    if (!this.isDisposed()) this.continueLoading();
  }

  private logMissingAds(): void {
    this.dispatchEvent(new AdEvent('log', undefined, createAdLoadError(adErrors.noValidAds)));
  }

  private continueLoading(): void {
    if (this.answers.hasSourceLeft() && !this.answers.hasEnough()) {
      this.answers.askNextSource();
    } else if (!this.isAnnounced) {
      this.isAnnounced = true;
      this.answers.dropLoneBumpers();
      this.dispatchEvent('adBreakInitialized');
    }
  }

  /** Loads the first ad before the break starts. Errors are ignored: they occur again at the start. */
  preload(): void {
    const ads = this.answers.getCurrentAds();
    if (!this.answers.isCurrentPlayable() || getAdPlaybackType(ads[0]) !== 'video') return;
    try {
      this.createManager(ads);
    } catch {}
  }

  // Playing the ads

  start(): void {
    this.isStarted = true;
    const { height, renderingSettings, viewMode, width } = this.owner;
    // These may have changed since the ad was preloaded.
    this.manager?.setRenderingSettings(renderingSettings);
    this.manager?.resize(width, height, viewMode);
    if (this.answers.isEmpty()) this.endEmptyBreak();
    else this.playAnswer();
  }

  private endEmptyBreak(): void {
    if (adsSdkSettings.companionBackfill === 'always') {
      this.owner.companionManager?.fillCompanionSlots(makeEmptyCompanionAd());
      if (adsSdkSettings.servicePlayerMode && this.getBreakKind() !== AdBreakKind.Independent) {
        this.dispatchEvent(new AdEvent('companionBackfill'));
      }
    }
    this.logMissingAds();
    if (this.timeOffset === PREROLL_OFFSET) this.dispatchEvent('contentResumeRequested');
    this.endBreak();
  }

  /** Plays the ads of the current source. If they can't be played, those of the next source follow. */
  private playAnswer(): void {
    if (!this.answers.isCurrentPlayable()) {
      this.dispatchEvent('contentResumeRequested');
      this.endBreak();
      return;
    }
    const ads = this.answers.getCurrentAds();
    try {
      this.play(ads);
    } catch (error) {
      if (!(error instanceof AdError)) logError(error);
      // Goes on with the next source, unless a listener has done so already.
      if (this.answers.getCurrentAds() === ads) this.onAnswerPlayed();
    }
    if (!this.isDisposed()) this.answers.askNextSource();
  }

  private createManager(ads: readonly VastAd[]): AdsManager {
    const manager = createAdsManager(ads);
    this.manager = manager;
    this.listenToManager(manager);
    const { companionManager, display, height, renderingSettings, viewMode, width } = this.owner;
    manager.setCompanionManager(companionManager);
    manager.configure(display, renderingSettings, { currentTime: 0 });
    manager.resize(width, height, viewMode);
    manager.init(viewMode);
    return manager;
  }

  private play(ads: readonly VastAd[]): void {
    const manager = this.manager ?? this.createManager(ads);
    const { volume } = this.owner;
    if (volume !== undefined) manager.setVolume(volume);
    if (leavesContentPlaying(manager)) this.dispatchEvent('contentResumeRequested');
    // A listener may have disposed this manager. In that case, its ads don't start.
    if (this.manager !== manager) return;
    const overlayTime = this.getOverlayTime(manager);
    manager.start();
    if (this.manager === manager && overlayTime > 0) this.limitOverlay(manager, 1000 * overlayTime);
  }

  /** Closes the overlay after this time. The timer stops while the viewer reads why the ad is shown. */
  private limitOverlay(manager: AdsManager, milliseconds: number): void {
    this.overlayTimer.start(milliseconds);
    this.managerEvents.listen(manager, 'why_this_ad_url', () => this.overlayTimer.stop());
    this.managerEvents.listen(manager, 'why_this_ad_got_it', () => this.overlayTimer.start(milliseconds));
  }

  private listenToManager(manager: AdsManager): void {
    const { managerEvents } = this;
    managerEvents.listen(manager, forwardedEventNames, this.onAdEvent);
    managerEvents.listen(manager, 'adError', this.onManagerError);
    managerEvents.listen(manager, 'contentPauseRequested', this.onPauseRequest);
    managerEvents.listen(manager, 'contentResumeRequested', this.onAnswerPlayed);
    // At the end of a program that lies over the content, only "allAdsCompleted" is raised: the content plays already.
    managerEvents.listen(manager, 'allAdsCompleted', this.onAnswerPlayed);
    managerEvents.listen(manager, ['userClose', 'autoClose'], ({ type }) => this.dispatchEvent(type));
  }

  /** Returns the seconds after which the overlay closes by itself, or 0 if it doesn't. */
  private getOverlayTime({ kind }: AdsManager): number {
    const ad = this.getFirstAd();
    const creative = ad?.selectedCreative;
    if (kind !== 'overlay' || !ad || isLargeContextualNonLinear(ad) || !(creative instanceof CompanionCreative))
      return 0;
    if (creative.minSuggestedDuration > 0) return creative.minSuggestedDuration;
    return this.owner.renderingSettings.limitsOverlayTime ? OVERLAY_TIME : 0;
  }

  private onAdEvent(event: AdEvent): void {
    if (event.type === 'impression') sendAdsSdkLogPing(SCHEDULE_LOG_ID, { imp: true });
    const ad = event.getAd?.();
    if (ad && numberedEvents.includes(event.type)) {
      this.answers.numberAd(ad);
      Object.assign(ad.podInfo, { podIndex: this.podIndex, timeOffset: this.timeOffset });
    }
    this.dispatchEvent(event);
  }

  private onPauseRequest(): void {
    if (this.isPauseSent) return;
    this.isPauseSent = true;
    this.dispatchEvent('contentPauseRequested');
  }

  private onManagerError({ error }: AdErrorEvent): void {
    sendAdsSdkLogPing(SCHEDULE_LOG_ID, { ec: error.code });
    this.onAnswerPlayed();
  }

  /** Goes on with the ads of the next source, when those of the current source have played or failed. */
  private onAnswerPlayed(): void {
    this.answers.advance();
    this.releaseManager();
    if (!this.isDisposed()) this.playAnswer();
  }

  private endOverlay(): void {
    this.manager?.reportLatePictures();
    this.dispatchEvent('autoClose');
    this.endBreak();
  }

  private endBreak(): void {
    this.releaseManager();
    this.isStarted = false;
    this.dispatchEvent('allAdsCompleted');
  }

  private releaseManager(): void {
    const { manager } = this;
    this.managerEvents.removeAll();
    this.overlayTimer.stop();
    this.manager = undefined;
    manager?.destroy();
  }

  protected override releaseResources(): void {
    this.releaseManager();
    this.isStarted = false;
    super.releaseResources();
  }
}

/** Whether the content plays on behind the ads. True for overlays, and for programs that lie over the content. */
function leavesContentPlaying(manager: AdsManager): boolean {
  const isProgram = manager.kind === 'vpaid' || manager.kind === 'flash_vpaid';
  return manager.kind === 'overlay' || (isProgram && !manager.getFirstAd()?.isLinear());
}
