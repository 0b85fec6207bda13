/*
 * Checks how BufferedMedia tells holes that stay empty from media that has to be fetched again. A
 * fake source buffer reports whatever ranges a test sets, while appends are recorded on a real
 * StreamTrack. Each takeLosses call compares the ranges with those of the call before, so a loss
 * shows only if the media was reported as buffered first, or if the browser is known to throw
 * media away.
 */
import { expect, test, vi } from 'vitest';
import type { MediaSourceBuffer } from '../../media/source-buffers';
import { makeChunk } from '../../media/test-bytes';
import { createTimeRanges } from '../../media/time-ranges';
import { LoaderPolicy } from '../loader-policy';
import { makeFileStream, makeLiveStream } from '../test-streams';
import { StreamTrack } from './stream-track';

/**
 * Makes a track with these segments, of 5 seconds and 1000 bytes each. Then its buffer contains the media in `ranges`,
 * one state after another.
 */
function makeTrack(time: number, segments: readonly number[], ...ranges: [start: number, end: number][][]) {
  const stream = makeFileStream();
  const track = new StreamTrack(new LoaderPolicy(), stream, (timestamp) => timestamp);
  let held: [number, number][] = [];
  const getBuffered = () =>
    createTimeRanges(
      held.map(([start]) => start),
      held.map(([, end]) => end),
    );
  track.buffered.attach({ getBuffered, isUpdating: () => false, remove() {} } as unknown as MediaSourceBuffer);
  const append = (n: number) => {
    const { fragments } = stream.buildRangeRequest(n, 180 + 1000 * n, 1000);
    [track.nextFragment] = fragments;
    track.recordAppended(Object.assign(makeChunk(stream, new Uint8Array(1000)), { info: fragments[0] }));
  };
  segments.forEach(append);
  const hold = (next: [number, number][]) => {
    held = next;
  };
  // The loop assigns to held itself, so getBuffered reports each state in turn, and takeLosses
  // makes it the basis for the next comparison.
  for (held of ranges) track.buffered.takeLosses(time);
  return Object.assign(track, { append, hold });
}

test.each<[string, number, number[], [number, number][][], number, number]>([
  [
    'a hole that was appended is gone over',
    5,
    [0, 1, 2],
    [
      [
        [0, 5],
        [5.5, 15],
      ],
    ],
    5.5,
    Number.NaN,
  ],
  ['a late beginning, too', 0, [0, 1], [[[1.4, 10]]], 1.4, Number.NaN],
  [
    'so is what lies further on than the index says',
    5,
    [0, 1, 2],
    [
      [
        [0, 5],
        [30, 40],
      ],
    ],
    30,
    Number.NaN,
  ],
  [
    'where nothing was fetched yet, playback waits',
    5,
    [0, 3],
    [
      [
        [0, 5],
        [15, 20],
      ],
    ],
    Number.NaN,
    Number.NaN,
  ],
  [
    'what the browser threw away is fetched again',
    5,
    [0, 1, 2],
    [
      [[0, 15]],
      [
        [0, 5],
        [8, 15],
      ],
    ],
    Number.NaN,
    5,
  ],
  ['so is all of it', 7, [0, 1, 2], [[[0, 15]], []], Number.NaN, 7],
])('%s', (_, time, segments, ranges, next, lost) => {
  const { buffered } = makeTrack(time, segments, ...ranges);
  // A number from findMedia means that playback may jump there, NaN that it has to wait. In the
  // third row, the appended segments end at 15 and none begins before 30, so the hole is final.
  expect([buffered.findMedia(time), buffered.findLost(time, 15)]).toEqual([next, lost]);
});

