import { AFTER_MEDIA_END, type CueRange, compareCueRanges, MEDIA_END } from './cue-range';

/** The cue ranges of one player, always sorted by their start. */
export class CueRangeList {
  readonly ranges: CueRange[] = [];

  /** Adds ranges, and sorts the list again. Ignores ranges that are in the list already. */
  add(added: readonly CueRange[]): void {
    const known = new Set(this.ranges);
    for (const range of added) {
      if (known.has(range)) continue;
      known.add(range);
      this.ranges.push(range);
    }
    this.ranges.sort(compareCueRanges);
  }

  /**
   * Removes all these ranges in one pass, which is fast even for the captions of a long video: tens of thousands of
   * ranges.
   */
  remove(removed: ReadonlySet<unknown>): void {
    let count = 0;
    for (const range of this.ranges) if (!removed.has(range)) this.ranges[count++] = range;
    this.ranges.length = count;
  }

  clear(): void {
    this.ranges.length = 0;
  }

  getRangesAt(time: number): CueRange[] {
    return this.ranges.slice(0, this.getIndexAfter(time)).filter((range) => range.contains(time));
  }

  /**
   * Returns the ranges from `firstIndex` on that playback has reached by now. Includes ranges that have ended already.
   */
  getRangesReached(firstIndex: number, now: number): CueRange[] {
    return this.ranges
      .slice(firstIndex, this.getIndexAfter(now))
      .filter((range) => range.end <= now || range.contains(now));
  }

  /** Returns the ranges that are entered when playback ends. */
  getRangesAtEnd(): CueRange[] {
    return [...this.getRangesAt(MEDIA_END), ...this.ranges.slice(this.getIndexAfter(MEDIA_END))];
  }

  /** Returns the index of the first range that starts later than `time`. */
  getIndexAfter(time: number): number {
    let low = 0;
    let high = this.ranges.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (this.ranges[middle].start > time) high = middle;
      else low = middle + 1;
    }
    return low;
  }
}

/** Whether playback leaves the range when the video ends. */
export function endsWithPlayback(range: CueRange): boolean {
  return range.end < AFTER_MEDIA_END && !range.contains(MEDIA_END);
}

/** Returns the next time after `time` at which a range begins or ends, or NaN if there is none. */
export function findNextCueRangeBoundary(ranges: readonly CueRange[], time: number): number {
  let boundary = Number.POSITIVE_INFINITY;
  for (const range of ranges) {
    if (range.start > time) {
      boundary = Math.min(boundary, range.start);
      break;
    }
    // A range without length ends at its start, so it has no later boundary.
    if (range.contains(time) && range.end > time) boundary = Math.min(boundary, range.end);
  }
  return boundary < Number.POSITIVE_INFINITY ? boundary : Number.NaN;
}
