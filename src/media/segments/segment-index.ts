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
    /** In seconds since 1970; NaN or 0 if unknown. */
    readonly ingestionTime: number,
    /** A URL, or a suffix of key/value path pairs such as "sq/7". */
    readonly sourceURL: string,
    readonly range: ByteRange | null = null,
    /** The start time as the manifest gives it. `startTime` may differ from it. */
    readonly timelineTime = 0,
    /** Whether the times were calculated from those of another segment. */
    readonly isInterpolated = false,
  ) {
    this.endTime = startTime + duration;
  }
}

/** Where the segments of one stream are in time, and where their bytes are. `n` is a segment number, `t` seconds. */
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
  /** Highest bytes per second of the segments that start within `window` seconds from segment `n` on. */
  getPeakByteRate(n: number, window: number): number;
}

/** No real stream lists so many segments. A higher number is damaged data that would keep the player busy. */
export const MAX_LISTED_SEGMENTS = 50_000;
