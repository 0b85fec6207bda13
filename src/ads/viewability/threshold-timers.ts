/** Measures for how long a condition was true, in total and without a break. */
export class ThresholdTimer {
  total = 0;
  sinceReport = 0;
  longestRun = 0;
  private run = 0;

  /** Adds `delta` milliseconds if `isOn`. If `isInterrupted`, the current run ends, but still includes this time. */
  update(isOn: boolean, delta: number, isInterrupted = !isOn): void {
    if (isOn) {
      this.total += delta;
      this.sinceReport += delta;
      this.run += delta;
      this.longestRun = Math.max(this.longestRun, this.run);
    }
    if (isInterrupted) this.run = 0;
  }
}

type TimerField = 'total' | 'sinceReport' | 'longestRun';

/**
 * Measures for how long a value was at or above each threshold. Thresholds are listed from the highest to the lowest.
 */
export class ThresholdTimerSet {
  private readonly timers = this.thresholds.map(() => new ThresholdTimer());

  constructor(private readonly thresholds: readonly number[] = [1, 0.75, 0.5, 0.3, 0]) {}

  /**
   * Adds `delta` milliseconds for each threshold that the old value has reached. If `useLower`, the lower of both
   * values decides. A value of 0 reaches no threshold.
   */
  update(newValue: number, oldValue: number, isHidden: boolean, delta: number, useLower: boolean, isOn = true): void {
    const held = useLower ? Math.min(newValue, oldValue) : oldValue;
    this.thresholds.forEach((threshold, index) => {
      const isCredited = isOn && held > 0 && held >= threshold;
      const goesOn = isOn && !isHidden && newValue > 0 && newValue >= threshold;
      this.timers[index].update(isCredited, delta, !goesOn);
    });
  }

  cumulativeTimes(): number[] {
    return this.timers.map(({ total }) => total);
  }

  /** Returns for how long the value was between each threshold and the next higher one. */
  bandTimes(): number[] {
    return toBands(this.cumulativeTimes());
  }

  longestRuns(): number[] {
    return this.timers.map(({ longestRun }) => longestRun);
  }

  totalAt(value: number): number {
    return this.read(value, 'total');
  }

  longestRunAt(value: number): number {
    return this.read(value, 'longestRun');
  }

  sinceReportAt(value: number): number {
    return this.read(value, 'sinceReport');
  }

  resetSinceReport(): void {
    for (const timer of this.timers) timer.sinceReport = 0;
  }

  /** Reads the timer of the lowest threshold that is at least `value`. */
  private read(value: number, field: TimerField): number {
    const index = this.thresholds.filter((threshold) => threshold >= value).length - 1;
    return this.timers[index]?.[field] ?? 0;
  }
}

const toBands = (sums: readonly number[]) => sums.map((sum, index) => sum - (sums[index - 1] ?? 0));