test('the rest of a segment that is begun anew is awaited, but not lost', () => {
  const held: [number, number][][] = [
    [[0, 15]],
    [
      [0, 5.8],
      [10, 15],
    ],
  ];
  const track = makeTrack(5, [0, 1, 2], held[0]);
  const stream = makeFileStream();
  const [info] = stream.buildRangeRequest(1, 1580, 100).fragments;
  track.recordAppended(Object.assign(makeChunk(stream, new Uint8Array(100)), { info }));
  track.hold(held[1]);
  // The new piece has only 100 of the segment's 1000 bytes. The gap after 5.8 is therefore still
  // to be filled: findMedia gives NaN instead of jumping to 10.
  expect([track.buffered.takeLosses(5), track.buffered.findLost(5, 8), track.buffered.findMedia(6)]).toEqual([
    ...[[], Number.NaN, Number.NaN],
  ]);
});

test.each([
  ['only the next segment, if a frame less is left of the one before', 9.96, 2],
  ['both, if more is gone', 9.9, 1],
])('of lost media is fetched again: %s', (_, end, expected) => {
  const lost: [number, number][] = [
    [0, end],
    [15, 20],
  ];
  const track = makeTrack(8, [0, 1, 2, 3], [[0, 20]], lost);
  // Segment 1 lasts from 5 to 10. With 0.04 seconds of it missing, fetching resumes at segment 2;
  // with 0.1 missing, at segment 1.
  track.returnToLostMedia(8);
  expect(track.nextFragment?.sequenceNumber).toBe(expected);
});

test('what a browser short of memory lacks right after a seek was thrown away, too, and is no hole', () => {
  const track = makeTrack(10, [0], [[0, 5]], []);
  [2, 3].forEach(track.append);
  track.hold([[15, 20]]);
  // The empty state in makeTrack marked this browser as one that empties its buffer. That is why
  // segment 2, missing from 10 to 15 right after its append, counts as lost.
  track.buffered.takeLosses(10);
  expect([track.buffered.findMedia(10), track.buffered.findLost(10, 15)]).toEqual([Number.NaN, 10]);
});

test('what goes along with removed media has to come again, but is no sign of a browser short of memory', () => {
  const track = makeTrack(2, [0, 1, 2], [[0, 15]]);
  // The buffered span reaches to 15, so everything from 5 to 15 is noted as removed. The missing
  // 10 to 12 is then no sign of scarce memory, yet findLost still reports it.
  track.buffered.remove(5, 10);
  track.hold([
    [0, 5],
    [12, 15],
  ]);
  expect([track.buffered.takeLosses(2), track.buffered.memoryLimit.isKnown()]).toEqual([[], false]);
  expect([track.buffered.findLost(2, 15), track.buffered.findLost(10, 15)]).toEqual([5, 10]);
});

test('a live segment that begins later than listed is no loss, even in a browser short of memory', () => {
  const track = makeTrack(0, [0], [[0, 5]], []);
  const stream = makeLiveStream();
  const [info] = stream.buildSegmentRequest(2).fragments;
  info.copyFragmentTiming({ sequenceNumber: 2, startTime: 10, duration: 5 });
  // Stands for times read from the data: 11 to 16, where the list said 10 to 15. If the listed
  // start counted, 10 to 11 would seem lost.
  vi.spyOn(track.appendedFormats, 'add').mockReturnValue({ start: 11, end: 16 });
  track.recordAppended(Object.assign(makeChunk(stream, new Uint8Array(1000)), { info }));
  track.hold([[11, 16]]);
  expect([track.buffered.takeLosses(10), track.buffered.findLost(10, 16)]).toEqual([[], Number.NaN]);
});

test('a browser that throws played media away keeps nobody busy, however long a live stream lasts', () => {
  const track = makeTrack(0, [0], [[0, 100]]);
  const start = performance.now();
  for (let time = 5; time < 100_000; time += 5) {
    track.hold([[time, time + 100]]);
    // Each round drops 5 seconds that ended 50 seconds before the current time. They are no losses
    // ahead of playback, but findLost still knows them.
    track.buffered.takeLosses(time + 50);
  }
  expect(track.buffered.findLost(0, 100)).toBe(0);
  // If the pieces weren't joined, this would take a minute.
  expect(performance.now() - start).toBeLessThan(5000);
});
