import { FifoQueue } from '../../../../base/timing/fifo-queue';
import { flatMap } from '../../../../base/values/flat-map';
import { AdBreakKind } from '../../../ad-break-position';
import type { AdErrorEvent } from '../../core/ad-errors';
import { AdEvent } from '../../core/ad-event';
import { forwardedEventNames } from '../../core/ad-events';
import { adsSdkSession } from '../../core/session';
import { type AdsRenderingSettings, adsSdkSettings, getAdsSdkFlags } from '../../core/settings';
import type { DisplayContainerView } from '../../display/ad-display-container';
import type { CompanionManager } from '../../display/companion-manager';
import { type CuePointSchedule, POSTROLL_OFFSET, PREROLL_OFFSET } from '../../model/ad-break-schedule';
import type { VastAd } from '../../model/vast-ad';
import type { AdsLoader, ContentCompleteEvent } from '../../requests/ads-loader';
import { sendAdsSdkLogPing } from '../../tracking/log-ping';
import type { AdContent, AdsManager, ViewMode } from '../ads-manager';
import type { AdEventData, AdEventType } from '../ads-manager-events';
import { DelegatingAdsManager } from '../delegating-ads-manager';
import { ManagerSteps } from '../manager-steps';
import { AdBreakController, type AdBreakOwner, SCHEDULE_LOG_ID } from './ad-break-controller';
import { CueEntry, CueTracker, type CueTrackerConfig, type CueTrackerEvent } from './cue-tracker';
import { AdBreakFrequencyCap } from './frequency-cap';

/** By default, the ads of a break are requested this many seconds before it. */
const PREFETCH_TIME = 4;

/**
 * Plays a schedule: follows the content, and loads and plays the ads of each break when it is due. Ends after the last
 * break; until then, the loader only accepts requests for breaks. Events of the `CueTracker` are handled one at a time.
 */
export class VmapAdsManager extends DelegatingAdsManager implements AdBreakOwner {
  override readonly kind = 'schedule';
  override viewMode: ViewMode = 'normal';
  override volume: number | undefined;
  /** The breaks that haven't ended yet, in the order of the schedule. */
  private readonly breaks = new Set<AdBreakController>();
  private currentBreak: AdBreakController | undefined;
  /** The break that was the last to pause or resume the content. The content no longer waits for this break. */
  private settledBreak: AdBreakController | undefined;
  private cueTracker: CueTracker | undefined;
  private frequencyCap: AdBreakFrequencyCap | undefined;
  private readonly queue = new FifoQueue<CueTrackerEvent>();
  private eventInHand: CueTrackerEvent | undefined;
  private readonly steps = this.registerDisposable(new ManagerSteps());
  private isContentInterrupted = false;
  private hasContentStarted = false;
  private isContentCompleted = false;
  private isCompleted = false;

  constructor(
    private readonly schedule: CuePointSchedule,
    readonly loader: AdsLoader,
  ) {
    super([]);
  }

  // Before the first break

  protected override ensureCurrentAd(): void {}

  override configure(
    display: DisplayContainerView,
    settings?: Partial<AdsRenderingSettings>,
    content?: AdContent,
  ): void {
    if (this.isConfigured()) return;
    super.configure(display, settings, content);
    this.createBreaks();
    const tracker = new CueTracker(this.content, [...this.breaks], this.buildTrackerConfig());
    this.cueTracker = this.registerDisposable(tracker);
    this.events.listen(tracker, ['requestAds', 'playAds'], this.onCueEvent);
    this.events.listen(tracker, 'adNotify', this.onAdNotify);
    this.events.listen(tracker, 'discardAdNotify', () => this.dispatchEvent(new AdEvent('discardAdNotify')));
    this.events.listen(this.loader, 'contentComplete', this.onContentComplete);
    this.loader.acceptsPublicRequests = false;
    const sources = flatMap([...this.breaks], (adBreak) => adBreak.sources);
    sendAdsSdkLogPing(SCHEDULE_LOG_ID, { cfg: true, ads: sources.length });
    if (this.canPreload()) tracker.requestPreroll();
  }

