import type { MediaTime } from '../../media/time-lines';

/** A stretch of media. */
export interface MediaSpan {
  readonly start: MediaTime;
  readonly end: MediaTime;
}

/** Seconds. Less isn't missed: browsers play over it, and the times of media and index differ that much. */
export const TOLERANCE = 0.05;

/** Where a piece of a segment lies is only estimated. */
export interface AppendedPiece extends MediaSpan {
  readonly segment: MediaSpan;
  readonly endsSegment: boolean;
}

/** What became of the media of a track. */
export interface MediaState {
  /** What the buffer holds, in ascending order. */
  readonly present: readonly MediaSpan[];
  /** What the browser forgot because its segment was begun anew, in another format: the rest of that is to follow. */
  readonly overwritten: readonly MediaSpan[];
  /** Otherwise no longer there, and not appended again. */
  readonly lost: readonly MediaSpan[];
}

export interface MediaChanges extends MediaState {
  /** What of the lost media the browser has thrown away since before. */
  readonly thrownAway: readonly MediaSpan[];
}

/** `present`: what the buffer holds now. `appended`: what was put there since before, in that order. */
export function followMedia(
  before: MediaState,
  present: readonly MediaSpan[],
  appended: readonly AppendedPiece[],
): MediaChanges {
  const segments = appended.map(({ segment }) => segment);
  const gone = subtract(before.present, present);
  const thrownAway = subtract(gone, segments);
  const overwritten = subtract([...before.overwritten, ...subtract(gone, thrownAway)], present);
  // Only of the last segment more will follow.
  const abandoned = segments.length ? subtract(overwritten, segments.slice(-1)) : [];
  const lost = join([...before.lost, ...abandoned, ...thrownAway]);
  return {
    present,
    overwritten: subtract(overwritten, abandoned),
    lost: subtract(lost, [...present, ...appended]),
    thrownAway,
  };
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
