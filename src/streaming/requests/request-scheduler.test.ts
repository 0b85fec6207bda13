/*
 * Checks when sound may be requested while a video request is running, and how sound that seeks
 * have dropped returns to the queue. Real tracks, policy and format selector are joined to a
 * partial loader. Each test first puts `nextFragment`, requests and queued chunks in place, since
 * the scheduler reads them from the tracks when it is called.
 */
import { expect, test } from 'vitest';
import { FormatSet } from '../../media/format-set';
import { StreamManifest } from '../../media/manifest/stream-manifest';
import { MediaChunk } from '../../media/segments/media-chunk';
import { BandwidthEstimator, BandwidthEstimatorPolicy } from '../bandwidth/bandwidth-estimator';
import { StreamTrack } from '../buffers/stream-track';
import type { LoaderContext } from '../loader-context';
import { LoaderPolicy } from '../loader-policy';
import { FormatSelector } from '../quality/format-selector';
import { makeAudioStream, makeFileStream, makeRequest } from '../test-streams';
import { RequestScheduler } from './request-scheduler';
import { RequestSizer } from './request-sizer';

/**
 * `state` must contain `policy`. Parts built here replace members of the same name in `state`.
 */
function makeScheduler(state: Partial<LoaderContext>): RequestScheduler {
  const { policy } = state;
  const manifest = new StreamManifest();
  const bandwidthEstimator = new BandwidthEstimator(new BandwidthEstimatorPolicy());
  const requestSizer = new RequestSizer(bandwidthEstimator, policy!);
  const formatSelector = new FormatSelector(requestSizer, policy!, manifest, new FormatSet([], []));
  // `skipAvailableMedia` starts this timer when it queues dropped sound again.
  const pumpSoonTimer = { startTimerIfIdle() {} };
  const parts = { manifest, bandwidthEstimator, requestSizer, formatSelector, pumpSoonTimer };
  const loader = { ...state, ...parts, lastSeekTime: 0 };
  return new RequestScheduler({ ...loader, getSourceBuffer: () => null } as unknown as LoaderContext);
}

/** Both tracks have their first segment of 5 seconds. The next segment of the video is being fetched. */
test.each([
  ['waits for the picture', 3, false, false],
  ["doesn't when it is about to run dry", 4.5, false, true],
  ['waits before playback begins', 4.5, true, false],
])('sound %s', (_, currentTime, awaitsPicture, isDue) => {
  const policy = new LoaderPolicy();
  const [videoTrack, audioTrack] = [makeFileStream(), makeFileStream()].map((file) => {
    const track = new StreamTrack(policy, file, (time) => time);
    [track.nextFragment] = file.getContinuationRequest(file.getRequestForTime(0).fragments[0], 1000).fragments;
    return track;
  });
  // Continues from the old `nextFragment`, so this must be computed before that moves on.
  const next = videoTrack.representation.getContinuationRequest(videoTrack.nextFragment!, 1000)!;
  videoTrack.requests = [makeRequest(next, policy)];
  [videoTrack.nextFragment] = next.fragments;
  const scheduler = makeScheduler({ policy, videoTrack, audioTrack, currentTime, awaitsPicture });
  // The sound ends at 5 seconds. At 3, the limit for running dry is 3 + 1.5 = 4.5, so the video
  // request holds it back. At 4.5 the limit is 6, so it may go ahead, but not while the first
  // picture is awaited.
  expect(scheduler.canRequestNext(audioTrack, videoTrack)).toBe(isDue);
});

test('sound that a seek has dropped is appended from its segment’s start, and only the rest is fetched', () => {
  const policy = new LoaderPolicy();
  const file = makeAudioStream();
  const [videoTrack, audioTrack] = [makeFileStream(), file].map((stream) => new StreamTrack(policy, stream, Number));
  const scheduler = makeScheduler({ policy, videoTrack, audioTrack, currentTime: 0 });
  // The second segment was appended in part. Its rest and half of the third one wait for their picture.
  const { fragments } = file.buildRangeRequest(1, 1180, 1500);
  const [second, third] = fragments.map((piece) => new MediaChunk(piece, new Uint8Array(piece.length)));
  // The second segment has 1000 bytes from 1180 on: 400 are appended, 600 wait.
  const [appended, rest] = second.splitMediaChunk(400);
  audioTrack.recordAppended(appended);
  audioTrack.processor.output = [rest, third];
  // Two seeks follow one another, then playback comes back to the segment before.
  audioTrack.clearTrack();
  // Nothing is queued between the seeks, so what the first one dropped must outlast the second.
  audioTrack.clearTrack();
  // This segment ends at byte 1180, where the dropped sound begins.
  [audioTrack.nextFragment] = file.buildRangeRequest(0, 180, 1000).fragments;
  scheduler.skipAvailableMedia(audioTrack);
  const getInfo = ({ info }: MediaChunk) => info;
  expect(audioTrack.processor.output.map(getInfo)).toEqual([appended, rest, third].map(getInfo));
  // The queued sound ends at 1180 + 1500 = 2680, halfway through the third segment.
  expect(file.getContinuationRequest(audioTrack.nextFragment, 100).range!.start).toBe(2680);
});
