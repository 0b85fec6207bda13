import type { CsiInfoValue } from '../../base/logging/latency-records';
import { nowMs } from '../../base/page/page-clock';
import type { PendingTimings } from '../../player/stats/latency-timer';

/** Records the times of all steps up to the first ad. The player adds them to its latency report. */
export class AdTimings {
  private readonly ticks: Record<string, number> = {};
  readonly infos: Record<string, CsiInfoValue> = { at: '0' };
  private loaderAttempts = 0;

  constructor(private readonly pending: PendingTimings) {}

  mark(name: string): void {
    this.ticks[name] = nowMs();
    // When an ad break begins ("bs"), or no ad delays the start of the video ("fb"), passes all recorded times to the
    // report.
    if (name === 'bs' || name === 'fb') this.handOver();
  }

  markLoaderAttempt(): void {
    this.mark(String(++this.loaderAttempts));
  }

  /**
   * Records when the wait for `value` begins and ends, but only the first time with this `startName`. Returns `value`.
   */
  measureWait<T>(value: T | Promise<T>, startName: string, endName: string): T | Promise<T> {
    if (startName in this.ticks) return value;
    this.mark(startName);
    if (value instanceof Promise) value.then(() => this.mark(endName));
    else this.mark(endName);
    return value;
  }

  /** Adds a value to the next latency report, even if no ad shows. */
  reportInfo(name: string, value: CsiInfoValue): void {
    this.pending.pendingInfos.set(`ad_${name}`, value);
  }

  private handOver(): void {
    for (const name of Object.keys(this.ticks)) this.pending.pendingTicks.set(`ad_${name}`, this.ticks[name]);
    for (const name of Object.keys(this.infos)) this.reportInfo(name, this.infos[name]);
  }
}
