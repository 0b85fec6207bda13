import type { MediaSourceBuffer } from '../../media/source-buffers';
import type { MediaTime } from '../../media/time-lines';
import { getLastRangeEnd } from '../../media/time-ranges';
import { MemoryLimit } from './memory-limit';
import type { StreamTrack } from './stream-track';

/** A stretch of media. */
export interface MediaSpan {
  readonly start: MediaTime;
  readonly end: MediaTime;
}

/** Seconds. Less isn't missed: browsers play over it, and the times of media and index differ that much. */
export const TOLERANCE = 0.05;

/**
 * What a track has in its source buffer. What was once put there doesn't count: browsers short of memory throw media away,
 * and some media leaves holes.
 */
export class BufferedMedia {
  readonly memoryLimit = new MemoryLimit();
  /** How far the media reached that the page had put there before. */
  begunEnd: MediaTime = 0;
  private buffer: MediaSourceBuffer | null = null;
  /** As the buffer was at the last look, in ascending order. */
  private present: readonly MediaSpan[] = [];
  /** Appended since then. Where a piece of a segment lies is only estimated. */
  private added: MediaSpan[] = [];
  /** The segments that those pieces belong to, and which of them are complete. */
  private begun: MediaSpan[] = [];
  private finished: MediaSpan[] = [];
  /** What the browser forgot because its segment was begun anew, in another format: the rest of that is to follow. */
  private overwritten: readonly MediaSpan[] = [];
  private lastSegmentStart: MediaTime = Number.NaN;
  /** Otherwise no longer there, and not appended again. */
  private lost: readonly MediaSpan[] = [];
  /** The browser has thrown away all at once, not only what was played long ago. */
  private wasEmptied = false;
  /** Missing right after it was appended, in a browser that throws media away: fetched once more to make sure. */
  private doubted: readonly MediaSpan[] = [];

  constructor(private readonly track: StreamTrack) {}

  attach(buffer: MediaSourceBuffer): void {
    this.buffer = buffer;
    this.begunEnd = getLastRangeEnd(buffer.getBuffered()) || 0;
    this.present = this.lost = this.overwritten = this.doubted = [];
    this.forgetAppended();
  }

  private forgetAppended(): void {
    this.added = [];
    this.begun = [];
    this.finished = [];
  }

  noteAppended(piece: MediaSpan, segment: MediaSpan, isFinished: boolean): void {
    this.added.push(piece);
    this.begun.push(segment);
    if (isFinished) this.finished.push(segment);
    if (segment.start === this.lastSegmentStart) return;
    this.lastSegmentStart = segment.start;
    // The rest of the segment before won't follow any more.
    this.lost = [...this.lost, ...this.overwritten];
    this.overwritten = [];
  }

  /** Makes room. What the loader itself removes is no sign of a browser that is short of memory. */
  remove(start: MediaTime, end: MediaTime): void {
    this.buffer?.remove(start, end);
    const left = subtract(this.present, [{ start, end }]);
    this.lost = [...this.lost, ...subtract(this.present, left)];
    this.present = left;
  }

  /**
   * Due before each use: learns what the buffer holds by now. Answers what the browser has thrown away of the media to come.
   */
  look(currentTime: MediaTime): readonly MediaSpan[] {
    if (!this.buffer || this.buffer.isUpdating()) return [];
    const buffered = this.buffer.getBuffered();
    const present = Array.from({ length: buffered.length }, (_, i) => ({
      start: buffered.start(i),
      end: buffered.end(i),
    }));
    const gone = subtract(this.present, present);
    const removed = subtract(gone, this.begun);
    this.overwritten = subtract([...this.overwritten, ...subtract(gone, removed)], present);
    this.lost = subtract(join([...this.lost, ...removed]), [...present, ...this.added]);
    const thrownAway = removed.filter(({ end }) => end > currentTime);
    if (thrownAway.length) this.memoryLimit.noteLoss(Math.min(...thrownAway.map(({ start }) => start)) - currentTime);
    this.wasEmptied ||= removed.length > 0 && !present.length;
    if (this.wasEmptied || this.memoryLimit.isKnown()) this.doubt(subtract(this.finished, present));
    this.present = present;
    this.forgetAppended();
    return thrownAway;
  }

  private doubt(missing: readonly MediaSpan[]): void {
    const doubted = subtract(missing, this.doubted);
    this.doubted = [...this.doubted, ...doubted];
    this.lost = [...this.lost, ...doubted];
  }

