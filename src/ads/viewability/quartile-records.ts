import { ViewabilityStats } from './exposure-statistics';
import { truncateDecimals } from './rectangles';

interface QuartileSnapshot {
  /** With two decimals. */
  readonly exposure: number;
  readonly stateBits: number;
}

/** Records how an ad was seen at the end of each quarter, and during each quarter. */
export class QuartileRecords {
  readonly snapshots: QuartileSnapshot[] = [];
  private readonly stats = [new ViewabilityStats()];

  /** `index`: 0 for the ad's start, 4 for its end. Quarters that were never reported get the values of the next one. */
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
   * Returns the statistics of a quarter. For a quarter that hasn't begun, or without an index, those of the current
   * one.
   */
  getQuartileStats(index = -1): ViewabilityStats {
    return this.stats[index] ?? this.stats[this.stats.length - 1];
  }
}
