/**
 * Estimates a value by a percentile of its latest samples. Each sample is stored several times, in proportion to its
 * weight, so that long measurements count for more than short ones.
 */
export class PercentileEstimator {
  slotCount: number;
  private slots: number[];
  private sortedOrder: number[];
  private writePosition = 0;
  private full = false;
  private dirty = false;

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
    this.slots = makeEmptySlots(this.slotCount);
    this.sortedOrder = this.slots.map((_, index) => index);
  }

  addSample(weight: number, value: number): void {
    const count = Math.min(this.slotCount, Math.max(1, Math.round(weight * this.resolution)));
    if (this.writePosition + count >= this.slotCount) this.full = true;
    for (let i = 0; i < count; i++) {
      this.slots[this.writePosition] = value;
      this.writePosition = (this.writePosition + 1) % this.slotCount;
    }
    this.dirty = true;
  }

  /** Returns the value that this fraction of the samples doesn't exceed; 0 without samples. */
  getPercentile(fraction: number): number {
    const count = this.full ? this.slotCount : this.writePosition;
    if (!count) return 0;
    if (this.dirty) {
      this.sortedOrder.sort((a, b) => compareSlots(this.slots[a], this.slots[b]));
      this.dirty = false;
    }
    return this.slots[this.sortedOrder[Math.round(fraction * (count - 1))]] || 0;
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
    const newCount = Math.round(windowSeconds * this.resolution);
    if (newCount === this.slotCount) return;
    const kept = Math.min(newCount, this.full ? this.slotCount : this.writePosition);
    const oldest = this.writePosition - kept + this.slotCount;
    const slots = makeEmptySlots(newCount);
    for (let i = 0; i < kept; i++) slots[i] = this.slots[(oldest + i) % this.slotCount];
    this.slots = slots;
    this.slotCount = newCount;
    this.writePosition = kept % newCount;
    this.full = kept === newCount;
    this.sortedOrder = slots.map((_, index) => index);
    this.dirty = true;
  }
}

function makeEmptySlots(count: number): number[] {
  return new Array<number>(count).fill(Number.POSITIVE_INFINITY);
}

/**
 * Compares two numbers for sorting. Two infinite numbers, as in empty slots, count as equal, although their difference
 * is NaN.
 */
function compareSlots(a: number, b: number): number {
  return a < b ? -1 : a > b ? 1 : 0;
}
