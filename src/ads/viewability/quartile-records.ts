import { ViewabilityStats } from './exposure-statistics';
import { truncateDecimals } from './rectangles';

interface QuartileSnapshot {
  /** The visible share of the ad, with two decimals. */
  readonly exposure: number;
  readonly stateBits: number;
}

/** Records how an ad was seen at the end of each quarter, and during each quarter. */
export class QuartileRecords {
  readonly snapshots: QuartileSnapshot[] = [];
  private readonly stats = [new ViewabilityStats()];

  /**
   * Stores how the ad is seen at the end of a quarter. `index`: 0 for the ad's start, 4 for its end. Quarters that were
   * never reported get the values of the next one.
   */
  takeQuartileSnapshot(index: number, exposure: number, stateBits: number): void {
    const snapshot = { exposure: truncateDecimals(exposure, 2), stateBits };
    while (this.snapshots.length < index) this.snapshots.push(snapshot);
    this.snapshots[index] = snapshot;
  }

  /** Begins the statistics of this quarter, to which the next updates are added. */
  beginQuartile(index: number): void {
    while (this.stats.length <= index) this.stats.push(new ViewabilityStats());
  }

  /**
   * Returns the statistics of this quarter. If it hasn't begun, or without an index, returns those of the current
   * quarter.
   */
  getQuartileStats(index = -1): ViewabilityStats {
    return this.stats[index] ?? this.stats[this.stats.length - 1];
  }
}
