import { getItag, type MediaFormat } from '../media-format';
import type { MediaUrlFallback } from '../media-url-fallback';
import type { MediaTime } from '../time-lines';
import { ByteRange } from './byte-range';
import type { SegmentIndex } from './segment-index';

export enum FragmentType {
  Init = 1,
  /** The index of a file: a "sidx" box in MP4, or the "Cues" in WebM. */
  Index = 2,
  Media = 3,
  /** Media bytes that were requested before the index was known. So it isn't known to which segments they belong. */
  Data = 4,
  /** The first bytes of a segment. They are requested only to test a host. */
  Probe = 5,
}

/** The members of a `Representation` that are used here. */
export interface FragmentStream {
  readonly info: MediaFormat;
  readonly index: SegmentIndex;
  readonly urlFallback: MediaUrlFallback;
  readonly initData: Uint8Array | null;
}

type SegmentTiming = { sequenceNumber: number; startTime: number; duration: number };

/** Times count as the same if they differ by no more than this many seconds. */
const TIME_TOLERANCE = 1e-6;

/** One piece of a stream: a whole segment or a part of one. Times are seconds, `offset` and `length` are bytes. */
export class FragmentInfo {
  sequenceNumber: number;
  length: number;
  /** Whether the piece reaches the end of its segment. */
  endsSegment: boolean;
  pieceStart: number;
  pieceDuration: number;
  pieceEnd: number;

  /**
   * `range` is that of the whole segment. It is null if segments are requested by number. `length` is that of the
   * piece.
   */
  constructor(
    readonly type: FragmentType,
    readonly stream: FragmentStream,
    readonly range: ByteRange | null = null,
    sequenceNumber = -1,
    public startTime: MediaTime = 0,
    public duration = 0,
    readonly offset = 0,
    length = range ? range.length : Number.NaN,
    public endOfStream = false,
  ) {
    this.sequenceNumber = sequenceNumber >= 0 ? sequenceNumber : -1;
    this.length = length;
    this.endsSegment = range ? offset + length === range.length : length !== 0;
    this.pieceStart = startTime;
    this.pieceDuration = duration;
    if (range && range.length > 0 && Number.isFinite(range.length)) {
      this.pieceStart += (duration * offset) / range.length;
      this.pieceDuration *= length / range.length;
    }
    this.pieceEnd = this.pieceStart + this.pieceDuration;
  }

  /** Gives the piece the times of its whole segment, instead of those that were calculated from its bytes. */
  resetInterpolatedTiming(): void {
    this.pieceStart = this.startTime;
    this.pieceDuration = this.duration;
    this.pieceEnd = this.startTime + this.duration;
  }

  isHeaderFragment(): boolean {
    return this.type === FragmentType.Init || this.type === FragmentType.Index;
  }

  /** Whether both are pieces of the same segment. With `strict`, they must also end at the same byte. */
  isSameFragment(other: FragmentInfo | null | undefined, strict = false): boolean {
    if (!other || other.stream !== this.stream || other.type !== this.type) return false;
    if (other.sequenceNumber !== this.sequenceNumber) return false;
    return (
      !strict ||
      (!this.range === !other.range &&
        this.range?.end === other.range?.end &&
        this.offset + this.length === other.offset + other.length)
    );
  }

  /** Whether `next` begins at the byte after this piece. */
  isContiguousFragment(next: FragmentInfo, ignoreStream = false): boolean {
    if (!ignoreStream && next.stream !== this.stream) return false;
    const end = this.offset + this.length;
    if (this.range && next.range) return this.range.start + end === next.range.start + next.offset;
    return this.sequenceNumber === next.sequenceNumber ? end === next.offset : this.isNextSegment(next);
  }

  /** Whether `next` begins where this piece ends, in bytes or in time. It may belong to another stream. */
  isAdjacentFragment(next: FragmentInfo): boolean {
    return (
      this.isContiguousFragment(next) ||
      Math.abs(this.pieceEnd - next.pieceStart) <= TIME_TOLERANCE ||
      this.isNextSegment(next)
    );
  }

  sliceFragmentInfo(offset: number, length: number, endsSegment: boolean): FragmentInfo {
    const { type, stream, range, sequenceNumber, startTime, duration } = this;
    const endOfStream = endsSegment && this.endOfStream;
    const slice = new FragmentInfo(
      type,
      stream,
      range,
      sequenceNumber,
      startTime,
      duration,
      offset,
      length,
      endOfStream,
    );
    slice.endsSegment = endsSegment;
    return slice;
  }

  applyLiveMetadataToFragment(metadata: { sequenceNumber: number; streamFinished: boolean }): void {
    this.sequenceNumber = metadata.sequenceNumber;
    if (metadata.streamFinished) this.endOfStream = true;
  }

  copyFragmentTiming(segment: SegmentTiming): void {
    this.sequenceNumber = segment.sequenceNumber;
    if (this.startTime === segment.startTime && this.duration === segment.duration) return;
    this.startTime = segment.startTime;
    this.duration = segment.duration;
    this.resetInterpolatedTiming();
  }

  getFragmentDebugInfo(): Record<string, string> {
    const info: Record<string, string> = {
      itag: getItag(this.stream.info),
      seg: String(this.sequenceNumber),
    };
    if (this.range) {
      const first = this.range.start + this.offset;
      info.range = `${first}-${first + this.length - 1}`;
    }
    info.time = `${this.pieceStart.toFixed(1)}-${this.pieceEnd.toFixed(1)}`;
    info.off = String(this.offset);
    info.len = String(this.length);
    if (this.endsSegment) info.end = '1';
    if (this.endOfStream) info.eos = '1';
    return info;
  }

  formatFragmentDebug(): string {
    const info = this.getFragmentDebugInfo();
    return Object.keys(info)
      .map((key) => `${key}=${info[key]}`)
      .join();
  }

  private isNextSegment(next: FragmentInfo): boolean {
    return next.sequenceNumber === this.sequenceNumber + 1 && next.offset === 0 && this.endsSegment;
  }
}

/** Returns the byte range that covers all pieces. They must follow one another in one file. */
export function getFragmentsByteRange(fragments: readonly FragmentInfo[]): ByteRange {
  const first = fragments[0];
  const last = fragments[fragments.length - 1];
  return new ByteRange(first.range!.start + first.offset, last.range!.start + last.offset + last.length - 1);
}
