import type { SegmentIndex } from './segment-index';
import { findLastAtMost } from './segment-list-index';

/**
 * In ticks. Added to a time before its segment is searched: rounding may have put the time just before the segment's
 * start.
 */
const TICK_TOLERANCE = 1e-3;

/** The segments of one file, as the file's own index lists them. Their numbers start at 0. */
export class SidxSegmentIndex implements SegmentIndex {
  count = 0;
  /** The first byte of each segment. If `hasEnd` is true, entry `count` is where the last segment ends. */
  offsets = new Float64Array(128);
  /** The start of each segment, in ticks. If `hasEnd` is true, entry `count` is where the last segment ends. */
  times = new Float64Array(128);
  /** How many ticks a second has. */
  timescale = 1;
  hasEnd = false;

  /** Writes entry `count` of both lists. This is where the next segment starts, or where the last one ends. */
  setNextEntry(offset: number, ticks: number): void {
    if (this.offsets.length < this.count + 1) this.growSidxIndex();
    this.offsets[this.count] = offset;
    this.times[this.count] = ticks;
  }

  /** Stores where the last segment ends. */
  cap(offset: number, ticks: number): void {
    this.setNextEntry(offset, ticks);
    this.hasEnd = true;
  }

  getDuration(n: number): number {
    const ticks = this.getDurationTicks(n);
    return ticks < 0 ? -1 : ticks / this.timescale;
  }

  getDurationTicks(n: number): number {
    return this.hasNextEntry(n) ? this.times[n + 1] - this.times[n] : -1;
  }

  getByteLength(n: number): number {
    return this.hasNextEntry(n) ? this.offsets[n + 1] - this.offsets[n] : -1;
  }

  getFirstSegmentNumber(): number {
    return 0;
  }

  getLastSegmentNumber(): number {
    return this.count - 1;
  }

  getIngestionTime(_n: number): number {
    return Number.NaN;
  }

  getStartTime(): number {
    return 0;
  }

  getEndTime(): number {
    return this.hasEnd ? this.times[this.count] / this.timescale : Number.NaN;
  }

  /** Returns the byte after the last segment, or -1 if it is unknown. */
  getEndOffset(): number {
    return this.hasEnd ? this.offsets[this.count] : -1;
  }

  getSegmentCount(): number {
    return this.count;
  }

  getByteOffset(n: number): number {
    return this.offsets[n];
  }

  getSegmentNumberAt(t: number): number {
    const ticks = t * this.timescale + TICK_TOLERANCE;
    return Math.max(
      findLastAtMost(this.count, ticks, (i) => this.times[i]),
      0,
    );
  }

  getSourceUrl(_n: number): string {
    return '';
  }

  getSegmentStartTime(n: number): number {
    return this.times[n] / this.timescale;
  }

  getTimelineTime(_n: number): number {
    return 0;
  }

  hasSegments(): boolean {
    return this.count > 0;
  }

  /**
   * Returns the highest bytes per second of the segments that start within `window` seconds from the start of segment
   * `n`. Leaves out the last one of the file.
   */
  getPeakByteRate(n: number, window: number): number {
    const end = this.getSegmentStartTime(n) + window;
    let peak = 0;
    for (let i = n; i < this.getLastSegmentNumber() && this.getSegmentStartTime(i) < end; i++) {
      peak = Math.max(peak, this.getByteLength(i) / this.getDuration(i));
    }
    return peak;
  }

  private hasNextEntry(n: number): boolean {
    return n + 1 < this.count || this.hasEnd;
  }

  private growSidxIndex(): void {
    const grow = (entries: Float64Array) => {
      const larger = new Float64Array(2 * entries.length + 3);
      larger.set(entries);
      return larger;
    };
    this.offsets = grow(this.offsets);
    this.times = grow(this.times);
  }
}
