import { Disposable } from '../../../base/events/disposable';
import { startCsiAction } from '../../../base/logging/latency-timing';
import { clearGuardedTimeout, setGuardedTimeout, type TimerHandle } from '../../../base/timing/timers';
import { AFTER_MEDIA_END, type CueRange, MEDIA_END } from '../../../player/cues/cue-range';
import type { AdModule } from '../ad-module';
import { getAdLoaderSpecs } from '../loaders/ad-loader-specs';
import { AdBreak } from './ad-break';
import { createAdCueRange } from './ad-cue-range';
import { getAdBreakPositions } from './ad-slots';
import { FADE_OUT_STYLE, MidrollFadeController } from './midroll-fades';
import { MidrollFreqCapTracker } from './midroll-frequency-cap';

/**
 * Loads the ad breaks of a video one by one. Each loaded break gets a cue range on the timeline, and is shown when
 * playback enters this range.
 */
export class AdBreakScheduler extends Disposable {
  /**
   * The break that is shown at the moment. Independent breaks, which are shown in addition to it, are never stored
   * here.
   */
  currentBreak: AdBreak | null = null;
  /** Breaks that are ready to be shown, by their ids. `cueRanges` uses the same ids. */
  readonly loadedBreaks = new Map<number, AdBreak>();
  readonly cueRanges = new Map<number, CueRange>();
  protected readonly freqCap = this.registerDisposable(new MidrollFreqCapTracker(this.module, this));
  protected readonly fades = this.createFades();
  private loadQueue: AdBreak[] = [];
  /** Breaks that were still loading when the viewer jumped to them during another ad. They are skipped. */
  private readonly passedBreaks = new Set<AdBreak>();
  /** Ids of independent breaks whose time came while the video was stopped for an ad. They are shown after it. */
  private pendingIndependentIds: number[] = [];
  private loadTimer: TimerHandle | undefined;

  constructor(
    protected readonly module: AdModule,
    /** The video's breaks in the order of their times, without those that are over. */
    readonly breaks = createAdBreaks(module),
  ) {
    super();
  }

  private createFades(): MidrollFadeController | undefined {
    const { fadeTimes } = this.module.adConfig;
    return fadeTimes && this.registerDisposable(new MidrollFadeController(this.module, fadeTimes));
  }

  // Loading

  startAdBreakLoading(): void {
    this.loadQueue = this.breaks.slice();
    if (!this.breaks[0]?.isPreroll()) this.module.releaseAdPlaybackHold();
    this.loadNextAdBreak();
  }

  private loadNextAdBreak(): void {
    const adBreak = this.loadQueue.shift();
    if (!adBreak) return;
    adBreak.subscribe('loadEnded', () => this.onAdBreakLoadDone(adBreak));
    adBreak.loadAdBreak();
  }

  protected onAdBreakLoadDone(adBreak: AdBreak): void {
    // Continues later, because the loader that has reported the end hasn't finished its own work yet.
    this.loadTimer = setGuardedTimeout(() => this.onAdBreakLoaded(adBreak), 0);
  }

  private onAdBreakLoaded(adBreak: AdBreak): void {
    const { timings } = this.module;
    if (adBreak.id === 0) {
      timings.mark('bl');
      // Marks that no ad delays the start of the video ("fb"). If one does, the start of that ad is marked instead
      // ("bs").
      if (!adBreak.isPreroll() || !adBreak.interruptive) timings.mark('fb');
    }
    if (this.passedBreaks.has(adBreak)) {
      this.removeAdBreak(adBreak);
    } else if (adBreak.state === 'loaded' && !this.isTooLate(adBreak)) {
      this.loadedBreaks.set(adBreak.id, adBreak);
      this.addAdBreakCueRange(adBreak);
    } else {
      this.dropAdBreak(adBreak);
    }
    this.module.releaseAdPlaybackHold();
    if (!this.loadQueue.length) this.freqCap.update();
    this.loadNextAdBreak();
  }

  /**
   * Returns true for an ad before the video if the video has started without it, and has already reached the next
   * break.
   */
  private isTooLate(adBreak: AdBreak): boolean {
    const [, next] = this.getNeighbourBreaks(adBreak);
    const isPreroll = adBreak.isPreroll() && adBreak.interruptive;
    const hasStarted = this.module.application.players.mainPlayer.loading.playbackReady;
    return isPreroll && hasStarted && next !== undefined && this.isPassed(next);
  }

