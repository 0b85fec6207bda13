import { Disposable } from '../../../base/events/disposable';
import { OneShotTimer } from '../../../base/timing/timers';
import { PlayerTypes } from '../../../player/app/player-numbers';
import type { CueRange } from '../../../player/cues/cue-range';
import { PlayerListeners } from '../../../player/modules/player-listeners';
import type { AdModule } from '../ad-module';
import type { AdBreak } from './ad-break';
import type { AdBreakScheduler } from './ad-break-scheduler';

/** Seconds after which a break that was too early is looked at again. */
const RECHECK_MARGIN = 2;

const now = () => Date.now() / 1000;

/** Keeps breaks in and after the video from following one another too closely, and their markers from promising them. */
export class MidrollFreqCapTracker extends Disposable {
  private readonly cap = this.module.adConfig.midrollFreqCap;
  private readonly enabled = this.cap > 0 && !this.module.adConfig.isLiveStream;
  /** Seconds of the wall clock; 0 before the first. */
  private lastAdEnd = 0;
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.update()));

  constructor(
    private readonly module: AdModule,
    private readonly scheduler: AdBreakScheduler,
  ) {
    super();
    if (this.enabled) {
      this.registerDisposable(new PlayerListeners(module.api)).listen('endseeking', () => this.update());
    }
  }

  onAdEnd(): void {
    if (!this.enabled) return;
    this.lastAdEnd = now();
    this.update();
  }

  /** Whether the break would come too early, if the video played on to it from here. */
  isCapped(adBreak: AdBreak): boolean {
    if (!this.enabled || adBreak.isPreroll() || adBreak.isIndependent() || !this.lastAdEnd) return false;
    return now() + Math.max(this.getSecondsTo(adBreak), 0) - this.lastAdEnd <= this.cap;
  }

  private getSecondsTo(adBreak: AdBreak): number {
    const { players } = this.module.application;
    const time = adBreak.isPostroll() ? players.getDuration(PlayerTypes.Main) : adBreak.position.getAdBreakOffset();
    return time - players.getCurrentTime(PlayerTypes.Main);
  }

  /** Shows the markers of the breaks that may come. */
  update(): void {
    if (!this.enabled) return;
    const changed: CueRange[] = [];
    let nextCapped = Number.POSITIVE_INFINITY;
    const { cueRanges, loadedBreaks } = this.scheduler;
    loadedBreaks.forEach((adBreak) => {
      const range = cueRanges.get(adBreak.id);
      if (!range || !adBreak.isVisible) return;
      const secondsToBreak = this.getSecondsTo(adBreak);
      const isHidden = secondsToBreak > 0 && this.isCapped(adBreak);
      if (isHidden) nextCapped = Math.min(nextCapped, secondsToBreak);
      if (range.visible !== isHidden) return;
      range.visible = !isHidden;
      changed.push(range);
    });
    if (changed.length) {
      this.module.application.cueEvents.publishCueRangeEvent('cuerangemarkersupdated', changed);
    }
    const delay = this.cap - (now() - this.lastAdEnd) - nextCapped + RECHECK_MARGIN;
    if (delay > 0) this.timer.start(1000 * delay);
    else this.timer.stop();
  }
}
