import type { MediaSourceBuffer } from '../../media/source-buffers';
import type { MediaTime } from '../../media/time-lines';
import { getLastRangeEnd } from '../../media/time-ranges';
import {
  type AppendedPiece,
  followMedia,
  type MediaChanges,
  type MediaSpan,
  type MediaState,
  subtract,
  TOLERANCE,
} from './media-changes';
import { MemoryLimit } from './memory-limit';
import type { StreamTrack } from './stream-track';

const NOTHING: MediaState = { present: [], overwritten: [], lost: [] };

/**
 * What a track has in its source buffer. What was once put there doesn't count: browsers short of memory throw media away,
 * and some media leaves holes.
 */
export class BufferedMedia {
  readonly memoryLimit = new MemoryLimit();
  /** How far the media reached that the page had put there before. */
  begunEnd: MediaTime = 0;
  private buffer: MediaSourceBuffer | null = null;
  /** As it was when the losses were last taken, and what was appended since then. */
  private before = NOTHING;
  private appended: AppendedPiece[] = [];
  /** What came of both: each pass asks a dozen times, and browsers change nothing while the page's own code runs. */
  private latest: MediaChanges | undefined;
  /** What the loader has removed since then, and what may have gone with it. */
  private removed: readonly MediaSpan[] = [];
  /** The browser has thrown away all at once, not only what was played long ago. */
  private wasEmptied = false;
  /** Missing right after it was appended, in a browser that throws media away: fetched once more, and only once, to make sure. */
  private doubted: readonly MediaSpan[] = [];

  constructor(private readonly track: StreamTrack) {}

  attach(buffer: MediaSourceBuffer): void {
    this.buffer = buffer;
    this.begunEnd = getLastRangeEnd(buffer.getBuffered()) || 0;
    this.before = NOTHING;
    this.appended = [];
    this.doubted = [];
    this.removed = [];
    this.forget();
  }

  /** From now on the buffer tells nothing any more. */
  detach(): void {
    this.buffer = null;
  }

  noteAppended(piece: AppendedPiece): void {
    this.appended.push(piece);
    this.forget();
  }

  /** Makes room. What the loader itself removes is no sign of a browser that is short of memory. */
  remove(start: MediaTime, end: MediaTime): void {
    // Frames go, too, that are shown with the help of others.
    const reach = this.present.find((span) => span.start < end && span.end > end)?.end ?? end;
    this.removed = [...this.removed, { start, end: reach }];
    this.buffer?.remove(start, end);
    this.before = followMedia(this.before, subtract(this.before.present, [{ start, end }]), []);
    this.forget();
  }

  private get now(): MediaChanges {
    const { appended, before, buffer } = this;
    // While the buffer works, it doesn't tell what it will hold.
    if (!buffer || buffer.isUpdating()) return followMedia(before, before.present, appended);
    if (!this.latest) {
      this.latest = followMedia(before, readSpans(buffer.getBuffered()), appended);
      Promise.resolve().then(this.forget);
    }
    return this.latest;
  }

  /** Also due after an append that a full buffer has refused: the browser may have thrown media away for it. */
  readonly forget = (): void => {
    this.latest = undefined;
  };

  /** What is there, in ascending order. */
  get present(): readonly MediaSpan[] {
    return this.now.present;
  }

  /** What the browser has thrown away of the media to come since this was last asked. */
  takeLosses(currentTime: MediaTime): readonly MediaSpan[] {
    const { appended, before, memoryLimit, now, removed } = this;
    const { present } = now;
    // It couldn't be read.
    if (present === before.present) return [];
    const thrownAway = subtract(now.thrownAway, removed);
    const losses = thrownAway.filter(({ end }) => end > currentTime);
    if (losses.length) memoryLimit.noteLoss(Math.min(...losses.map(({ start }) => start)) - currentTime);
    this.wasEmptied ||= thrownAway.length > 0 && !present.length;
    const isForgetful = this.wasEmptied || memoryLimit.isKnown();
    const finished = appended.filter(({ endsSegment }) => endsSegment && isForgetful).map(({ segment }) => segment);
    const missing = subtract(finished, [...present, ...this.doubted]);
    this.doubted = [...this.doubted, ...missing];
    this.before = { ...now, lost: [...now.lost, ...missing] };
    this.appended = [];
    this.removed = [];
    this.forget();
    return losses;
  }

  /** Where the first media begins, from `time` up to `limit`, that has to be fetched again; NaN when none has. */
  findLost(time: MediaTime, limit: MediaTime): MediaTime {
    const lost = this.now.lost.filter(({ end }) => end > time + TOLERANCE);
    const first = Math.min(...lost.map(({ start }) => Math.max(start, time)));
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
    return Math.max(0, ...this.present.map(({ end }) => end));
  }

  hasEnd(): boolean {
    const finalEnd = this.getFinalEnd();
    return finalEnd > 0 && this.now.lost.every(({ end }) => end <= finalEnd);
  }

  /** All that the index knows there was appended, and still nothing is there. */
  private isEmptyForGood(from: MediaTime, to: MediaTime): boolean {
    const isAwaited = ({ start, end }: MediaSpan) => start < to - TOLERANCE && end > from + TOLERANCE;
    const { lost, overwritten } = this.now;
    if ([...lost, ...overwritten, ...this.appended].some(isAwaited)) return false;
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

function readSpans(ranges: TimeRanges): readonly MediaSpan[] {
  return Array.from({ length: ranges.length }, (_, i) => ({ start: ranges.start(i), end: ranges.end(i) }));
}
