import type { MediaTime } from '../time-lines';
import type { ByteRange } from './byte-range';

/** One segment of a stream. Times are seconds. */
export class SegmentRecord {
  endTime: number;
  /** A live stream says so itself; nothing else does. */
  endsStream = false;

  constructor(
    readonly sequenceNumber: number,
    public startTime: number,
    readonly duration: number,
    /** Wall clock; NaN or 0 when unknown. */
    readonly ingestionTime: number,
    /** A URL, or a suffix of key/value path pairs such as "sq/7". */
    readonly sourceURL: string,
    readonly range: ByteRange | null = null,
    /** The segment's own time in the manifest, before its start was renumbered. */
    readonly timelineTime = 0,
    /** Placed by calculation, not reported by a source. */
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
  /** Largest bytes per second among the segments that start within `window` seconds from segment `n` on. */
  getPeakByteRate(n: number, window: number): number;
}

/** More segments than any stream lists: a damaged or hostile count must not keep the player busy. */
export const MAX_LISTED_SEGMENTS = 50_000;
