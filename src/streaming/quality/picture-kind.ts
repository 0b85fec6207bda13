import type { MediaFormat } from '../../media/media-format';

/** The video segment that is arriving. */
export interface ArrivingSegment {
  /** Bytes per second of the whole segment. */
  readonly byteRate: number;
  readonly missingBytes: number;
  /** Duration of the whole segment. */
  readonly seconds: number;
  /** By how many seconds the missing bytes lengthen the buffer, if they can be played while they arrive; else 0. */
  readonly missingSeconds: number;
}

/** What differs between live and recorded pictures. */
export interface PictureKind {
  /** Whether an answer that is on its way shows the speed of the network. */
  isMeasurable(): boolean;
  /**
   * Whether the next request may use another format, although no picture shows yet. If undefined, that depends on the
   * time of the last switch.
   */
  mayChoose(): boolean | undefined;
  /** Bytes per second that the video needs at its beginning in this format, which is being fetched. */
  getStartByteRate(format: MediaFormat): number;
  /** Returns the segment that is arriving. Undefined if it can't be fetched again. */
  getArrivingSegment(): ArrivingSegment | undefined;
  /** Call before the arriving segment is given up. If it is larger than expected, so are other formats. */
  learnSize(): void;
  /** For which share of the time media arrives. In the rest, the next request waits for its answer. */
  getArrivingShare(): number;
  /** Media that is buffered beyond the reserve may be used up for a better picture, but not in fewer seconds than this. */
  readonly spendingSeconds: number;
  /** How many of the buffered seconds are never used up for a better picture. */
  getReserveSeconds(secondsLeft: number): number;
  /** Whether playback would soon stop with this format, which is being fetched, on a network of this speed. */
  isRunningOut(format: MediaFormat, byteRate: number): boolean;
  /** Fetches buffered media of lower quality again if there is time for that. */
  replaceLowerPicture(): void;
}