  private createBreaks(): void {
    let midrollCount = 0;
    this.schedule.breaks.forEach((sources, offset) => {
      if (offset < POSTROLL_OFFSET || sources.length === 0) return;
      const podIndex = offset > 0 ? ++midrollCount : offset;
      this.breaks.add(new AdBreakController(sources, offset, podIndex, this));
    });
  }

  private buildTrackerConfig(): CueTrackerConfig {
    const flags = getAdsSdkFlags();
    const lead = [flags.getNumber('sdk_ad_prefetch_time_seconds'), this.renderingSettings.prefetchSeconds];
    const prefetch = lead.find((seconds) => seconds >= 0) ?? PREFETCH_TIME;
    const getNotice = (place: string) =>
      flags.isEnabled(`enable_${place}_notify`) ? flags.getNumber(`${place}_notify_time_seconds`) : undefined;
    return {
      prefetch: {
        midroll: prefetch,
        postroll: flags.isEnabled('enable_prefetch_for_postrolls') ? prefetch : undefined,
      },
      notice: { midroll: getNotice('midroll'), postroll: getNotice('postroll') },
    };
  }

  /** From now on, skips breaks that come less than `capSeconds` after an ad. */
  createAdBreakFrequencyCap(content: AdContent, capSeconds: number): AdBreakFrequencyCap {
    this.frequencyCap = new AdBreakFrequencyCap(content, capSeconds);
    return this.frequencyCap;
  }

  override init(viewMode?: ViewMode): void {
    super.init(viewMode);
    this.startCueTracker();
    // A break before the content starts at once, without waiting for the tracker's timer.
    this.cueTracker?.onTimeUpdate();
    if (!this.schedule.breaks.get(PREROLL_OFFSET)?.length) this.resumeContent();
  }

  protected override onLoaded(): void {
    this.dispatchEvent(new AdEvent('cuePoints', undefined, this.getCuePoints()));
  }

  // Breaks that are due

  /** Stops checking for breaks until `startCueTracker` is called. Call this while the viewer pauses or seeks. */
  pauseCueTracker(): void {
    this.cueTracker?.pauseCueTracker();
  }

  startCueTracker(): void {
    if (!this.isContentInterrupted && !this.isCompleted) this.cueTracker?.startCueTracker();
  }

  private onCueEvent(event: CueTrackerEvent): void {
    this.queue.enqueueItem(event);
    this.processQueue();
  }

  private processQueue(): void {
    while (!this.eventInHand) {
      const event = this.queue.dequeueItem();
      if (!event) return;
      const entry = event.entry!;
      const { adBreak } = entry;
      const isRequest = event.type === 'requestAds';
      if (!this.breaks.has(adBreak)) continue;
      if (this.frequencyCap?.isCapped(adBreak)) {
        // Skips the break. Its ads can be requested later, if the viewer comes back to it.
        if (isRequest) entry.isRequested = false;
        continue;
      }
      if (!isRequest && !(entry.isRequested && this.isDue(entry))) continue;
      this.eventInHand = event;
      if (isRequest) this.requestBreak(adBreak);
      else this.playBreak(entry);
    }
  }

  /**
   * Whether the break may play now. The break before the content may, even if the viewer has meanwhile chosen another
   * position.
   */
  private isDue(entry: CueEntry): boolean {
    const isAwaited = entry.timeOffset === PREROLL_OFFSET && !this.hasContentStarted;
    return isAwaited || this.cueTracker?.isStillDue(entry) === true;
  }

  /** Checks which breaks are due. Returns whether the content must wait for a break. */
  followContent(): boolean {
    if (!this.isContentInterrupted && !this.isCompleted) this.cueTracker?.onTimeUpdate();
    return this.hasBreakOnItsWay();
  }

  hasBreakOnItsWay(): boolean {
    const events = [...this.queue.getItems(), ...(this.eventInHand ? [this.eventInHand] : [])];
    return events.some(({ entry }) => this.breaks.has(entry!.adBreak) && entry!.adBreak !== this.settledBreak);
  }

  private releaseEventOf(adBreak: AdBreakController | undefined): void {
    if (this.eventInHand?.entry?.adBreak === adBreak) this.eventInHand = undefined;
  }

