import type { CsiInfoValue } from '../../base/logging/latency-records';
import type { PendingTimings } from '../../player/stats/latency-timer';

/** When the way to the first ad came how far. The player's latency report takes it along. */
export class AdTimings {
  private readonly ticks: Record<string, number> = {};
  readonly infos: Record<string, CsiInfoValue> = { at: '0' };
  private loaderAttempts = 0;

  constructor(private readonly pending: PendingTimings) {}

  mark(name: string): void {
    this.ticks[name] = Date.now();
    // A break begins, or it is known that none does.
    if (name === 'bs' || name === 'fb') this.handOver();
  }

  markLoaderAttempt(): void {
    this.mark(String(++this.loaderAttempts));
  }

  handOver(): void {
    const { pendingInfos, pendingTicks } = this.pending;
    for (const name of Object.keys(this.ticks)) pendingTicks.set(`ad_${name}`, this.ticks[name]);
    for (const name of Object.keys(this.infos)) pendingInfos.set(`ad_${name}`, this.infos[name]);
  }
}
