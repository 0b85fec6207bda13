/*
 * Runs `PictureReplacement.update()` on a `StreamTrack` and checks which segment is to be
 * requested next and which chunks stay queued. `playAt` fills the track with appended segments and
 * stubs the loader, scheduler and source buffer with fixed numbers, so that outcomes follow from
 * simple arithmetic. A test may then queue chunks or add a request before it calls `update`.
 */
import { expect, test } from 'vitest';
import { ByteRange } from '../../media/segments/byte-range';
import { MediaChunk } from '../../media/segments/media-chunk';
import type { MediaSourceBuffer } from '../../media/source-buffers';
import { createTimeRanges } from '../../media/time-ranges';
import { StreamTrack } from '../buffers/stream-track';
import type { LoaderContext } from '../loader-context';
import { LoaderPolicy } from '../loader-policy';
import type { RequestScheduler } from '../requests/request-scheduler';
import { RequestState, type SegmentRequest } from '../requests/segment-request';
import { makeFileStream } from '../test-streams';
import { PictureReplacement } from './picture-replacement';

const data = new Uint8Array(1000);

/**
 * Makes a video track with this many buffered seconds, in segments of 5. The first `goodSegments` of them have the chosen
 * format, the others a lower one.
 */
function playAt(currentTime: number, goodSegments = 0, arrivingRate = 1000, bufferedSeconds = 20, readahead = 60) {
  const policy = new LoaderPolicy();
  const [chosen, lower] = [makeFileStream(), makeFileStream()];
  Object.assign(lower.info, { byteRate: 100 });
  const track = new StreamTrack(policy, chosen, (timestamp) => timestamp);
  const getPiece = (stream: typeof chosen, number: number, bytes = 1000) =>
    stream.buildRangeRequest(number, 180 + 1000 * number, bytes).fragments[0];
  const queue = (stream: typeof chosen, number: number, bytes?: number) => {
    track.nextFragment = getPiece(stream, number, bytes);
    const chunk = new MediaChunk(track.nextFragment, data, new ByteRange(0, track.nextFragment.length - 1));
    track.processor.output.push(chunk);
    return chunk;
  };
  const buffer = { getBuffered: () => createTimeRanges([0], [bufferedSeconds]), isUpdating: () => false };
  track.buffered.attach(buffer as unknown as MediaSourceBuffer);
  for (let n = 0; n < bufferedSeconds / 5; n++) track.recordAppended(queue(n < goodSegments ? chosen : lower, n));
  // Appended chunks must leave the queue, as `getByteRateAt` prefers queued media to appended
  // media. `nextFragment` remains the last segment, at 15 if 20 s are buffered.
  track.processor.clearOutput();
  const loader = {
    policy,
    videoTrack: track,
    currentTime,
    formatSelector: { isCarriedBy: () => true },
    requestSizer: { playbackRate: 1, getCurrentByteRate: () => arrivingRate },
    bandwidthEstimator: { getDelayEstimate: () => 0.1 },
  };
  const scheduler = { getTrackReadaheadSeconds: () => readahead } as unknown as RequestScheduler;
  const replacement = new PictureReplacement(loader as unknown as LoaderContext, scheduler);
  return { track, chosen, lower, queue, update: () => replacement.update() };
}

// A segment takes 0.1 + 1000 / 1000 = 1.1 s to arrive, and 1 s counts as decoded, so it must start
// later than `currentTime` + 2.1. That is 3.1, 6.1 and 5.6 for the first three rows. In the last
// row, `nextFragment` stays at 15, where `playAt` left it.
test.each([
  ['the next segment, when it comes in time', 1, 0, 5],
  ['the one after it otherwise', 4, 0, 10],
  ['the one after it, too, if the browser has decoded the next one', 3.5, 0, 10],
  ['the first lower one', 1, 2, 10],
  ['nothing when all is as chosen', 1, 4, 15],
])('a better picture replaces %s', (_, currentTime, goodSegments, start) => {
  const { track, update } = playAt(currentTime, goodSegments);
  update();
  expect(track.nextFragment?.startTime).toBe(start);
});

test('a better segment whose last bytes are arriving is not requested again', () => {
  const { track, chosen, queue, update } = playAt(1);
  const { info } = queue(chosen, 1);
  track.processor.clearOutput();
  // This piece has the chosen format, so `getByteRateAt` finds nothing lower in segment 1, and the
  // search goes on to 10.
  const request = { state: RequestState.NearlyDone, info: { fragments: [info] }, timing: { bytesLoaded: 900 } };
  track.requests.push(request as unknown as SegmentRequest);
  update();
  expect(track.nextFragment?.startTime).toBe(10);
});

test('a lower segment that is queued behind the buffered ones stays', () => {
  const { track, lower, queue, update } = playAt(1, 2, 1000, 10);
  const chunk = queue(lower, 2);
  update();
  expect(track.processor.output).toEqual([chunk]);
});

// Media may end a little before the time in its index.
test.each([20, 9.99])(
  'with %s s buffered, what has come too late is forgotten: the lower picture plays',
  (bufferedSeconds) => {
    const { track, chosen, queue, update } = playAt(4.5, 0, 1000, bufferedSeconds);
    // The missing 600 bytes take 0.6 s, and 5 is less than 4.5 + 1 + 0.6 = 6.1, so `update` clears
    // the track. With 9.99 s buffered, the segment's end at 10 is still within the tolerance.
    queue(chosen, 1, 400);
    update();
    expect([track.processor.output, track.nextFragment?.startTime]).toEqual([[], 10]);
  },
);

test('a segment is kept where the page has appended media before the player had loaded', () => {
  const { track, chosen, queue, update } = playAt(4.5);
  // Without a recorded format, `isTooLate` finds no older media that could play instead, and
  // returns false.
  track.appendedFormats.clear();
  const chunk = queue(chosen, 1, 400);
  update();
  expect(track.processor.output).toEqual([chunk]);
});

test.each([
  [1, 'not a better picture that may come late', 10],
  [2, 'also if the one before it gets a better picture first', 5],
])('segment %s, which has been appended in part, gets its rest, %s', (n, _, start) => {
  const { track, lower, update } = playAt(1);
  const [segment] = lower.buildRangeRequest(n, 180 + 1000 * n, 1000).fragments;
  // `findStart` skips the segment of a waiting piece that has an offset, so n = 1 leads to 10.
  // With n = 2 it returns 5, and `clearWay` spares the later chunk.
  track.nextFragment = segment.sliceFragmentInfo(400, 600, true);
  const chunk = new MediaChunk(track.nextFragment, data, new ByteRange(0, 599));
  track.processor.output.push(chunk);
  update();
  expect([track.processor.output, track.nextFragment?.startTime]).toEqual([[chunk], start]);
});

test('media too far ahead to be appended holds up no better picture', () => {
  const { track, chosen, queue, update } = playAt(1, 0, 1000, 20, 8);
  // With 8 s of readahead from 1, the limit is 9. The chunk at 15 comes first and would block the
  // one at 5, so `dropDistantMedia` removes it.
  const [, better] = [3, 1].map((n) => queue(chosen, n));
  update();
  expect(track.processor.output[0] === better).toBe(true);
});

test('once the network has fallen off, nothing is begun that would be given up again, whatever was measured before', () => {
  // At 50 bytes per second a segment takes 20.1 s, so it would have to start after 22.1. The
  // stubbed `isCarriedBy` returns true, so only this check rejects the segments.
  const { track, update } = playAt(1, 0, 50);
  update();
  expect(track.nextFragment?.startTime).toBe(15);
});
