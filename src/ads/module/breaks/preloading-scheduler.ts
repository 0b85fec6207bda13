import { OneShotTimer } from '../../../base/timing/timers';
import type { AdModule } from '../ad-module';
import { AdLoaderKind } from '../loaders/ad-loader-specs';
import { AdBreak } from './ad-break';
import { AdBreakScheduler } from './ad-break-scheduler';
import { DELAYED_OVERLAY_SECONDS } from './ad-slots';

/** The next ad is loaded this many seconds before it may show. */
const PRELOAD_LEAD = 10;

const preloadedKinds: readonly number[] = [AdLoaderKind.Zelt, AdLoaderKind.Tapwell, AdLoaderKind.Rondel];

/**
 * Loads the ads in and after the video before they are due, a few at a time. The breaks on the timeline are
 * placeholders: the first one that playback reaches gets the ad that was loaded first.
 */
export class PreloadingAdBreakScheduler extends AdBreakScheduler {
  readonly capSeconds = this.module.adConfig.midrollFreqCap;
  private readonly preloadQueue: AdBreak[] = [];
  private readonly preloading = new Set<AdBreak>();
  private readonly preloaded: AdBreak[] = [];
  private readonly preloadTimer = this.registerDisposable(new OneShotTimer(() => this.preloadAdBreaks()));

  constructor(module: AdModule) {
    super(module);
    const skipped = this.findSkippedBreak();
    this.breaks.forEach((adBreak, i) => {
      if (adBreak === skipped || !this.isPreloadableBreak(adBreak)) return;
      const { id, loaderSpecs, position } = adBreak;
      this.preloadQueue.push(adBreak);
      this.breaks[i] = new AdBreak(module, id, position, loaderSpecs, true);
    });
    if (!this.breaks[0]?.isPreroll()) this.preloadAdBreaks();
  }

  /**
   * If playback starts within the video, returns the last break before this position. It can't be loaded ahead, because
   * it is due at once. Returns undefined if past breaks aren't loaded at all.
   */
  private findSkippedBreak(): AdBreak | undefined {
    if (!this.loadsPastBreaks()) return undefined;
    return this.breaks.filter((adBreak) => this.isPast(adBreak)).pop();
  }

  private loadsPastBreaks(): boolean {
    const { experiments } = this.module.application.config;
    return experiments.isEnabled('disable_fetching_previous_nonadjacent_midrolls');
  }

  private isPast(adBreak: AdBreak): boolean {
    return adBreak.getAdBreakStartMs() <= 1000 * this.module.getContentTime();
  }

  private isPreloadableBreak(adBreak: AdBreak): boolean {
    if (adBreak.isPreroll() || (!this.loadsPastBreaks() && this.isPast(adBreak))) return false;
    return adBreak.loaderSpecs.some(({ kind }) => preloadedKinds.includes(kind));
  }

  private preloadAdBreaks(): void {
    this.preloadTimer.stop();
    const { midrollPrefetchSize } = this.module.adConfig;
    while (this.preloadQueue.length && this.preloading.size + this.preloaded.length < midrollPrefetchSize) {
      const adBreak = this.preloadQueue.shift()!;
      this.preloading.add(adBreak);
      const key = adBreak.subscribe('loadEnded', () => {
        adBreak.unsubscribeByKey(key);
        this.preloading.delete(adBreak);
        this.preloaded.push(adBreak);
      });
      adBreak.loadAdBreak();
    }
  }

  protected override getAdBreak(id: number): AdBreak | undefined {
    const slot = super.getAdBreak(id);
    const adBreak = slot?.isPlaceholder ? this.fillSlot(slot) : slot;
    if (!adBreak?.interruptive) this.preloadAdBreaks();
    return adBreak;
  }

  /**
   * Puts the first loaded ad into the placeholder. Returns undefined if no ad is ready: the placeholder then waits
   * until playback gets there again.
   */
  private fillSlot(slot: AdBreak): AdBreak | undefined {
    const adBreak = this.preloaded.shift();
    if (!adBreak) return undefined;
    if (adBreak.state !== 'loaded') {
      adBreak.dispose();
      this.removeAdBreak(slot);
      return undefined;
    }
    adBreak.id = slot.id;
    adBreak.position = slot.position;
    this.loadedBreaks.set(slot.id, adBreak);
    this.breaks[this.breaks.indexOf(slot)] = adBreak;
    slot.dispose();
    return adBreak;
  }

  protected override onAdBreakLoadDone(adBreak: AdBreak): void {
    const isFirst = adBreak.isPreroll() || adBreak.position.offset === DELAYED_OVERLAY_SECONDS;
    // If no ad delays the start of the video, loads the ads for the next breaks now.
    if (isFirst && !adBreak.interruptive) this.preloadAdBreaks();
    super.onAdBreakLoadDone(adBreak);
  }

  protected override onAdBreakSettled(adBreak: AdBreak): void {
    this.preloadAdBreaks();
    super.onAdBreakSettled(adBreak);
  }

  /** Loads the next ad only shortly before it may show, because loaded ads get outdated. */
  protected override onAdBreakComplete(adBreak: AdBreak): void {
    const wait = this.capSeconds - PRELOAD_LEAD;
    if (wait > 0) this.preloadTimer.start(1000 * wait);
    else this.preloadAdBreaks();
    super.onAdBreakComplete(adBreak);
  }

  protected override releaseResources(): void {
    for (const adBreak of [...this.preloading, ...this.preloaded, ...this.preloadQueue]) adBreak.dispose();
    super.releaseResources();
  }
}
