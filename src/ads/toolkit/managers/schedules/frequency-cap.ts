import { AdBreakKind } from '../../../ad-break-position';
import { adsSdkSettings, getAdsSdkFlags } from '../../core/settings';
import { type AdBreakSource, PREROLL_OFFSET } from '../../model/ad-break-schedule';
import type { AdContent } from '../ads-manager';

interface CappedBreak {
  readonly timeOffset: number;
  readonly sources: readonly Pick<AdBreakSource, 'breakType' | 'frequencyCapExempt'>[];
}

/** Skips breaks that follow an ad too soon. */
export class AdBreakFrequencyCap {
  /** When the last ad ended, in seconds since 1970. Set by the player that shows the ads. */
  lastAdTime = -1;

  constructor(
    private readonly content: AdContent,
    readonly capSeconds: number,
  ) {}

  /** Whether the break would come too soon after the last ad, even if the content plays on until the break. */
  isCapped({ sources: [source], timeOffset }: CappedBreak): boolean {
    if (timeOffset === PREROLL_OFFSET || this.capSeconds <= 0 || this.lastAdTime <= 0) return false;
    if (source.frequencyCapExempt && getAdsSdkFlags().isEnabled('disable_freqcap_for_tessil')) return false;
    if (source.breakType === AdBreakKind.Independent && adsSdkSettings.servicePlayerMode) return false;
    const secondsToBreak = Math.max(timeOffset - this.content.currentTime, 0);
    return Date.now() / 1000 + secondsToBreak - this.lastAdTime <= this.capSeconds;
  }
}
