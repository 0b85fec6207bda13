import { findLastAtMost } from '../../../media/segments/segment-list-index';

/** Segment numbers as ranges: hours of a live stream make a short list. */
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

  /** Position of the last range that starts by `n`. */
  private findRange(n: number): number {
    return findLastAtMost(this.ranges.length, n, (position) => this.ranges[position].start);
  }
}
