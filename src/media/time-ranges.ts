/** Ranges of time, in seconds. Null and undefined mean that nothing is buffered. */
type MaybeRanges = TimeRanges | null | undefined;

export function createTimeRanges(starts: readonly number[], ends: readonly number[]): TimeRanges {
  return { length: starts.length, start: (index) => starts[index], end: (index) => ends[index] };
}

/** Writes each range as "1.000-2.500,". The separator also stands after the last one. */
export function formatTimeRanges(ranges: MaybeRanges, separator = ','): string {
  let text = '';
  for (let i = 0; ranges && i < ranges.length; i++) {
    text += `${ranges.start(i).toFixed(3)}-${ranges.end(i).toFixed(3)}${separator}`;
  }
  return text;
}

/** Returns the index of the first range that includes the time, or -1 if there is none. Both ends belong to a range. */
export function findTimeRangeIndex(ranges: MaybeRanges, time: number): number {
  try {
    for (let i = 0; ranges && i < ranges.length; i++) {
      if (ranges.start(i) <= time && time <= ranges.end(i)) return i;
    }
  } catch {
    // Browsers throw if the buffer was removed from its media source. Such a buffer counts as empty.
  }
  return -1;
}

/** Returns the end of the range that includes the time. NaN if there is none. */
export function getRangeEndAt(ranges: MaybeRanges, time: number): number {
  const index = findTimeRangeIndex(ranges, time);
  return index < 0 ? NaN : ranges!.end(index);
}

/** Returns the end of the last range. NaN if there are no ranges. */
export function getLastRangeEnd(ranges: MaybeRanges): number {
  return ranges?.length ? ranges.end(ranges.length - 1) : NaN;
}

/** Returns the length of all ranges together. */
export function getTotalLength(ranges: MaybeRanges): number {
  let length = 0;
  for (let i = 0; ranges && i < ranges.length; i++) length += ranges.end(i) - ranges.start(i);
  return length;
}

export function getBufferedAhead(ranges: MaybeRanges, time: number): number {
  const end = getRangeEndAt(ranges, time);
  return end >= 0 ? end - time : 0;
}

/** Returns the part of the ranges between `from` and `to`. The new times count from `from`. */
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
