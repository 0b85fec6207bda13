import { ViewabilityStats } from './exposure-statistics';
import { truncateDecimals } from './rectangles';

interface QuartileSnapshot {
  /** With two decimals. */
  readonly exposure: number;
  readonly stateBits: number;
}

/** How an ad was seen at each quarter, and between one and the next. */
export class QuartileRecords {
  readonly snapshots: QuartileSnapshot[] = [];
  private readonly stats = [new ViewabilityStats()];

  /** 0 is the ad's start, 4 its end. A quarter that nobody told of looks like the next one. */
  takeQuartileSnapshot(index: number, exposure: number, stateBits: number): void {
    const snapshot = { exposure: truncateDecimals(exposure, 2), stateBits };
    while (this.snapshots.length < index) this.snapshots.push(snapshot);
    this.snapshots[index] = snapshot;
  }

  /** What comes now belongs to the next quarter. */
  beginQuartile(index: number): void {
    while (this.stats.length <= index) this.stats.push(new ViewabilityStats());
  }

  /** Without an index, or if there is none yet, those of the present quarter. */
  getQuartileStats(index = -1): ViewabilityStats {
    return this.stats[index] ?? this.stats[this.stats.length - 1];
  }
}
