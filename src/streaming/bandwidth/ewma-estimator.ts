/** Exponentially weighted moving average, corrected for its start at 0. */
export class EwmaEstimator {
  private readonly decay: number;
  private value = 0;
  private totalWeight = 0;

  /** @param halfLife a sample counts half once later samples have this weight in total */
  constructor(halfLife: number) {
    this.decay = 0.5 ** (1 / halfLife);
  }

  addSample(weight: number, value: number): void {
    const share = this.decay ** weight;
    this.value = value * (1 - share) + share * this.value;
    this.totalWeight += weight;
  }

  /** Returns the average; NaN without samples. */
  getEstimate(): number {
    return this.value / (1 - this.decay ** this.totalWeight);
  }
}
