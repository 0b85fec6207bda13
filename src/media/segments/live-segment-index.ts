import { SegmentRecord } from './segment-index';
import { SegmentListIndex } from './segment-list-index';

/** How many seconds a segment lasts, if the stream doesn't say. */
const DEFAULT_TARGET_DURATION = 5;
/**
 * The server reports the number of the newest segment. That number counts as current for the length of this many
 * segments.
 */
const MAX_HEAD_AGE_SEGMENTS = 2;
/** A reported segment number may exceed the expected one by this many. Higher ones may come from a damaged answer. */
const MAX_LEAP = 10;
/** Segments may be so many times shorter than the target duration, above all if that is only assumed. */
const MAX_SHORTNESS = 3;

/**
 * The segments of a live stream that are requested by number. This class can calculate the times of segments that
 * haven't arrived.
 */
export class LiveSegmentIndex extends SegmentListIndex {
  readonly targetDuration: number;
  /** The highest segment number that the server has reported. */
  headSequenceNumber = -1;
  /** When the server last reported its highest segment number, in milliseconds since 1970. */
  private headReportTime = 0;
  /** The number in the last report, if that was too high to be believed. */
  private doubtedNumber = -1;
  /** Whether the broadcast has ended and its last segment is known. */
  isOver = false;

  /** `maxDvrDuration` is how many seconds viewers can seek back from the newest media. */
  constructor(
    targetDuration = 0,
    readonly maxDvrDuration = 0,
    readonly interpolate = false,
  ) {
    super();
    this.targetDuration = targetDuration > 0 ? targetDuration : DEFAULT_TARGET_DURATION;
  }

  /** Stores the highest segment number. If it is far too high, waits for a report of a later segment near it. */
  noteHead(sequenceNumber: number): void {
    // One answer may report its number several times, which proves nothing.
    if (sequenceNumber === this.doubtedNumber) return;
    const isCredible = this.mayExist(sequenceNumber);
    this.doubtedNumber = isCredible ? -1 : sequenceNumber;
    if (!isCredible) return;
    this.headSequenceNumber = Math.max(this.headSequenceNumber, sequenceNumber);
    this.headReportTime = Date.now();
    const last = this.getLastSegment();
    if (!this.interpolate || !last) return;
    const head = this.interpolateSegment(this.headSequenceNumber, last);
    // After a long pause, all listed segments are too old for viewers to seek to. Adds the newest one, from which the
    // start of the seekable part is calculated.
    if (head.endTime - last.endTime > this.maxDvrDuration) this.addSegment(head);
  }

  /** Whether the server may have this segment by now, judging by the numbers that it has reported. */
  mayExist(sequenceNumber: number): boolean {
    const reported = Math.max(this.headSequenceNumber, this.doubtedNumber);
    const expected = reported + (MAX_SHORTNESS * this.getHeadAge()) / this.targetDuration;
    return reported < 0 || sequenceNumber <= expected + MAX_LEAP;
  }

  /**
   * Returns how many seconds ago the server reported its highest segment number. Uses `Date.now`, which also counts the
   * time in which the device sleeps.
   */
  getHeadAge(): number {
    return Math.abs(Date.now() - this.headReportTime) / 1000;
  }

  /** Whether the number of the newest segment is known. If so, the server needn't be asked. */
  isHeadKnown(): boolean {
    const isRecent = this.interpolate && this.getHeadAge() < MAX_HEAD_AGE_SEGMENTS * this.targetDuration;
    return this.hasSegments() && (this.isOver || isRecent);
  }

  /** Inserts the segment by its number. If there is one with the same number, replaces that. */
  override addSegment(segment: SegmentRecord): void {
    const position = this.findSegmentPosition(segment.sequenceNumber);
    this.isOver ||= segment.endsStream;
    if (position >= 0) this.segments[position] = segment;
    else this.segments.splice(-position - 1, 0, segment);
  }

  override getFirstSegmentNumber(): number {
    return this.interpolate ? this.getSegmentNumberAt(this.getStartTime()) : super.getFirstSegmentNumber();
  }

  override getLastSegmentNumber(): number {
    return Math.max(super.getLastSegmentNumber(), this.headSequenceNumber);
  }

  override getStartTime(): number {
    const last = this.getLastSegment();
    if (!this.interpolate) return super.getStartTime();
    return last ? Math.max(last.endTime - this.maxDvrDuration, 0) : 0;
  }

  override getEndTime(): number {
    const last = this.getLastSegment();
    if (!this.interpolate || !last || this.headSequenceNumber <= last.sequenceNumber) return super.getEndTime();
    return this.interpolateSegment(this.headSequenceNumber, last).endTime;
  }

  override getSegmentCount(): number {
    if (!this.interpolate) return super.getSegmentCount();
    return this.hasSegments() ? this.getLastSegmentNumber() - this.getFirstSegmentNumber() + 1 : 0;
  }

  override getSegment(n: number): SegmentRecord | null {
    const position = this.findSegmentPosition(n);
    if (position >= 0 || !this.interpolate || !this.hasSegments()) return this.segments[position] ?? null;
    return this.interpolateSegment(n, this.segments[Math.max(-position - 2, 0)]);
  }

  override findSegmentAt(t: number): SegmentRecord | null {
    const nearest = super.findSegmentAt(t);
    if (!this.interpolate || !nearest) return nearest;
    const { sequenceNumber, startTime, endTime } = nearest;
    if (t < startTime) {
      return this.interpolateSegment(sequenceNumber - Math.ceil((startTime - t) / this.targetDuration), nearest);
    }
    if (t < endTime || (this.isOver && sequenceNumber === this.getLastSegmentNumber())) return nearest;
    // The encoder may have paused between two segments. For a time in that pause, returns the next segment.
    const next = this.segments[this.findSegmentPosition(sequenceNumber + 1)];
    if (next) return next;
    return this.interpolateSegment(sequenceNumber + Math.ceil((t - endTime) / this.targetDuration), nearest);
  }

  /** Returns segment `n` with calculated times, based on its distance to a known segment. */
  interpolateSegment(n: number, reference: SegmentRecord): SegmentRecord {
    const start = reference.startTime - (reference.sequenceNumber - n) * this.targetDuration;
    return new SegmentRecord(n, start, this.targetDuration, 0, `sq/${n}`, null, 0, true);
  }
}