  private isPassed(adBreak: AdBreak): boolean {
    return adBreak.getAdBreakStartMs() <= 1000 * this.module.getContentTime();
  }

  private getNeighbourBreaks(adBreak: AdBreak): [previous: AdBreak | undefined, next: AdBreak | undefined] {
    const index = this.breaks.indexOf(adBreak);
    const isNeighbour = (other: AdBreak) => !other.isIndependent();
    return [this.breaks.slice(0, index).filter(isNeighbour).pop(), this.breaks.slice(index + 1).find(isNeighbour)];
  }

  // Cue ranges

  /**
   * Puts the break on the timeline. Its range ends where the next break begins, so that a viewer who jumps over several
   * breaks gets only the last one.
   */
  private addAdBreakCueRange(adBreak: AdBreak): void {
    const [, next] = this.getNeighbourBreaks(adBreak);
    const start = adBreak.getAdBreakStartMs();
    const hasNext = next && !adBreak.isIndependent();
    const nextEnd = adBreak.isPostroll() ? AFTER_MEDIA_END : hasNext ? next.getAdBreakStartMs() - 1 : MEDIA_END;
    const isPreroll = adBreak.isPreroll() && adBreak.interruptive;
    const end = isPreroll ? Math.max(nextEnd, 1000 * this.module.getContentTime() + 1) : nextEnd;
    const range = createAdCueRange(
      adBreak.id,
      this.fades?.adjustCueRangeStart(adBreak, start) ?? start,
      this.fades?.adjustCueRangeEnd(adBreak, end) ?? end,
      { visible: adBreak.isVisible },
    );
    this.cueRanges.set(adBreak.id, range);
    this.module.addAdCueRanges([range]);
    this.fades?.addFadeOutCueRange(adBreak);
  }

  private removeAdBreakCueRange({ id }: AdBreak): void {
    const range = this.cueRanges.get(id);
    if (!range) return;
    this.cueRanges.delete(id);
    this.fades?.removeFadeOutCueRange(id);
    this.module.removeAdCueRanges([range]);
  }

  /** Removes a break without an ad. The previous break's range is extended up to the next break. */
  private dropAdBreak(adBreak: AdBreak): void {
    const [previous] = this.getNeighbourBreaks(adBreak);
    this.removeAdBreak(adBreak);
    if (!previous || previous === this.currentBreak || !this.cueRanges.has(previous.id)) return;
    this.removeAdBreakCueRange(previous);
    this.addAdBreakCueRange(previous);
  }

  onCueRangeEnter({ id, style }: CueRange): void {
    if (style === FADE_OUT_STYLE) this.startFadeOut(Number(id));
    else this.showAdBreakAt(Number(id));
  }

  /** If an overlay is still shown when the video is over, lets it fill the whole player. */
  onCueRangeExit({ end, id, start }: CueRange): void {
    const { currentBreak } = this;
    const isOver = end >= MEDIA_END && 1000 * this.module.getContentTime() > start;
    if (isOver && currentBreak?.id === Number(id) && !currentBreak.interruptive) currentBreak.expand();
  }

  private startFadeOut(id: number): void {
    const slot = this.loadedBreaks.get(id);
    const adBreak = slot && !this.freqCap.isCapped(slot) ? this.getAdBreak(id) : undefined;
    if (adBreak?.interruptive) this.fades?.startFadeOut(adBreak);
  }

  // Showing

  /** Returns the break to show for this id, or undefined if none is ready. */
  protected getAdBreak(id: number): AdBreak | undefined {
    return this.loadedBreaks.get(id);
  }

  showAdBreakAt(id: number): void {
    const { currentBreak } = this;
    const slot = this.loadedBreaks.get(id);
    if (!slot) return;
    // An ad that stops the video is never replaced. Breaks that are reached meanwhile are skipped, except independent
    // ones: these follow the ad.
    if (currentBreak?.interruptive) {
      if (slot.isIndependent()) this.pendingIndependentIds.push(id);
      return;
    }
    if (slot === currentBreak) {
      slot.show();
      return;
    }
    if (currentBreak && !slot.isIndependent()) this.removeAdBreak(currentBreak);
    const isCapped = this.freqCap.isCapped(slot);
    const adBreak = isCapped ? undefined : this.getAdBreak(id);
    if (adBreak) this.showAdBreak(adBreak);
    // A break that would follow the last ad too closely isn't shown, but stays: playback may get there again later.
    else if (isCapped) this.freqCap.update();
  }

