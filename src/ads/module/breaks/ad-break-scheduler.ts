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

/** Loads the breaks of a video one by one. Each loaded break gets a cue range, and is shown when playback enters it. */
export class AdBreakScheduler extends Disposable {
  /** The break that shows at the moment. Never an independent one. */
  currentBreak: AdBreak | null = null;
  /** By the id of the break, like `cueRanges`. */
  readonly loadedBreaks = new Map<number, AdBreak>();
  readonly cueRanges = new Map<number, CueRange>();
  protected readonly freqCap = this.registerDisposable(new MidrollFreqCapTracker(this.module, this));
  protected readonly fades = this.createFades();
  private loadQueue: AdBreak[] = [];
  /** Breaks that were still loading when the viewer jumped to them during another ad. They are skipped. */
  private readonly passedBreaks = new Set<AdBreak>();
  /** Independent breaks whose time came while the video was interrupted. */
  private pendingIndependentIds: number[] = [];
  private loadTimer: TimerHandle | undefined;

  constructor(
    protected readonly module: AdModule,
    /** In the order of their times. Breaks that are over are removed. */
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
    // Waits until the loader has finished its work.
    this.loadTimer = setGuardedTimeout(() => this.onAdBreakLoaded(adBreak), 0);
  }

  private onAdBreakLoaded(adBreak: AdBreak): void {
    const { timings } = this.module;
    if (adBreak.id === 0) {
      timings.mark('bl');
      // Marks that no ad delays the start of the video. If one does, the start of that ad is marked instead.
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

  /** Whether the video has started without the ad before it, and has already reached the next break. */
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

  /** The range ends where the next break begins. So a viewer who jumps over several breaks gets only the last one. */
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

  /** Removes a break without an ad. The previous break's range is extended over its part of the video. */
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

  /** Lets the last overlay fill the picture when the video is over. */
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

  /** Returns the break to show for this id. */
  protected getAdBreak(id: number): AdBreak | undefined {
    return this.loadedBreaks.get(id);
  }

  showAdBreakAt(id: number): void {
    const { currentBreak } = this;
    const slot = this.loadedBreaks.get(id);
    if (!slot) return;
    // An ad in place of the video is never replaced. Only independent breaks wait for its end.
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
    // A break that comes too soon after the last ad isn't removed: it may show when playback gets there again.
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
    // Ends the fade first, because the ad plays in the same element.
    this.fades?.onBreakShow(adBreak);
    adBreak.show();
  }

  /** Keeps a visible overlay until another break needs its place. */
  protected onAdBreakSettled(adBreak: AdBreak): void {
    if (!adBreak.isVisible) this.removeAdBreak(adBreak);
  }

  protected onAdBreakComplete(adBreak: AdBreak): void {
    this.dropPassedBreaks();
    const goesOn = adBreak.isPreroll() || (adBreak.resumeContentAfter && !adBreak.isPostroll());
    // Resumes before the ad leaves the screen, so that the viewer doesn't see a paused video.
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
