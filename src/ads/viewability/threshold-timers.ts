/** Adds up for how long something held. */
export class ThresholdTimer {
  total = 0;
  sinceReport = 0;
  longestRun = 0;
  private run = 0;

  /** What ends just now still belongs to the run. */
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

/** For how long a value was at or above each of some thresholds, which come from the highest to the lowest. */
export class ThresholdTimerSet {
  private readonly timers = this.thresholds.map(() => new ThresholdTimer());

  constructor(private readonly thresholds: readonly number[] = [1, 0.75, 0.5, 0.3, 0]) {}

  /** The old value held since the last look; if in doubt, the lower of both. Nothing is at no threshold. */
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

  /** How long it was between one threshold and the next. */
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

  /** Of the lowest threshold that isn't below the value. */
  private read(value: number, field: TimerField): number {
    const index = this.thresholds.filter((threshold) => threshold >= value).length - 1;
    return this.timers[index]?.[field] ?? 0;
  }
}

const toBands = (sums: readonly number[]) => sums.map((sum, index) => sum - (sums[index - 1] ?? 0));
