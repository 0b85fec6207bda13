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
  const policy = new LoaderPolicy();
  const stream = makeFileStream();
  const track = new StreamTrack(policy, stream, (timestamp) => timestamp);
  const buffer = {
    getBuffered: () => createTimeRanges([0, 10], [end, 10.5]),
    isUpdating: () => false,
  } as unknown as MediaSourceBuffer;
  track.buffered.attach(buffer);
  for (const [from, to] of appended) {
    const [piece] = stream.buildRangeRequest(Math.floor((from - 180) / 1000), from, to - from).fragments;
    track.recordAppended(new MediaChunk(piece, new Uint8Array(to - from), new ByteRange(0, to - from - 1)));
  }
  const loader = {
    ...{ policy, videoTrack: track, audioTrack: track, manifest: {}, getSourceBuffer: () => buffer },
    ...{ isDisposed: () => false, detachIfMediaSourceClosed() {}, pumpSoonTimer: { startTimerIfIdle() {} } },
    bandwidthEstimator: { arrivals: { restart() {} } },
  } as unknown as LoaderContext;
  const seeks = new LoaderSeeks(loader, { updateFormatSelection: vi.fn() } as unknown as RequestScheduler);
  // Before the seek, the track was at another place.
  track.setNextFragmentForTime(16);
  seeks.seek(1);
  const { range, offset, length } = track.nextFragment!;
  expect(range!.start + offset + length).toBe(next);
});
