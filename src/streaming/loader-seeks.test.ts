/*
 * Runs LoaderSeeks.seek on real StreamTracks and checks at which byte fetching goes on, or whether
 * queued audio survives. What the platform holds and what a track has fetched are set up
 * separately: the fake buffer reports fixed time ranges, while recordAppended tells the track
 * about its own pieces.
 */
import { expect, test, vi } from 'vitest';
import { ByteRange } from '../media/segments/byte-range';
import { MediaChunk } from '../media/segments/media-chunk';
import type { MediaSourceBuffer } from '../media/source-buffers';
import { createTimeRanges } from '../media/time-ranges';
import { StreamTrack } from './buffers/stream-track';
import type { LoaderContext } from './loader-context';
import { LoaderPolicy } from './loader-policy';
import { LoaderSeeks } from './loader-seeks';
import type { RequestScheduler } from './requests/request-scheduler';
import { makeFileStream } from './test-streams';

/** The file's segments have 5 s and 1000 bytes each. The first one begins at byte 180. */
const stream = makeFileStream();
/**
 * Byte 180 gives segment number 0, and byte 2180 number 2.
 */
const makePiece = (from: number, to: number) => {
  const [piece] = stream.buildRangeRequest(Math.floor((from - 180) / 1000), from, to - from).fragments;
  return new MediaChunk(piece, new Uint8Array(to - from), new ByteRange(0, to - from - 1));
};

/**
 * Starts and ends pair up by index: [0, 10] and [4.95, 10.5] give 0 to 4.95 s and 10 to 10.5 s.
 */
function makeTrack(starts: number[], ends: number[]): StreamTrack & { buffer: MediaSourceBuffer } {
  const buffer = { getBuffered: () => createTimeRanges(starts, ends), isUpdating: () => false };
  const track = new StreamTrack(new LoaderPolicy(), stream, (timestamp) => timestamp);
  track.buffered.attach(buffer as unknown as MediaSourceBuffer);
  return Object.assign(track, { buffer: buffer as unknown as MediaSourceBuffer });
}

/**
 * The empty manifest makes this a seek in a file, with no live head to wait for. The promise can
 * be dropped, since LoaderSeeks does its work before returning it.
 */
function seek(target: number, videoTrack: StreamTrack, audioTrack: StreamTrack): void {
  const loader = {
    ...{ policy: new LoaderPolicy(), videoTrack, audioTrack, manifest: {} },
    getSourceBuffer: (track: ReturnType<typeof makeTrack>) => track.buffer,
    ...{ isDisposed: () => false, detachIfMediaSourceClosed() {}, pumpSoonTimer: { startTimerIfIdle() {} } },
    ...{ bandwidthEstimator: { arrivals: { restart() {} } }, formatSelector: { beginAnew() {} } },
  } as unknown as LoaderContext;
  new LoaderSeeks(loader, { updateFormatSelection: vi.fn() } as unknown as RequestScheduler).seek(target);
}

test.each([
  { state: 'a whole segment, which the index takes to be longer', appended: [[180, 1180]], end: 4.95, next: 1180 },
  {
    state: 'a segment without its last frames',
    appended: [
      [180, 1170],
      [2180, 2280],
    ],
    end: 4.95,
    next: 180,
  },
  { state: 'a part to which nothing else was appended since', appended: [[180, 780]], end: 3, next: 780 },
  { state: 'what the page had put there, and the track has never seen', appended: [], end: 12, next: 180 },
])('back at $state, the track goes on at byte $next', ({ appended, end, next }) => {
  const track = makeTrack([0, 10], [end, 10.5]);
  for (const [from, to] of appended) track.recordAppended(makePiece(from!, to!));
  // Before the seek, the track was at another place.
  track.setNextFragmentForTime(16);
  // As both video and audio, the track is sought twice, and the second pass must keep the position
  // chosen by the first.
  seek(1, track, track);
  const { range, offset, length } = track.nextFragment!;
  // If 600 of 1000 bytes were appended, the next fragment is that piece itself, and its end is 180
  // + 600 = 780.
  expect(range!.start + offset + length).toBe(next);
});

// Video has to be fetched from the start of its segment at 0 s, but audio is buffered only from
// 0.02 s. So audio must be sought to 3 s itself.
test('back in the buffered audio, what waits behind it stays, though the picture has to be fetched', () => {
  const audioTrack = makeTrack([0.02], [10]);
  // The track was here before, and has skipped the segment from 5 s on.
  audioTrack.recordAppended(makePiece(180, 1180));
  const waiting = makePiece(2180, 3180);
  audioTrack.processor.output = [waiting];
  audioTrack.nextFragment = waiting.info;
  seek(3, makeTrack([5], [10]), audioTrack);
  expect(audioTrack.processor.output).toEqual([waiting]);
});
