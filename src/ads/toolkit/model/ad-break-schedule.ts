import { MAX_AD_BREAKS, MAX_ADS } from '../../../base/values/list-limits';
import type { AdsRequest } from './ads-request';

/** One of the sources from which a break gets its ads. */
export interface AdBreakSource {
  readonly request: AdsRequest;
  /** Whether the source returns a bumper, a short clip that announces the ads. */
  readonly isBumper: boolean;
  /** True if the bumper plays even without ads. */
  readonly showBumper: boolean;
  readonly breakType?: number;
  readonly frequencyCapExempt?: boolean;
}

/** Time of the break before the video. */
export const PREROLL_OFFSET = 0;
/** Time of the break after the video. */
export const POSTROLL_OFFSET = -1;

/** When a video's ad breaks are, in seconds, and where their ads come from. */
export class CuePointSchedule {
  /** The sources of each break, by its start time in seconds. */
  readonly breaks = new Map<number, AdBreakSource[]>();

  /**
   * Adds sources of ads to the break at this time. If there is no break at this time, creates one, even if `sources` is
   * empty. Leaves out breaks and sources that are too many.
   */
  addAdsAtTimeOffset(sources: readonly AdBreakSource[], offset: number): void {
    if (Number.isNaN(offset)) throw new Error('Incorrect time offset.');
    if (!this.breaks.has(offset) && this.breaks.size < MAX_AD_BREAKS) this.breaks.set(offset, []);
    const known = this.breaks.get(offset);
    known?.push(...sources.slice(0, MAX_ADS - known.length));
  }
}
