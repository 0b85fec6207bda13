import type { MediaTime } from '../../media/time-lines';

/** A part of the media, from one time to another. */
export interface MediaSpan {
  readonly start: MediaTime;
  readonly end: MediaTime;
}

/** In seconds. Shorter gaps don't count: browsers play over them, and the index may be wrong by as much. */
export const TOLERANCE = 0.05;

/** A piece of a segment that was appended. Its start and end are only estimated. */
export interface AppendedPiece extends MediaSpan {
  readonly segment: MediaSpan;
  readonly endsSegment: boolean;
}

/** Which media of a track is buffered, and which was buffered but has gone. */
export interface MediaState {
  /** The buffered media, in ascending order. */
  readonly present: readonly MediaSpan[];
  /**
   * Media that the browser removed when another format began to replace its segment. The rest of the new format is
   * still expected there.
   */
  readonly overwritten: readonly MediaSpan[];
  /**
   * Media that was buffered but has gone, except for the `overwritten` media. Media that was appended again doesn't
   * count.
   */
  readonly lost: readonly MediaSpan[];
}

export interface MediaChanges extends MediaState {
  /** The part of `lost` that the browser has thrown away since the last state. */
  readonly thrownAway: readonly MediaSpan[];
}

/**
 * Returns the new state of a track. `present`: what the buffer contains now. `appended`: what was appended since
 * `before`.
 */
export function followMedia(
  before: MediaState,
  present: readonly MediaSpan[],
  appended: readonly AppendedPiece[],
): MediaChanges {
  const segments = appended.map(({ segment }) => segment);
  const gone = subtract(before.present, present);
  const thrownAway = subtract(gone, segments);
  const overwritten = subtract([...before.overwritten, ...subtract(gone, thrownAway)], present);
  // Only the last appended segment can still get more data. What is missing in all others counts as lost.
  const abandoned = segments.length ? subtract(overwritten, segments.slice(-1)) : [];
  const lost = join([...before.lost, ...abandoned, ...thrownAway]);
  return {
    present,
    overwritten: subtract(overwritten, abandoned),
    lost: subtract(lost, [...present, ...appended]),
    thrownAway,
  };
}

/**
 * Joins spans that touch each other. Browsers throw played media away piece by piece: after a day of a live stream
 * there would be thousands of spans.
 */
function join(spans: readonly MediaSpan[]): readonly MediaSpan[] {
  const joined: MediaSpan[] = [];
  for (const { start, end } of spans) {
    const last = joined[joined.length - 1];
    if (last?.end === start) joined[joined.length - 1] = { start: last.start, end };
    else joined.push({ start, end });
  }
  return joined;
}

/** Returns the parts of `spans` that `others` don't cover. */
export function subtract(spans: readonly MediaSpan[], others: readonly MediaSpan[]): readonly MediaSpan[] {
  let left = spans;
  for (const { start, end } of others) {
    if (!left.length) break;
    const before = left.map((span) => ({ start: span.start, end: Math.min(span.end, start) }));
    const behind = left.map((span) => ({ start: Math.max(span.start, end), end: span.end }));
    left = [...before, ...behind].filter((span) => span.end - span.start > TOLERANCE);
  }
  return left;
}