  private requestBreak(adBreak: AdBreakController): void {
    for (const type of forwardedEventNames) adBreak.listen(type, (event) => this.dispatchEvent(event));
    adBreak.listen('adBreakInitialized', () => this.onBreakInitialized(adBreak));
    adBreak.listen('contentPauseRequested', () => this.pauseContent());
    adBreak.listen('contentResumeRequested', () => this.resumeContent());
    adBreak.listen('allAdsCompleted', () => this.onBreakCompleted(adBreak));
    adBreak.listen('adError', (event) => this.onBreakError(adBreak, event));
    adBreak.listen('userClose', () => this.dispatchAdEvent('userClose'));
    adBreak.listen('autoClose', () => this.dispatchAdEvent('autoClose'));
    adBreak.init();
  }

  private onBreakInitialized(adBreak: AdBreakController): void {
    this.releaseEventOf(adBreak);
    // All ads share one media element, so no ad can load while another one plays.
    if (this.canPreload() && !this.currentBreak) {
      this.unloadOtherBreaks(adBreak);
      adBreak.preload();
    }
    this.dispatchEvent(new AdEvent('prefetched', adBreak.getFirstAd(), { adBreakTime: adBreak.timeOffset }));
    for (const entry of this.cueTracker?.getEntriesOf(adBreak) ?? []) entry.isPrefetched = true;
    this.processQueue();
  }

  private unloadOtherBreaks(adBreak: AdBreakController): void {
    for (const other of this.breaks) if (other !== adBreak) other.manager?.unload();
  }

  private playBreak({ adBreak, timeOffset }: CueEntry): void {
    if (this.currentBreak?.isPlaying()) {
      // A break without ads ends at once, so that it doesn't replace the overlay of the break before.
      if (!adBreak.getFirstAd()) {
        this.onBreakCompleted(adBreak);
        return;
      }
      this.currentBreak.manager?.reportLatePictures();
      this.disposeBreak(this.currentBreak);
    }
    const { delayedOverlaySeconds } = this.renderingSettings;
    if (adBreak.hasDelayedOverlay() && timeOffset < delayedOverlaySeconds) {
      const laterEntry = new CueEntry(adBreak, delayedOverlaySeconds);
      laterEntry.isRequested = true;
      this.cueTracker?.addEntry(laterEntry);
      this.releaseEventOf(adBreak);
      // Lets the content play until the overlay appears. The event contains no ad, because `currentBreak` isn't set. So
      // the player doesn't make room for the overlay yet.
      this.resumeContent();
    } else {
      this.currentBreak = adBreak;
      this.unloadOtherBreaks(adBreak);
      adBreak.start();
    }
  }

  // Events of the breaks

  private pauseContent(): void {
    this.isContentInterrupted = true;
    this.settledBreak = this.currentBreak;
    this.pauseCueTracker();
    this.dispatchAdEvent('contentPauseRequested');
  }

  private resumeContent(): void {
    if (this.isContentInterrupted) this.dropPassedBreaks();
    this.isContentInterrupted = false;
    this.settledBreak = this.currentBreak;
    this.hasContentStarted = true;
    this.dispatchAdEvent('contentResumeRequested');
    this.startCueTracker();
    this.releaseEventOf(this.currentBreak);
  }

  /** If the viewer has jumped past another break during an ad, skips that break: one ad is enough. */
  private dropPassedBreaks(): void {
    for (const adBreak of this.cueTracker?.getPassedBreaks() ?? []) {
      if (adBreak !== this.currentBreak) this.disposeBreak(adBreak);
    }
  }

  private onBreakCompleted(adBreak: AdBreakController): void {
    this.disposeBreak(adBreak);
    // If the content hasn't started yet, it has waited for this break. Starts it now, before any other break.
    if (!this.hasContentStarted) this.resumeContent();
    const isOver = this.isContentCompleted && !adsSdkSettings.servicePlayerMode;
    if (this.breaks.size === 0 || isOver) this.completeAllAds();
    this.processQueue();
  }

  private onBreakError(adBreak: AdBreakController, event: AdErrorEvent): void {
    const { code, type } = event.error;
    sendAdsSdkLogPing(SCHEDULE_LOG_ID, { ec: code });
    if (!adsSdkSettings.servicePlayerMode || type !== 'adLoadError') return;
    for (const entry of this.cueTracker?.getEntriesOf(adBreak) ?? []) entry.hasFailed = true;
    this.dispatchEvent(event);
  }

