import { findLastAtMost } from '../../media/segments/segment-list-index';

/**
 * Estimates a value by a percentile of its latest samples. Each sample is stored several times, in proportion to its
 * weight, so that long measurements count for more than short ones.
 */
export class PercentileEstimator {
  slotCount: number;
  /** The stored values, oldest first. */
  private readonly slots: number[] = [];
  /** The same values in ascending order. Kept up to date, since they are read each time data arrives. */
  private readonly sorted: number[] = [];

  /**
   * @param resolution slots per second of weight
   * @param spread if set, the estimate is the average of `percentile` and of those this far below
   * and above
   */
  constructor(
    windowSeconds: number,
    readonly resolution: number,
    private readonly percentile = 0.5,
    private readonly spread = 0,
  ) {
    this.slotCount = Math.round(windowSeconds * resolution);
  }

  addSample(weight: number, value: number): void {
    const count = Math.min(this.slotCount, Math.max(1, Math.round(weight * this.resolution)));
    for (let i = 0; i < count; i++) this.slots.push(value);
    this.sorted.splice(this.findPlace(value) + 1, 0, ...Array(count).fill(value));
    this.dropOldest();
  }

  private findPlace(value: number): number {
    return findLastAtMost(this.sorted.length, value, (i) => this.sorted[i]);
  }

  private dropOldest(): void {
    const dropped = this.slots.splice(0, this.slots.length - this.slotCount);
    for (const value of dropped) this.sorted.splice(this.findPlace(value), 1);
  }

  /** Returns the value that this fraction of the samples doesn't exceed; 0 without samples. */
  getPercentile(fraction: number): number {
    return this.sorted[Math.round(fraction * (this.sorted.length - 1))] || 0;
  }

  getEstimate(): number {
    const middle = this.getPercentile(this.percentile);
    if (!this.spread) return middle;
    const low = this.getPercentile(this.percentile - this.spread);
    const high = this.getPercentile(this.percentile + this.spread);
    return (low + middle + high) / 3;
  }

  /** Changes how many seconds of measurements are stored. Keeps the most recent ones. */
  resizeWindow(windowSeconds: number): void {
    this.slotCount = Math.round(windowSeconds * this.resolution);
    this.dropOldest();
  }
}
