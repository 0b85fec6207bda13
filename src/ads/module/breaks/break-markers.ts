import { Disposable } from '../../../base/events/disposable';
import { OneShotTimer } from '../../../base/timing/timers';
import type { CueRange } from '../../../player/cues/cue-range';
import { PlayerListeners } from '../../../player/modules/player-listeners';
import type { AdBreakFrequencyCap } from '../../toolkit/managers/schedules/frequency-cap';
import type { AdModule } from '../ad-module';

/** Hidden markers return this many seconds after their breaks have become allowed again. */
const RECHECK_MARGIN = 2;

export interface MarkedBreak {
  readonly range: CueRange;
  /** Seconds from the current position to the break. Negative if the break lies behind it. */
  readonly secondsToBreak: number;
  readonly isCapped: boolean;
}

/** Hides the markers on the progress bar whose breaks would follow the last ad too closely. */
export abstract class BreakMarkers extends Disposable {
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.update()));

  constructor(
    protected readonly module: AdModule,
    protected readonly freqCap: AdBreakFrequencyCap,
  ) {
    super();
    if (freqCap.capSeconds > 0) {
      this.registerDisposable(new PlayerListeners(module.api)).listen('endseeking', () => this.update());
    }
  }

  protected abstract listBreaks(): MarkedBreak[];

  /** Shows the markers of all breaks that may come, and hides the others. */
  update(): void {
    const { capSeconds, lastAdTime } = this.freqCap;
    const changed: CueRange[] = [];
    let nextCapped = Number.POSITIVE_INFINITY;
    for (const { isCapped, range, secondsToBreak } of this.listBreaks()) {
      const isHidden = secondsToBreak > 0 && isCapped;
      if (isHidden) nextCapped = Math.min(nextCapped, secondsToBreak);
      if (range.visible !== isHidden) continue;
      range.visible = !isHidden;
      changed.push(range);
    }
    if (changed.length) this.module.application.cueEvents.publishCueRangeEvent('cuerangemarkersupdated', changed);
    const delay = capSeconds - (Date.now() / 1000 - lastAdTime) - nextCapped + RECHECK_MARGIN;
    if (delay > 0) this.timer.start(1000 * delay);
    else this.timer.stop();
  }
}
