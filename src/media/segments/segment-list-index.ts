import type { SegmentIndex, SegmentRecord } from './segment-index';

/** Returns the position of the last item whose key is at most `key`, or -1 if there is none. Keys must ascend. */
export function findLastAtMost(count: number, key: number, getKey: (position: number) => number): number {
  let low = 0;
  let high = count;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (getKey(middle) <= key) low = middle + 1;
    else high = middle;
  }
  return low - 1;
}

/** A list of a stream's segments, to which new ones can be added. */
export class SegmentListIndex implements SegmentIndex {
  /** The segments, sorted by number and so also by time. */
  segments: SegmentRecord[] = [];

  addSegment(segment: SegmentRecord): void {
    this.segments.push(segment);
  }

  removeSegment(n: number): void {
    const position = this.findSegmentPosition(n);
    if (position >= 0) this.segments.splice(position, 1);
  }

  getDuration(n: number): number {
    return this.getSegment(n)?.duration ?? 0;
  }

  getFirstSegmentNumber(): number {
    return this.segments.length ? this.segments[0].sequenceNumber : -1;
  }

  getLastSegmentNumber(): number {
    return this.getLastSegment()?.sequenceNumber ?? -1;
  }

  getIngestionTime(n: number): number {
    return this.getSegment(n)?.ingestionTime ?? Number.NaN;
  }

  getStartTime(): number {
    return this.segments.length ? this.segments[0].startTime : 0;
  }

  getEndTime(): number {
    return this.getLastSegment()?.endTime ?? Number.NaN;
  }

  getSegmentCount(): number {
    return this.segments.length;
  }

  getByteOffset(_n: number): number {
    return 0;
  }

  getSegmentNumberAt(t: number): number {
    return this.findSegmentAt(t)?.sequenceNumber ?? -1;
  }

  getSourceUrl(n: number): string {
    return this.getSegment(n)?.sourceURL ?? '';
  }

  getSegmentStartTime(n: number): number {
    return this.getSegment(n)?.startTime ?? 0;
  }

  getTimelineTime(n: number): number {
    return this.getSegment(n)?.timelineTime ?? 0;
  }

  hasSegments(): boolean {
    return this.segments.length > 0;
  }

  getPeakByteRate(_n: number, _window: number): number {
    return 0;
  }

  getSegment(n: number): SegmentRecord | null {
    return this.segments[this.findSegmentPosition(n)] ?? null;
  }

  /** Returns the last segment that starts at or before `t`. If there is none, returns the first segment. */
  findSegmentAt(t: number): SegmentRecord | null {
    const position = findLastAtMost(this.segments.length, t, (i) => this.segments[i].startTime);
    return this.segments[Math.max(position, 0)] ?? null;
  }

  /** Whether the segment is listed. Segments whose times were only calculated count if `includeInterpolated` is set. */
  hasSegment(n: number, includeInterpolated = false): boolean {
    const segment = this.segments[this.findSegmentPosition(n)];
    return !!segment && (includeInterpolated || !segment.isInterpolated);
  }

  /**
   * Returns the position of segment `n`. If it is missing, returns -1 minus the position at which it would be inserted.
   */
  findSegmentPosition(n: number): number {
    const position = findLastAtMost(this.segments.length, n, (i) => this.segments[i].sequenceNumber);
    return position >= 0 && this.segments[position].sequenceNumber === n ? position : -position - 2;
  }

  getLastSegment(): SegmentRecord | null {
    return this.segments[this.segments.length - 1] ?? null;
  }

  /**
   * Adds the segments that aren't listed yet. Changes their start times, so that they follow the last listed segment.
   */
  appendSegments(records: readonly SegmentRecord[]): void {
    const last = this.getLastSegment();
    if (!records.length) return;
    if (!last) {
      this.segments = records.slice();
      return;
    }
    let { endTime } = last;
    const gap = records[0].sequenceNumber - this.getLastSegmentNumber();
    if (gap > 1) this.segments = [];
    for (const record of records.slice(Math.max(1 - gap, 0))) {
      record.startTime = endTime;
      record.endTime = endTime += record.duration;
      this.segments.push(record);
    }
  }

  pruneSegmentsBefore(n: number): void {
    const position = this.findSegmentPosition(n);
    this.segments.splice(0, position < 0 ? -position - 1 : position);
  }
}
