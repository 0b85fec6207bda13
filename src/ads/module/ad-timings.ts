import type { CsiInfoValue } from '../../base/logging/latency-records';
import { nowMs } from '../../base/page/page-clock';
import type { PendingTimings } from '../../player/stats/latency-timer';

/** When the way to the first ad came how far. The player's latency report takes it along. */
export class AdTimings {
  private readonly ticks: Record<string, number> = {};
  readonly infos: Record<string, CsiInfoValue> = { at: '0' };
  private loaderAttempts = 0;

  constructor(private readonly pending: PendingTimings) {}

  mark(name: string): void {
    this.ticks[name] = nowMs();
    // A break begins, or it is known that none does.
    if (name === 'bs' || name === 'fb') this.handOver();
  }

  markLoaderAttempt(): void {
    this.mark(String(++this.loaderAttempts));
  }

  /** Only the first wait of its kind counts. */
  measureWait<T>(value: T | Promise<T>, startName: string, endName: string): T | Promise<T> {
    if (startName in this.ticks) return value;
    this.mark(startName);
    if (value instanceof Promise) value.then(() => this.mark(endName));
    else this.mark(endName);
    return value;
  }

  /** Of the next report, whatever becomes of the ads. */
  reportInfo(name: string, value: CsiInfoValue): void {
    this.pending.pendingInfos.set(`ad_${name}`, value);
  }

  private handOver(): void {
    for (const name of Object.keys(this.ticks)) this.pending.pendingTicks.set(`ad_${name}`, this.ticks[name]);
    for (const name of Object.keys(this.infos)) this.reportInfo(name, this.infos[name]);
  }
}
