import { AFTER_MEDIA_END, type CueRange } from '../../../player/cues/cue-range';
import type { AdBreakFrequencyCap } from '../../toolkit/managers/schedules/frequency-cap';
import type { VmapAdsManager } from '../../toolkit/managers/schedules/vmap-ads-manager';
import { POSTROLL_OFFSET } from '../../toolkit/model/ad-break-schedule';
import type { AdModule } from '../ad-module';
import { createAdCueRange } from '../breaks/ad-cue-range';
import { BreakMarkers, type MarkedBreak } from '../breaks/break-markers';

const toMs = (breakTime: number) => (breakTime === POSTROLL_OFFSET ? AFTER_MEDIA_END : 1000 * breakTime);

/** Marks the breaks of a schedule on the progress bar. The last range also reports that the video is over. */
export class VmapBreakCueRanges extends BreakMarkers {
  /** The range of each break, by the break's time in seconds. */
  private readonly ranges = this.createRanges();

  constructor(
    module: AdModule,
    private readonly adsManager: VmapAdsManager,
    freqCap: AdBreakFrequencyCap,
  ) {
    super(module, freqCap);
    module.addAdCueRanges([...this.ranges.values()]);
  }

  private createRanges(): Map<number, CueRange> {
    const breakTimes = this.adsManager
      .getCuePoints()
      .slice()
      .sort((a, b) => toMs(a) - toMs(b));
    const createRange = (time: number, i: number) => {
      const next = breakTimes[i + 1] ?? POSTROLL_OFFSET;
      const end = next === POSTROLL_OFFSET ? AFTER_MEDIA_END : toMs(next) - 1;
      return createAdCueRange(time, toMs(time), end, { visible: true });
    };
    return new Map(breakTimes.map((time, i) => [time, createRange(time, i)]));
  }

  /** Returns the breaks that may still come. Removes the ranges of those that play or have played. */
  protected override listBreaks(): MarkedBreak[] {
    const { adsManager, freqCap, module, ranges } = this;
    const coming: MarkedBreak[] = [];
    const gone: CueRange[] = [];
    ranges.forEach((range, time) => {
      const adBreak = adsManager.getAdBreakAt(time);
      if (adBreak && !adBreak.isPlaying()) {
        const secondsToBreak = toMs(time) / 1000 - module.getContentTime();
        coming.push({ range, secondsToBreak, isCapped: freqCap.isCapped(adBreak) });
      } else if (time !== POSTROLL_OFFSET) {
        // The range after the video stays, because it reports the video's end.
        ranges.delete(time);
        gone.push(range);
      }
    });
    module.removeAdCueRanges(gone);
    return coming;
  }
}
