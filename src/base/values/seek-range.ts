/** The part of a video that the viewer can seek in. Times are seconds. */
export class SeekRange {
  constructor(
    readonly start: number,
    readonly end: number,
  ) {}

  getLength(): number {
    return this.end - this.start;
  }

  getValueAtFraction(fraction: number): number {
    return this.start + fraction * this.getLength();
  }

  /** Returns the value's position between start (0) and end (1). For an empty range, returns the default. */
  getFractionInRange(value: number, defaultFraction = Number.POSITIVE_INFINITY): number {
    const length = this.getLength();
    return length ? Math.min(1, Math.max(0, (value - this.start) / length)) : defaultFraction;
  }
}
