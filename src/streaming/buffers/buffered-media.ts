import { SegmentListIndex } from '../../media/segments/segment-list-index';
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
 * Knows which media a track has in its source buffer. That may be less than was appended: browsers short of memory
 * throw media away, and some media has holes.
 */
export class BufferedMedia {
  readonly memoryLimit = new MemoryLimit();
  /** End of the media that the page had appended before the player loaded. */
  begunEnd: MediaTime = 0;
  private buffer: MediaSourceBuffer | null = null;
  /** The state at the last call of `takeLosses`. `appended` lists what was appended since then. */
  private before = NOTHING;
  private appended: AppendedPiece[] = [];
  /** What has changed since `before`, cached while the running script lasts: browsers change nothing in that time. */
  private latest: MediaChanges | undefined;
  /** What the loader has removed since the last call of `takeLosses`, including frames that may have gone with it. */
  private removed: readonly MediaSpan[] = [];
  /** Whether the browser has ever thrown all buffered media away, not only what was played long ago. */
  private wasEmptied = false;
  /**
   * Media that was missing right after its append, in a browser that throws media away. It is fetched once more. If it
   * is missing again, the media itself has a hole there.
   */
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

  /** Forgets the source buffer. Call when the media source was closed: its buffers can't be read any more. */
  detach(): void {
    this.buffer = null;
  }

  noteAppended(piece: AppendedPiece): void {
    this.appended.push(piece);
    this.forget();
  }

  /** Removes media to make room. This doesn't count as a sign that the browser is short of memory. */
  remove(start: MediaTime, end: MediaTime): void {
    // The browser also removes the frames after `end` that depend on the removed ones.
    const reach = this.present.find((span) => span.start < end && span.end > end)?.end ?? end;
    this.removed = [...this.removed, { start, end: reach }];
    this.buffer?.remove(start, end);
    this.before = followMedia(this.before, subtract(this.before.present, [{ start, end }]), []);
    this.forget();
  }

  private get now(): MediaChanges {
    const { appended, before, buffer } = this;
    // While the buffer is updating, its ranges aren't final, so the last known ones count.
    if (!buffer || buffer.isUpdating()) return followMedia(before, before.present, appended);
    if (!this.latest) {
      this.latest = followMedia(before, readSpans(buffer.getBuffered()), appended);
      Promise.resolve().then(this.forget);
    }
    return this.latest;
  }

  /**
   * Clears the cached state of the buffer. Also call this after a full buffer has refused an append: the browser may
   * have thrown media away to make room.
   */
  readonly forget = (): void => {
    this.latest = undefined;
  };

  /** The buffered media, in ascending order. */
  get present(): readonly MediaSpan[] {
    return this.now.present;
  }

