import type { MediaFormat } from '../../media/media-format';
import { getRepresentation } from '../../media/representations/representation';
import { getChunkDuration, getChunkStartTime } from '../../media/segments/chunk-timing';
import type { MediaChunk } from '../../media/segments/media-chunk';
import type { MediaSpan } from './media-changes';

/** Pieces with a gap of at most this many seconds count as adjoining. */
const JOIN_TOLERANCE = 0.1;

interface Stretch {
  readonly format: MediaFormat;
  readonly start: number;
  end: number;
}

/** Remembers which format was appended at which time, in seconds of the source buffer. */
export class AppendedFormats {
  /** Newest first, since newer media replaces older media. */
  private stretches: Stretch[] = [];

  /** Remembers the format of this chunk. Returns the chunk's start and end. */
  add(chunk: MediaChunk): MediaSpan {
    const { info } = chunk;
    const format = info.stream.info;
    // If segments are requested by number, their times are known only from their data.
    const isIndexed = getRepresentation(info).isRangeIndexed();
    const start = isIndexed ? info.pieceStart : getChunkStartTime(chunk);
    return this.addStretch(format, start, start + (isIndexed ? info.pieceDuration : getChunkDuration(chunk)));
  }

  addStretch(format: MediaFormat, start: number, end: number): MediaSpan {
    const [newest] = this.stretches;
    const continues = newest?.format === format && start >= newest.start && start <= newest.end + JOIN_TOLERANCE;
    if (continues) newest.end = Math.max(newest.end, end);
    else this.stretches.unshift({ format, start, end });
    return { start, end };
  }

  /** Returns the format that was appended at `time`. In a small gap, that is the format before the gap. */
  getFormatAt(time: number): MediaFormat | undefined {
    const begun = this.stretches.filter(({ start }) => start <= time);
    return (begun.find(({ end }) => time < end) ?? begun[0])?.format;
  }

  /**
   * Returns the formats of all appended media, newest first. Includes media that has been replaced, because browsers
   * still show what they had decoded of it.
   */
  getFormats(): MediaFormat[] {
    return this.stretches.map(({ format }) => format);
  }

  /** End of the media that was appended from `time` on without a gap; NaN if there is none. */
  getEndAt(time: number): number {
    let end = time;
    for (const next of [...this.stretches].sort((a, b) => a.start - b.start)) {
      if (next.start > end + JOIN_TOLERANCE) break;
      end = Math.max(end, next.end);
    }
    return end > time ? end : Number.NaN;
  }

  /**
   * Returns the first time between `time` and `end` at which the appended media has a lower byte rate than this.
   * Returns `end` if there is none.
   */
  findBelow(byteRate: number, time: number, end: number): number {
    let next = time;
    while (next < end && (this.getFormatAt(next + JOIN_TOLERANCE)?.byteRate ?? 0) >= byteRate) {
      next = this.getNextBoundary(next);
    }
    return Math.min(next, end);
  }

  /** Whether a stretch of appended media begins after `from`, and at `to` at the latest. */
  beginsBetween(from: number, to: number): boolean {
    return this.stretches.some(({ start }) => start > from && start <= to + JOIN_TOLERANCE);
  }

  /** The next time at which the format may change; Infinity if there is none. */
  getNextBoundary(time: number): number {
    let next = Number.POSITIVE_INFINITY;
    for (const { start, end } of this.stretches) {
      if (end > time) next = Math.min(next, start > time ? start : end);
    }
    return next;
  }

  clear(): void {
    this.stretches = [];
  }
}