  protected showAdBreak(adBreak: AdBreak): void {
    if (!adBreak.isIndependent()) this.currentBreak = adBreak;
    // Each event is handled only once, because some ads still fail after their end.
    const hearOnce = (topic: 'adBreakComplete' | 'adBreakSettled', handler: (adBreak: AdBreak) => void) => {
      const key = adBreak.subscribe(topic, () => {
        adBreak.unsubscribeByKey(key);
        handler.call(this, adBreak);
      });
    };
    hearOnce('adBreakComplete', this.onAdBreakComplete);
    hearOnce('adBreakSettled', this.onAdBreakSettled);
    if (adBreak.interruptive) {
      if (!adBreak.isPreroll()) startCsiAction('video_to_ad', ['apbs']);
      this.module.interruptContent();
    }
    // Ends the video's fade-out before the ad is shown, because both play in the same element.
    this.fades?.onBreakShow(adBreak);
    adBreak.show();
  }

  /** Removes a break that shows nothing in the player. An overlay stays until another break needs its place. */
  protected onAdBreakSettled(adBreak: AdBreak): void {
    if (!adBreak.isVisible) this.removeAdBreak(adBreak);
  }

  protected onAdBreakComplete(adBreak: AdBreak): void {
    this.dropPassedBreaks();
    const goesOn = adBreak.isPreroll() || (adBreak.resumeContentAfter && !adBreak.isPostroll());
    // Resumes the video before the ad leaves the screen, so that the viewer doesn't see it paused.
    const isResumed = goesOn && this.module.returnToContent();
    this.removeAdBreak(adBreak);
    if (isResumed) this.fades?.onBreakComplete(adBreak);
    this.freqCap.onAdEnd();
    for (const id of this.pendingIndependentIds.splice(0)) this.showAdBreakAt(id);
  }

  /** Removes the break at the current position if the viewer has jumped there during an ad. */
  private dropPassedBreaks(): void {
    const time = 1000 * this.module.getContentTime();
    for (const adBreak of [...this.loadedBreaks.values()]) {
      const isPassed = !adBreak.isIndependent() && this.cueRanges.get(adBreak.id)?.contains(time);
      if (isPassed && adBreak !== this.currentBreak) this.removeAdBreak(adBreak);
    }
    const last = this.breaks.filter((one) => !one.isIndependent() && this.isPassed(one)).pop();
    if (last && !this.loadedBreaks.has(last.id)) this.passedBreaks.add(last);
  }

  /** Ends the ad that shows, or drops the break before the video, so that the video goes on. */
  giveUpBreak(): void {
    const { currentBreak } = this;
    const first = this.loadedBreaks.get(0);
    if (currentBreak?.interruptive) this.onAdBreakComplete(currentBreak);
    else if (first?.isPreroll()) this.removeAdBreak(first);
  }

  protected removeAdBreak(adBreak: AdBreak): void {
    if (adBreak === this.currentBreak) {
      this.currentBreak = null;
      if (adBreak.interruptive) this.module.onInterruptionEnded();
    }
    this.removeAdBreakCueRange(adBreak);
    this.loadedBreaks.delete(adBreak.id);
    const index = this.breaks.indexOf(adBreak);
    if (index >= 0) this.breaks.splice(index, 1);
    adBreak.dispose();
  }

  protected override releaseResources(): void {
    clearGuardedTimeout(this.loadTimer);
    this.currentBreak?.ad?.abandon();
    for (const adBreak of this.breaks.slice()) this.removeAdBreak(adBreak);
    super.releaseResources();
  }
}

function createAdBreaks(module: AdModule): AdBreak[] {
  const { adConfig, seenUntil } = module;
  return getAdBreakPositions(adConfig.adSlots, adConfig.independentBreakOffsets)
    .map((position, id) => new AdBreak(module, id, position, getAdLoaderSpecs(adConfig, position.kind)))
    .filter((adBreak) => adBreak.isIndependent() || adBreak.getAdBreakStartMs() > seenUntil);
}
