import { SegmentRecord } from './segment-index';
import { SegmentListIndex } from './segment-list-index';

/** Seconds between segments when the stream doesn't tell. */
const DEFAULT_TARGET_DURATION = 5;
/** The stream has gone on since a report, but not further than a playback may stay behind its head. */
const MAX_HEAD_AGE_SEGMENTS = 2;

/** Segments of a live stream that is fetched by number. It can place segments that it has not seen. */
export class LiveSegmentIndex extends SegmentListIndex {
  readonly targetDuration: number;
  /** The highest number that the server reported. */
  headSequenceNumber = -1;
  /** When it reported one last, in milliseconds. */
  private headReportTime = 0;
  /** The broadcast has ended, and its last segment is known. */
  isOver = false;

  /** `maxDvrDuration`: seconds behind the live edge that can be seeked to. */
  constructor(
    targetDuration = 0,
    readonly maxDvrDuration = 0,
    readonly interpolate = false,
  ) {
    super();
    this.targetDuration = targetDuration > 0 ? targetDuration : DEFAULT_TARGET_DURATION;
  }

  noteHead(sequenceNumber: number): void {
    this.headSequenceNumber = Math.max(this.headSequenceNumber, sequenceNumber);
    this.headReportTime = Date.now();
  }

  /** Whether the live head can be found here, without asking the server. */
  isHeadKnown(): boolean {
    // The stream goes on while a device sleeps, which only this clock counts. Who has set it back knows nothing of the age.
    const age = Math.abs(Date.now() - this.headReportTime) / 1000;
    const isRecent = this.interpolate && age < MAX_HEAD_AGE_SEGMENTS * this.targetDuration;
    return this.hasSegments() && (this.isOver || isRecent);
  }

  /** Keeps the order of numbers; a record of the same number is replaced. */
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
    // Between two that follow each other lies nothing: the encoder has stood still.
    const next = this.segments[this.findSegmentPosition(sequenceNumber + 1)];
    if (next) return next;
    return this.interpolateSegment(sequenceNumber + Math.ceil((t - endTime) / this.targetDuration), nearest);
  }

  /** Places segment `n` by its distance from a known one. */
  interpolateSegment(n: number, reference: SegmentRecord): SegmentRecord {
    const start = reference.startTime - (reference.sequenceNumber - n) * this.targetDuration;
    return new SegmentRecord(n, start, this.targetDuration, 0, `sq/${n}`, null, 0, true);
  }
}