  private disposeBreak(adBreak: AdBreakController): void {
    this.releaseEventOf(adBreak);
    this.breaks.delete(adBreak);
    if (this.currentBreak === adBreak) this.currentBreak = undefined;
    adBreak.dispose();
  }

  /** Announces a break, but only if its ad pauses the content. Overlays don't pause it. */
  private onAdNotify({ entry }: CueTrackerEvent): void {
    const { adBreak, timeOffset: adBreakTime } = entry!;
    if (adBreak.getFirstAd()?.isLinear()) this.dispatchEvent(new AdEvent('adNotify', undefined, { adBreakTime }));
  }

  // The end

  private onContentComplete(event: ContentCompleteEvent): void {
    this.isContentCompleted = true;
    if (this.getAdBreakAt(POSTROLL_OFFSET)) event.resetsSession = false;
    else if (this.breaks.size === 0 || !adsSdkSettings.servicePlayerMode) this.completeAllAds();
    this.cueTracker?.playPostroll();
  }

  private completeAllAds(): void {
    if (this.isCompleted || this.isDisposed()) return;
    this.isCompleted = true;
    this.pauseCueTracker();
    this.loader.acceptsPublicRequests = true;
    sendAdsSdkLogPing(SCHEDULE_LOG_ID, { cmpl: true });
    this.dispatchAdEvent('allAdsCompleted');
    // Ends the session after the break that follows the content. Without such a break, the session has ended with the
    // content.
    if (this.schedule.breaks.has(POSTROLL_OFFSET)) this.resetAdSession();
  }

  private resetAdSession(): void {
    this.loader.resetAdSession();
    this.companionManager?.getCompanionService().resetVideoSession(adsSdkSession.sessionId);
  }

  /** Ends the current break, not the schedule. */
  override stop(): void {
    const { currentBreak } = this;
    if (!currentBreak) return;
    this.disposeBreak(currentBreak);
    this.resumeContent();
    this.onBreakCompleted(currentBreak);
  }

  protected override releaseResources(): void {
    this.loader.acceptsPublicRequests = true;
    for (const adBreak of this.breaks) adBreak.dispose();
    this.breaks.clear();
    this.currentBreak = undefined;
    this.resetAdSession();
    super.releaseResources();
  }

  // Called by the owner

  get companionManager(): CompanionManager | undefined {
    return this.companions.manager;
  }

  /**
   * Returns the start times of the breaks that viewers are shown. Independent breaks, which come in addition, aren't
   * shown.
   */
  override getCuePoints(): readonly number[] {
    const offsets = [...this.schedule.breaks].filter(
      ([offset, [source]]) => offset >= POSTROLL_OFFSET && source?.breakType !== AdBreakKind.Independent,
    );
    return offsets.map(([offset]) => offset);
  }

  getAdBreakAt(offset: number): AdBreakController | undefined {
    return [...this.breaks].find(({ timeOffset }) => timeOffset === offset);
  }

  /** Returns the break that plays or, if there is none, the one whose ads are loading. */
  getCurrentAdBreak(): AdBreakController | undefined {
    return this.currentBreak ?? this.eventInHand?.entry?.adBreak;
  }

  protected override getDelegate(): AdsManager | undefined {
    return this.currentBreak?.manager;
  }

  override dispatchAdEvent<Type extends AdEventType>(
    type: Type,
    ...data: Type extends keyof AdEventData ? [AdEventData[Type]] : []
  ): void {
    this.dispatchEvent(new AdEvent(type, this.getFirstAd(), data[0]));
  }

  override getFirstAd(): VastAd | undefined {
    return this.currentBreak?.getFirstAd();
  }

  /** Ends the whole break when the viewer mutes an ad, not only that ad. */
  override muteAd(): void {
    const manager = this.getDelegate();
    if (!manager) return;
    manager.tracker.trackEvent('mute_url');
    this.dispatchAdEvent('MUTE_AD');
    this.steps.runAfter(0, () => this.stop());
  }
}
