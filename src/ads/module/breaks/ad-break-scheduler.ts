import { Disposable } from '../../../base/events/disposable';
import { startCsiAction } from '../../../base/logging/latency-timing';
import { clearGuardedTimeout, setGuardedTimeout, type TimerHandle } from '../../../base/timing/timers';
import { PlayerTypes } from '../../../player/app/player-numbers';
import { AFTER_MEDIA_END, CueRange, MEDIA_END } from '../../../player/cues/cue-range';
import { addPlayerCueRanges, removePlayerCueRanges } from '../../../player/modules/player-facade';
import type { AdModule } from '../ad-module';
import { getAdLoaderSpecs } from '../loaders/ad-loader-specs';
import { AdBreak } from './ad-break';
import { getAdBreakPositions } from './ad-slots';
import { MidrollFreqCapTracker } from './midroll-frequency-cap';

const AD_RANGE_PRIORITY = 2;

/**
 * Loads the breaks of a video one by one. A loaded one lies as a cue range on the video's timeline and is shown when
 * playback gets there.
 */
export class AdBreakScheduler extends Disposable {
  /** In the order of their places; those that are over leave. */
  readonly breaks = createAdBreaks(this.module);
  currentBreak: AdBreak | null = null;
  /** Of the loaded breaks. */
  readonly cueRanges = new Map<AdBreak, CueRange>();
  private readonly loadQueue = this.breaks.slice();
  private readonly freqCap = this.registerDisposable(new MidrollFreqCapTracker(this.module, this.cueRanges));
  private loadTimer: TimerHandle | undefined;

  constructor(private readonly module: AdModule) {
    super();
  }

  startAdBreakLoading(): void {
    if (!this.breaks[0]?.isPreroll()) this.module.releaseAdPlaybackHold();
    this.loadNextAdBreak();
  }

  private loadNextAdBreak(): void {
    const adBreak = this.loadQueue.shift();
    if (!adBreak) return;
    adBreak.subscribe('loadEnded', () => {
      // The loader still has things to do.
      this.loadTimer = setGuardedTimeout(() => this.onAdBreakLoaded(adBreak), 0);
    });
    adBreak.loadAdBreak();
  }

  private onAdBreakLoaded(adBreak: AdBreak): void {
    const { timings } = this.module;
    if (adBreak.id === 0) {
      timings.mark('bl');
      // A preroll that comes reports when it begins.
      if (!adBreak.isPreroll() || !adBreak.ad) timings.mark('fb');
    }
    if (adBreak.state === 'loaded' && !this.isTooLate(adBreak)) this.addAdBreakCueRange(adBreak);
    else this.dropAdBreak(adBreak);
    this.module.releaseAdPlaybackHold();
    if (!this.loadQueue.length) this.freqCap.update();
    this.loadNextAdBreak();
  }

  /** The video has started without the preroll and is at the next break already. */
  private isTooLate(adBreak: AdBreak): boolean {
    const [, next] = this.getNeighbourBreaks(adBreak);
    const time = 1000 * this.module.application.players.getCurrentTime(PlayerTypes.Main);
    return adBreak.isPreroll() && next !== undefined && next.getAdBreakStartMs() <= time;
  }

  private getNeighbourBreaks(adBreak: AdBreak): [previous: AdBreak | undefined, next: AdBreak | undefined] {
    const index = this.breaks.indexOf(adBreak);
    return [this.breaks[index - 1], this.breaks[index + 1]];
  }

  // Cue ranges

  /** The range ends where the next break begins: who jumps over several breaks sees the last of them. */
  private addAdBreakCueRange(adBreak: AdBreak): void {
    const [, next] = this.getNeighbourBreaks(adBreak);
    const end = next ? next.getAdBreakStartMs() - 1 : MEDIA_END;
    const range = new CueRange(adBreak.getAdBreakStartMs(), adBreak.isPostroll() ? AFTER_MEDIA_END : end, {
      namespace: 'ad',
      id: String(adBreak.id),
      priority: AD_RANGE_PRIORITY,
      visible: true,
    });
    this.cueRanges.set(adBreak, range);
    addPlayerCueRanges(this.module.api, [range], PlayerTypes.Main);
  }

  private removeAdBreakCueRange(adBreak: AdBreak): void {
    const range = this.cueRanges.get(adBreak);
    if (!range) return;
    this.cueRanges.delete(adBreak);
    removePlayerCueRanges(this.module.api, [range], PlayerTypes.Main);
  }

  /** The break before it takes its part of the video over. */
  private dropAdBreak(adBreak: AdBreak): void {
    const [previous] = this.getNeighbourBreaks(adBreak);
    this.removeAdBreak(adBreak);
    if (!previous || previous === this.currentBreak || !this.cueRanges.has(previous)) return;
    this.removeAdBreakCueRange(previous);
    this.addAdBreakCueRange(previous);
  }

  // Showing

  showAdBreakAt(id: number): void {
    const adBreak = [...this.cueRanges.keys()].find((loadedBreak) => loadedBreak.id === id);
    if (!adBreak || this.currentBreak || this.freqCap.isCapped(adBreak)) return;
    this.currentBreak = adBreak;
    adBreak.subscribe('adBreakComplete', () => this.onAdBreakComplete(adBreak));
    if (!adBreak.isPreroll()) startCsiAction('video_to_ad', ['apbs']);
    this.module.interruptContent();
    adBreak.show();
  }

  private onAdBreakComplete(adBreak: AdBreak): void {
    if (adBreak !== this.currentBreak) return;
    const isResumed = adBreak.isPreroll() || (adBreak.resumeContentAfter && !adBreak.isPostroll());
    this.removeAdBreak(adBreak);
    if (isResumed) this.module.resumeContentSoon();
    this.freqCap.onAdEnd();
  }

  private removeAdBreak(adBreak: AdBreak): void {
    if (adBreak === this.currentBreak) this.currentBreak = null;
    this.removeAdBreakCueRange(adBreak);
    this.breaks.splice(this.breaks.indexOf(adBreak), 1);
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
  const { adConfig } = module;
  return getAdBreakPositions(adConfig.adSlots).map(
    (position, id) => new AdBreak(module, id, position, getAdLoaderSpecs(adConfig)),
  );
}