  /** Where the first media begins, from `time` up to `limit`, that has to be fetched again; NaN when none has. */
  findLost(time: MediaTime, limit: MediaTime): MediaTime {
    const lost = subtract(this.lost, this.added).filter(({ end }) => end > time + TOLERANCE);
    const starts = lost.map(({ start }) => Math.max(start, time));
    const first = Math.min(...starts);
    return first < limit - TOLERANCE ? first : Number.NaN;
  }

  /** Up to where nothing has to be fetched from `time` on, both as the index tells them; NaN when that is due itself. */
  getFetchedEnd(time: MediaTime): MediaTime {
    const end = this.track.appendedFormats.getEndAt(time);
    const lost = this.findLost(time, end);
    return Number.isNaN(lost) ? end : lost;
  }

  /** The hole that the time lies in or, where media lies, the next one; infinite when no more media follows. */
  findNextHole(time: MediaTime): MediaTime {
    let start = 0;
    for (const span of this.present) {
      if (span.start > time + TOLERANCE) return start;
      start = span.end;
    }
    return this.track.isLastAppendedEndOfStream() ? Number.POSITIVE_INFINITY : start;
  }

  /** Where playback goes on that gets to `time`: there, or behind a hole. NaN while the media has still to come. */
  findMedia(time: MediaTime): MediaTime {
    const next = this.present.find(({ end }) => end > time + TOLERANCE);
    if (!next) return this.track.isLastAppendedEndOfStream() ? time : Number.NaN;
    if (next.start <= time) return time;
    // Media that lies far behind its place in the index tells of it only from the beginning of the hole on.
    const isForGood = [time, this.findNextHole(time)].some((from) => this.isEmptyForGood(from, next.start));
    return isForGood ? next.start : Number.NaN;
  }

  /** How far playback gets that goes over holes; NaN when it can't begin. */
  getPlayableEnd(time: MediaTime): MediaTime {
    let playableEnd = Number.NaN;
    for (const { start, end } of this.present) {
      const from = Number.isNaN(playableEnd) ? time : playableEnd;
      if (end <= from) continue;
      if (start > from && !this.isEmptyForGood(from, start)) break;
      playableEnd = end;
    }
    return playableEnd;
  }

  /** How long playback goes on from `time` with what is there. */
  getSecondsAfter(time: MediaTime): number {
    return this.getPlayableEnd(time) - time || 0;
  }

  /** From `time` on nothing is missing up to the end, nor is there another hole to go over. */
  isCompleteFrom(time: MediaTime): boolean {
    const isAllThere = Number.isNaN(this.findLost(time, Number.POSITIVE_INFINITY));
    return this.track.isLastAppendedEndOfStream() && isAllThere && !this.present.some(({ start }) => start > time);
  }

  /** Where the media ends that is there. */
  getFinalEnd(): MediaTime {
    return this.present[this.present.length - 1]?.end ?? 0;
  }

  hasEnd(): boolean {
    const last = this.present[this.present.length - 1];
    return !!last && this.lost.every(({ end }) => end <= last.end);
  }

  /** All that the index knows there was appended, and still nothing is there. */
  private isEmptyForGood(from: MediaTime, to: MediaTime): boolean {
    const isAwaited = ({ start, end }: MediaSpan) => start < to - TOLERANCE && end > from + TOLERANCE;
    if ([...this.lost, ...this.overwritten, ...this.added].some(isAwaited)) return false;
    const { appendedFormats, representation } = this.track;
    const { index } = representation;
    for (let time = from; time < to - TOLERANCE; ) {
      const indexed = index.getSegmentStartTime(index.getSegmentNumberAt(time));
      const end = indexed > time ? indexed : appendedFormats.getEndAt(time);
      // What was appended there without a trace may lie further on than the index says, and all that follows it.
      if (!(end > time)) return time > from + TOLERANCE && !appendedFormats.beginsBetween(time, to);
      time = end;
    }
    return true;
  }
}

/** Browsers throw played media away piece by piece: after a day of a live stream there would be thousands. */
function join(spans: readonly MediaSpan[]): readonly MediaSpan[] {
  const joined: MediaSpan[] = [];
  for (const { start, end } of spans) {
    const last = joined[joined.length - 1];
    if (last?.end === start) joined[joined.length - 1] = { start: last.start, end };
    else joined.push({ start, end });
  }
  return joined;
}

/** What is left of the first spans without the others. */
function subtract(spans: readonly MediaSpan[], others: readonly MediaSpan[]): readonly MediaSpan[] {
  let left = spans;
  for (const { start, end } of others) {
    const before = left.map((span) => ({ start: span.start, end: Math.min(span.end, start) }));
    const behind = left.map((span) => ({ start: Math.max(span.start, end), end: span.end }));
    left = [...before, ...behind].filter((span) => span.end - span.start > TOLERANCE);
  }
  return left;
}
