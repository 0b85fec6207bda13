import { Disposable } from '../../../base/events/disposable';
import { OneShotTimer } from '../../../base/timing/timers';
import { PlayerTypes } from '../../../player/app/player-numbers';
import { AFTER_MEDIA_END, CueRange } from '../../../player/cues/cue-range';
import { removePlayerCueRanges } from '../../../player/modules/player-facade';
import { PlayerListeners } from '../../../player/modules/player-listeners';
import type { AdBreakFrequencyCap } from '../../toolkit/managers/schedules/frequency-cap';
import type { VmapAdsManager } from '../../toolkit/managers/schedules/vmap-ads-manager';
import { POSTROLL_OFFSET } from '../../toolkit/model/ad-break-schedule';
import type { AdModule } from '../ad-module';

const RANGE_PRIORITY = 2;
/** Seconds after which a break that was too early is looked at again. */
const RECHECK_MARGIN = 2;

const toMs = (breakTime: number) => (breakTime === POSTROLL_OFFSET ? AFTER_MEDIA_END : 1000 * breakTime);

/** Marks the breaks of a schedule on the video's timeline. That after the video also tells that the video is over. */
export class VmapBreakCueRanges extends Disposable {
  /** By the breaks' times in seconds. */
  private readonly ranges = this.createRanges();
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.update()));

  constructor(
    private readonly module: AdModule,
    private readonly adsManager: VmapAdsManager,
    private readonly freqCap: AdBreakFrequencyCap,
  ) {
    super();
    module.addAdCueRanges([...this.ranges.values()]);
    if (freqCap.capSeconds > 0) {
      this.registerDisposable(new PlayerListeners(module.api)).listen('endseeking', () => this.update());
    }
  }

  private createRanges(): Map<number, CueRange> {
    const breakTimes = this.adsManager
      .getCuePoints()
      .slice()
      .sort((a, b) => toMs(a) - toMs(b));
    const createRange = (time: number, i: number) => {
      const next = breakTimes[i + 1] ?? POSTROLL_OFFSET;
      const end = next === POSTROLL_OFFSET ? AFTER_MEDIA_END : toMs(next) - 1;
      const options = { namespace: 'ad', id: String(time), priority: RANGE_PRIORITY, visible: true };
      return new CueRange(toMs(time), end, options);
    };
    return new Map(breakTimes.map((time, i) => [time, createRange(time, i)]));
  }

  /** Shows the markers of the breaks that may come. */
  update(): void {
    const { adsManager, freqCap, module } = this;
    const changed: CueRange[] = [];
    const gone: CueRange[] = [];
    let nextCapped = Number.POSITIVE_INFINITY;
    this.ranges.forEach((range, time) => {
      const adBreak = adsManager.getAdBreakAt(time);
      const secondsToBreak = toMs(time) / 1000 - module.getContentTime();
      if (!adBreak || adBreak.isPlaying()) {
        // The end of the video is still to be told.
        if (time === POSTROLL_OFFSET) return;
        this.ranges.delete(time);
        gone.push(range);
        return;
      }
      const isHidden = secondsToBreak > 0 && freqCap.isCapped(adBreak);
      if (isHidden) nextCapped = Math.min(nextCapped, secondsToBreak);
      if (range.visible !== isHidden) return;
      range.visible = !isHidden;
      changed.push(range);
    });
    removePlayerCueRanges(module.api, gone, PlayerTypes.Main);
    if (changed.length) module.application.cueEvents.publishCueRangeEvent('cuerangemarkersupdated', changed);
    const elapsed = Date.now() / 1000 - freqCap.lastAdTime;
    const delay = freqCap.capSeconds - elapsed - nextCapped + RECHECK_MARGIN;
    if (delay > 0) this.timer.start(1000 * delay);
    else this.timer.stop();
  }
}
