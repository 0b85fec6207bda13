/** All functions here take no ranges at all as none buffered: times are seconds. */
type MaybeRanges = TimeRanges | null | undefined;

export function createTimeRanges(starts: readonly number[], ends: readonly number[]): TimeRanges {
  return { length: starts.length, start: (index) => starts[index], end: (index) => ends[index] };
}

/** "1.000-2.500," for each range, the separator after the last one too. */
export function formatTimeRanges(ranges: MaybeRanges, separator = ','): string {
  let text = '';
  for (let i = 0; ranges && i < ranges.length; i++) {
    text += `${ranges.start(i).toFixed(3)}-${ranges.end(i).toFixed(3)}${separator}`;
  }
  return text;
}

/** Index of the first range that holds the time, both ends included; else -1. */
export function findTimeRangeIndex(ranges: MaybeRanges, time: number): number {
  try {
    for (let i = 0; ranges && i < ranges.length; i++) {
      if (ranges.start(i) <= time && time <= ranges.end(i)) return i;
    }
  } catch {
    // The platform refuses to read the ranges of a buffer that left its media source.
  }
  return -1;
}

/** NaN when no range holds the time. */
export function getRangeEndAt(ranges: MaybeRanges, time: number): number {
  const index = findTimeRangeIndex(ranges, time);
  return index < 0 ? NaN : ranges!.end(index);
}

/** NaN without ranges. */
export function getLastRangeEnd(ranges: MaybeRanges): number {
  return ranges?.length ? ranges.end(ranges.length - 1) : NaN;
}

export function getBufferedAhead(ranges: MaybeRanges, time: number): number {
  const end = getRangeEndAt(ranges, time);
  return end >= 0 ? end - time : 0;
}

/** The part of the ranges between `from` and `to`, on a time line that starts at `from`. */
export function clipTimeRanges(ranges: TimeRanges, from: number, to: number): TimeRanges {
  const starts: number[] = [];
  const ends: number[] = [];
  for (let i = 0; i < ranges.length; i++) {
    if (ranges.end(i) < from || ranges.start(i) > to) continue;
    starts.push(Math.max(from, ranges.start(i)) - from);
    ends.push(Math.min(to, ranges.end(i)) - from);
  }
  return createTimeRanges(starts, ends);
}
