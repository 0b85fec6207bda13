import { getMeasurementTime } from './page-measures';
import { ThresholdTimerSet } from './threshold-timers';

/** What an outside measurer has told of an ad, as far as reports count it. */
export class ExternalMeasurement {
  readonly firstTime = getMeasurementTime();
  count = 0;
  unmeasurableCount = 0;
  /** Counts in place of times. */
  private readonly exposures = new ThresholdTimerSet();

  /** With the ad's play time at the first message. */
  constructor(private readonly firstPlayTime: number) {}

  add(exposure: number, isUnmeasurable: boolean): void {
    this.count++;
    if (isUnmeasurable) this.unmeasurableCount++;
    this.exposures.update(exposure, exposure, false, 1, false);
  }

  getReportFields(): Record<string, unknown> {
    const { count, exposures, firstPlayTime, firstTime, unmeasurableCount } = this;
    return { femt: firstTime, femvt: firstPlayTime, emc: count, emb: exposures.bandTimes(), emuc: unmeasurableCount };
  }
}
