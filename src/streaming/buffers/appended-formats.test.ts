/*
 * Checks that newer media hides older media in AppendedFormats, by appending segments of two
 * streams over each other and then looking up formats and boundaries.
 */
import { expect, test } from 'vitest';
import { makeChunk } from '../../media/test-bytes';
import { makeFileStream } from '../test-streams';
import { AppendedFormats } from './appended-formats';

test('the format at a time is the one that was appended there last', () => {
  const appended = new AppendedFormats();
  const [first, second] = [makeFileStream(), makeFileStream()];
  /** Each segment lasts 5 seconds. */
  const append = (stream: typeof first, ...segments: number[]) => {
    for (const n of segments) {
      const [info] = stream.buildRangeRequest(n, 180 + 1000 * n, 1000).fragments;
      appended.add(Object.assign(makeChunk(stream, new Uint8Array(1000)), { info }));
    }
  };
  append(first, 0, 1, 2, 3);
  append(second, 1, 2);
  append(first, 0);
  const names = new Map([
    [first.info, 'first'],
    [second.info, 'second'],
  ]);
  const times = [0, 4.9, 5, 14.9, 15, 25];
  // The first stream covers 0 to 20, the second replaces 5 to 15. At 25 nothing was appended, so
  // the newest stretch that began earlier counts.
  expect(times.map((time) => names.get(appended.getFormatAt(time)!))).toEqual([
    ...['first', 'first', 'second', 'second', 'first', 'first'],
  ]);
  expect([0, 5, 15, 20].map((time) => appended.getNextBoundary(time))).toEqual([5, 15, 20, Number.POSITIVE_INFINITY]);
});