  /** Returns the media ahead of playback that the browser has thrown away since the last call. */
  takeLosses(currentTime: MediaTime): readonly MediaSpan[] {
    const { appended, before, memoryLimit, now, removed } = this;
    const { present } = now;
    // If the buffer couldn't be read, nothing is known to be lost.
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

  /**
   * Start of the first lost media between `time` and `limit`, which has to be fetched again; NaN if nothing was lost.
   */
  findLost(time: MediaTime, limit: MediaTime): MediaTime {
    const lost = this.now.lost.filter(({ end }) => end > time + TOLERANCE);
    const first = Math.min(...lost.map(({ start }) => Math.max(start, time)));
    return first < limit - TOLERANCE ? first : Number.NaN;
  }

  /** End of the media from `time` on that needn't be fetched again; NaN if none was ever appended at `time`. */
  getFetchedEnd(time: MediaTime): MediaTime {
    const end = this.track.appendedFormats.getEndAt(time);
    const lost = this.findLost(time, end);
    return Number.isNaN(lost) ? end : lost;
  }

  /**
   * Start of the hole at `time`, or of the next one if there is media at `time`. Infinity if everything up to the end
   * of the video is buffered.
   */
  findNextHole(time: MediaTime): MediaTime {
    let start = 0;
    for (const span of this.present) {
      if (span.start > time + TOLERANCE) return start;
      start = span.end;
    }
    return this.track.hasReachedEnd() ? Number.POSITIVE_INFINITY : start;
  }

  /**
   * Returns where playback goes on when it reaches `time`. That is `time` itself or, in a hole that stays empty, the
   * end of the hole. NaN if the media at `time` hasn't arrived yet.
   */
  findMedia(time: MediaTime): MediaTime {
    const next = this.present.find(({ end }) => end > time + TOLERANCE);
    if (!next) return this.track.hasReachedEnd() ? time : Number.NaN;
    if (next.start <= time) return time;
    // Checks the hole twice: from `time` on, and from its start on. If media starts much later than its index says,
    // only the second check notices that.
    const isForGood = [time, this.findNextHole(time)].some((from) => this.isEmptyForGood(from, next.start));
    return isForGood ? next.start : Number.NaN;
  }

  /**
   * The time up to which playback can go on from `time` if it jumps over holes; NaN if there is no media to begin with.
   */
  getPlayableEnd(time: MediaTime, spans = this.present): MediaTime {
    let playableEnd = Number.NaN;
    for (const { start, end } of spans) {
      const from = Number.isNaN(playableEnd) ? time : playableEnd;
      if (end <= from) continue;
      if (start > from && !this.isEmptyForGood(from, start)) break;
      playableEnd = end;
    }
    return playableEnd;
  }

  /** How many seconds playback can go on from `time` with the buffered media, and with what is being appended. */
  getSecondsAfter(time: MediaTime): number {
    const { appended, buffer, present } = this;
    // The buffer shows appended media only once it is done with it.
    const spans = buffer?.isUpdating() ? [...present, ...appended].sort((a, b) => a.start - b.start) : present;
    return this.getPlayableEnd(time, spans) - time || 0;
  }

  /** Whether all media from `time` to the end of the video is buffered, without a hole that begins after `time`. */
  isCompleteFrom(time: MediaTime): boolean {
    const isAllThere = Number.isNaN(this.findLost(time, Number.POSITIVE_INFINITY));
    return this.track.hasReachedEnd() && isAllThere && !this.present.some(({ start }) => start > time);
  }

  /** End of the last buffered media. */
  getFinalEnd(): MediaTime {
    return Math.max(0, ...this.present.map(({ end }) => end));
  }

  hasEnd(): boolean {
    const finalEnd = this.getFinalEnd();
    return finalEnd > 0 && this.now.lost.every(({ end }) => end <= finalEnd);
  }

  /**
   * Whether the hole between these times stays empty: every segment that the index lists there was appended, but left
   * no media. Only the index of a file has exact times. With any other index, a hole shorter than two segments also
   * stays empty if the track has gone on behind it.
   */
  private isEmptyForGood(from: MediaTime, to: MediaTime): boolean {
    const isAwaited = ({ start, end }: MediaSpan) => start < to - TOLERANCE && end > from + TOLERANCE;
    const { lost, overwritten } = this.now;
    if ([...lost, ...overwritten, ...this.appended].some(isAwaited)) return false;
    const { appendedFormats, representation } = this.track;
    const { index } = representation;
    const isShort = to - from < 2 * index.getDuration(index.getSegmentNumberAt(from));
    if (index instanceof SegmentListIndex && isShort && this.track.isBeyond(to)) return true;
    for (let time = from; time < to - TOLERANCE; ) {
      const indexed = index.getSegmentStartTime(index.getSegmentNumberAt(time));
      const end = indexed > time ? indexed : appendedFormats.getEndAt(time);
      // Nothing was appended at `time`. The hole may stay empty all the same: the media of its earlier segments may
      // start later than the index says, behind the hole.
      if (!(end > time)) return time > from + TOLERANCE && !appendedFormats.beginsBetween(time, to);
      time = end;
    }
    return true;
  }
}

function readSpans(ranges: TimeRanges): readonly MediaSpan[] {
  return Array.from({ length: ranges.length }, (_, i) => ({ start: ranges.start(i), end: ranges.end(i) }));
}
