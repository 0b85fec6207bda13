import { AdBreakFrequencyCap } from '../../toolkit/managers/schedules/frequency-cap';
import type { AdModule } from '../ad-module';
import type { AdBreak } from './ad-break';
import type { AdBreakScheduler } from './ad-break-scheduler';
import { BreakMarkers, type MarkedBreak } from './break-markers';

/** Keeps the scheduler's breaks in and after the video from following each other too closely. */
export class MidrollFreqCapTracker extends BreakMarkers {
  constructor(
    module: AdModule,
    private readonly scheduler: AdBreakScheduler,
  ) {
    const { isLiveStream, midrollFreqCap } = module.adConfig;
    super(module, new AdBreakFrequencyCap(module.content, isLiveStream ? 0 : midrollFreqCap));
  }

  onAdEnd(): void {
    this.freqCap.lastAdTime = Date.now() / 1000;
    this.update();
  }

  /** Whether the break would follow the last ad too closely if the video played on from here. */
  isCapped(adBreak: AdBreak): boolean {
    const sources = [{ breakType: adBreak.position.kind }];
    return this.freqCap.isCapped({ sources, timeOffset: this.getBreakTime(adBreak) });
  }

  private getBreakTime(adBreak: AdBreak): number {
    return adBreak.isPostroll() ? this.module.content.duration : adBreak.position.getAdBreakOffset();
  }

  protected override listBreaks(): MarkedBreak[] {
    const { cueRanges, loadedBreaks } = this.scheduler;
    const time = this.module.getContentTime();
    const marked: MarkedBreak[] = [];
    loadedBreaks.forEach((adBreak) => {
      const range = cueRanges.get(adBreak.id);
      if (!range || !adBreak.isVisible) return;
      marked.push({ range, secondsToBreak: this.getBreakTime(adBreak) - time, isCapped: this.isCapped(adBreak) });
    });
    return marked;
  }
}
