import { findLastAtMost } from '../../../media/segments/segment-list-index';

/** A set of segment numbers. It is stored as ranges, which stay few even after hours of a live stream. */
export class FetchedSegmentSet {
  private ranges: { start: number; end: number }[] = [];

  get length(): number {
    return this.ranges.length;
  }

  contains(n: number): boolean {
    return this.ranges[this.findRange(n)]?.end >= n;
  }

  add(n: number): void {
    const position = this.findRange(n);
    const before = this.ranges[position];
    const after = this.ranges[position + 1];
    if (before?.end >= n) return;
    const joinsBefore = before?.end === n - 1;
    const joinsAfter = after?.start === n + 1;
    if (joinsBefore) before.end = joinsAfter ? after.end : n;
    else if (joinsAfter) after.start = n;
    else this.ranges.splice(position + 1, 0, { start: n, end: n });
    if (joinsBefore && joinsAfter) this.ranges.splice(position + 1, 1);
  }

  clear(): void {
    this.ranges = [];
  }

  /** Returns the index of the last range that starts at or before `n`. */
  private findRange(n: number): number {
    return findLastAtMost(this.ranges.length, n, (position) => this.ranges[position].start);
  }
}
