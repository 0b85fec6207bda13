import type { MediaFormat } from '../../media/media-format';
import { getRepresentation } from '../../media/representations/representation';
import { getChunkDuration, getChunkStartTime } from '../../media/segments/chunk-timing';
import type { MediaChunk } from '../../media/segments/media-chunk';
import type { MediaSpan } from './media-changes';

/** Pieces this close, in seconds, follow one another. */
const JOIN_TOLERANCE = 0.1;

interface Stretch {
  readonly format: MediaFormat;
  readonly start: number;
  end: number;
}

/** Which format lies where in the source buffer of a track. Times are seconds of the buffer. */
export class AppendedFormats {
  /** Newest first: what is appended replaces what lay there. */
  private stretches: Stretch[] = [];

  /** Answers where the chunk lies. */
  add(chunk: MediaChunk): MediaSpan {
    const { info } = chunk;
    const format = info.stream.info;
    // Only the data itself tells the place of a segment that was asked for by number.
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

  /** In a small gap the format before it goes on. */
  getFormatAt(time: number): MediaFormat | undefined {
    const begun = this.stretches.filter(({ start }) => start <= time);
    return (begun.find(({ end }) => time < end) ?? begun[0])?.format;
  }

  /** Up to where media was appended from `time` on, without a break; NaN when none was. */
  getEndAt(time: number): number {
    let end = time;
    for (const next of [...this.stretches].sort((a, b) => a.start - b.start)) {
      if (next.start > end + JOIN_TOLERANCE) break;
      end = Math.max(end, next.end);
    }
    return end > time ? end : Number.NaN;
  }

  /** Something else was appended there than what goes on from before. */
  beginsBetween(from: number, to: number): boolean {
    return this.stretches.some(({ start }) => start > from && start <= to + JOIN_TOLERANCE);
  }

  /** The next time at which another format may begin; infinite when there is none. */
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
