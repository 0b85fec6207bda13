/*
 * Checks how followMedia sorts media that has gone from a buffer into overwritten, lost and thrown
 * away. Each case starts from the same earlier state, given as pairs of seconds. The pairs become
 * spans, each appended piece gets its segment from a grid of 5 seconds, and the three resulting
 * lists are turned back into pairs to compare them.
 */
import { expect, test } from 'vitest';
import { followMedia, type MediaSpan } from './media-changes';

type Span = [start: number, end: number];
const toSpans = (spans: readonly Span[]) => spans.map(([start, end]) => ({ start, end }));
const toPairs = (spans: readonly MediaSpan[]) => spans.map(({ start, end }) => [start, end]);

/**
 * Segments last 5 seconds. Before each case, 0 to 12 is buffered, and 12 to 15 is still expected from a new format.
 * Columns: buffered now, appended, then the expected `overwritten`, `lost` and `thrownAway`.
 */
test.each<[string, Span[], Span[], Span[], Span[], Span[]]>([
  ['what goes by itself was thrown away', [[0, 8]], [], [[12, 15]], [[8, 12]], [[8, 12]]],
  [
    'what goes with an append to its segment is overwritten',
    [
      [0, 6],
      [10, 12],
    ],
    [[5, 6]],
    [[6, 10]],
    [[12, 15]],
    [],
  ],
  ['the rest of a segment still follows', [[0, 13]], [[12, 13]], [[13, 15]], [], []],
  [
    'once another one is begun, it is lost',
    [
      [0, 12],
      [15, 16],
    ],
    [[15, 16]],
    [],
    [[12, 15]],
    [],
  ],
  ['what was appended again is not lost, even if it left a hole', [[0, 12]], [[10, 15]], [[12, 15]], [], []],
])('%s', (_, present, appended, overwritten, lost, thrownAway) => {
  const before = { present: toSpans([[0, 12]]), overwritten: toSpans([[12, 15]]), lost: [] };
  const pieces = toSpans(appended).map((piece) => {
    // A piece from 12 to 13 gets 5 * floor(12 / 5) = 10, so its segment is 10 to 15. A piece in
    // the table must not cross a multiple of 5.
    const start = 5 * Math.floor(piece.start / 5);
    return { ...piece, segment: { start, end: start + 5 }, endsSegment: false };
  });
  const changes = followMedia(before, toSpans(present), pieces);
  expect([changes.overwritten, changes.lost, changes.thrownAway].map(toPairs)).toEqual([overwritten, lost, thrownAway]);
});
