/** Exponentially weighted moving average that corrects the bias of its start at 0. */
export class EwmaEstimator {
  private readonly decay: number;
  private value = 0;
  private totalWeight = 0;

  /** @param halfLife weight after which a sample counts half */
  constructor(halfLife: number) {
    this.decay = 0.5 ** (1 / halfLife);
  }

  addSample(weight: number, value: number): void {
    const share = this.decay ** weight;
    this.value = value * (1 - share) + share * this.value;
    this.totalWeight += weight;
  }

  /** Not a number without samples. */
  getEstimate(): number {
    return this.value / (1 - this.decay ** this.totalWeight);
  }
}
