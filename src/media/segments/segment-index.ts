import type { MediaTime } from '../time-lines';
import type { ByteRange } from './byte-range';

/** One segment of a stream. Times are seconds. */
export class SegmentRecord {
  endTime: number;
  /** Whether a live stream ends with this segment. Always false for other streams. */
  endsStream = false;

  constructor(
    readonly sequenceNumber: number,
    public startTime: number,
    readonly duration: number,
    /** When the segment reached the service, in seconds since 1970. NaN or 0 if unknown. */
    readonly ingestionTime: number,
    /** The segment's address, or an end such as "sq/7" that is added to the stream's address. */
    readonly sourceURL: string,
    readonly range: ByteRange | null = null,
    /** The start time as it stands in the manifest. `startTime` may differ. */
    readonly timelineTime = 0,
    /** Whether the times were calculated from those of another segment. */
    readonly isInterpolated = false,
  ) {
    this.endTime = startTime + duration;
  }
}

/** Tells where the segments of one stream are, in time and in bytes. `n` is a segment number, `t` a time in seconds. */
export interface SegmentIndex {
  getDuration(n: number): number;
  getFirstSegmentNumber(): number;
  getLastSegmentNumber(): number;
  getIngestionTime(n: number): number;
  getStartTime(): MediaTime;
  getEndTime(): MediaTime;
  getSegmentCount(): number;
  getByteOffset(n: number): number;
  getSegmentNumberAt(t: MediaTime): number;
  getSourceUrl(n: number): string;
  getSegmentStartTime(n: number): MediaTime;
  getTimelineTime(n: number): number;
  hasSegments(): boolean;
  /**
   * Returns the highest bytes per second of all segments that start within `window` seconds from the start of segment
   * `n`.
   */
  getPeakByteRate(n: number, window: number): number;
}

/** No real stream lists so many segments. A higher number is damaged data, which would keep the player busy. */
export const MAX_LISTED_SEGMENTS = 50_000;
