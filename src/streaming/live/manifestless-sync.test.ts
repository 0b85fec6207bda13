/*
 * Checks where playback ends up when a live stream without a segment list learns a segment's real
 * time only as its media arrives. The tests seek a loader that is made afresh for each of them
 * and, except in the one about a hole, publish `segmentinfo` on the video processor in place of
 * received media. That event lists the segment for both tracks and may queue a corrective seek.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FormatSet } from '../../media/format-set';
import { StreamManifest } from '../../media/manifest/stream-manifest';
import { AudioInfo, MediaFormat, VideoInfo } from '../../media/media-format';
import type { MediaSourceWrapper } from '../../media/media-source';
import { unconstrainedQualityConstraint } from '../../media/quality-constraint';
import { ManifestlessRepresentation } from '../../media/representations/manifestless';
import { SegmentRecord } from '../../media/segments/segment-index';
import { testUrl } from '../../media/test-bytes';
import { createTimeRanges } from '../../media/time-ranges';
import { BandwidthEstimator, BandwidthEstimatorPolicy } from '../bandwidth/bandwidth-estimator';
import { LoaderPolicy } from '../loader-policy';
import { StreamingLoader } from '../streaming-loader';

const SEGMENT_SECONDS = 4;

/** Makes a loader that has found the live head at 40 s, and has buffered from there to 60 s. */
function makeLiveLoader(): StreamingLoader {
  const video = new MediaFormat('137', 'video/mp4', { byteRate: 250_000, video: new VideoInfo(1920, 1080) });
  const audio = new MediaFormat('140', 'audio/mp4', { byteRate: 16_000, audio: new AudioInfo() });
  const manifest = Object.assign(new StreamManifest(), { isLive: true, isDynamic: true, isManifestless: true });
  for (const info of [video, audio]) {
    manifest.addStream(new ManifestlessRepresentation(testUrl(), info, SEGMENT_SECONDS, true));
    // The only listed segment. Counting back from it in steps of 4 seconds, number 5 is expected
    // at 40 - 5 * 4 = 20 s.
    manifest.addSegmentToStreams(new SegmentRecord(10, 40, SEGMENT_SECONDS, 0, 'sq/10'), !!info.video);
  }
  const loader = new StreamingLoader(
    new BandwidthEstimator(new BandwidthEstimatorPolicy()),
    Object.assign(new LoaderPolicy(), { manifestlessSynchronized: true }),
    manifest,
    new FormatSet([video], [audio]),
  );
  loader.initialize(0, unconstrainedQualityConstraint, true);
  for (const track of [loader.videoTrack, loader.audioTrack]) {
    // A corrective seek is dropped while either track's number is still -1.
    Object.assign(track, { headPending: false, headSequenceNumber: 10 });
  }
  const buffer = { getBuffered: () => createTimeRanges([40], [60]), removeEventListener: () => {} };
  const source = { isMediaSourceClosed: () => false, videoBuffer: buffer, audioBuffer: buffer };
  loader.mediaSource = source as unknown as MediaSourceWrapper;
  // Left cleared, so a corrective seek can follow only if a test's own seek, or the test itself,
  // sets this again.
  loader.syncSeekPending = false;
  return loader;
}

let loader: StreamingLoader;

beforeEach(() => {
  vi.useFakeTimers();
  loader = makeLiveLoader();
});
afterEach(() => {
  loader.dispose();
  vi.useRealTimers();
});

// Each row gives the seek targets, the number and start of the segment that then arrives, and the
// corrective seeks expected. With a start of 20, the position 21 lies within 20 to 24 and stays.
// With 22 it lies before the segment, so playback moves to 22 plus the margin of 0.1.
test.each([
  ['stays in what is buffered', [50], 15, 60, []],
  ['stays there also after one into media that was never seen', [21, 50], 15, 60, []],
  ['stays where new media was expected', [21], 5, 20, []],
  ['moves to where new media really starts', [21], 5, 22, [22.1]],
])('a seek %s', async (_, targets, sequenceNumber, startTime, moves) => {
  const required: number[] = [];
  loader.subscribe('seekplayerrequired', (time) => required.push(time));
  for (const target of targets) await loader.seek(target);
  const segment = new SegmentRecord(sequenceNumber, startTime, SEGMENT_SECONDS, 0, `sq/${sequenceNumber}`);
  loader.videoTrack.processor.publish('segmentinfo', segment);
  // The corrective seek is decided in a promise callback, which has to run before the result is
  // compared.
  await Promise.resolve();
  expect(required).toEqual(moves);
});

test('the seek to the first segments, whose time was unknown, fetches none of them again', async () => {
  const tracks = [loader.videoTrack, loader.audioTrack];
  for (const track of tracks) {
    const [first] = track.representation.getRequestForTime(Number.POSITIVE_INFINITY).fragments;
    track.lastAppended = Object.assign(first, { sequenceNumber: 12 });
    [track.nextFragment] = track.representation.getNextRequest(first)!.fragments;
  }
  const requested = tracks.map(({ nextFragment }) => nextFragment);
  // Number 12 was requested before its time was known. The pending seek makes the loader copy the
  // real start, 48 s, into `lastAppended`, so that the seek to 48.1 recognises it and leaves
  // `nextFragment` alone.
  loader.syncSeekPending = true;
  loader.videoTrack.processor.publish('segmentinfo', new SegmentRecord(12, 48, SEGMENT_SECONDS, 0, 'sq/12'));
  await Promise.resolve();
  await loader.seek(48.1);
  expect(tracks.map(({ nextFragment }) => nextFragment)).toEqual(requested);
});

test('the sound follows the picture to where new media really starts', async () => {
  await loader.seek(21);
  const segment = new SegmentRecord(5, 35, SEGMENT_SECONDS, 0, 'sq/5');
  loader.videoTrack.processor.publish('segmentinfo', segment);
  await loader.seek(35.1);
  // Only the video reported number 5, but it is listed for audio too. By 4-second steps back from
  // number 10, 35.1 s would belong to number 8 instead.
  expect(loader.audioTrack.nextFragment?.sequenceNumber).toBe(5);
});

// Number 8 ends at 36 s and number 9 has duration 0 at 40 s, so 38 s lies in the hole between
// them. The seek to 21 leaves a corrective seek pending, and the one to 38 must clear it.
test('a seek into a segment that was never made leaves the element to be taken over the hole', async () => {
  for (const [n, start, seconds] of [
    [8, 32, SEGMENT_SECONDS],
    [9, 40, 0],
  ]) {
    for (const isVideo of [true, false]) {
      loader.manifest.addSegmentToStreams(new SegmentRecord(n, start, seconds, 0, `sq/${n}`), isVideo);
    }
  }
  await loader.seek(21);
  await loader.seek(38);
  expect([loader.currentTime, loader.syncSeekPending]).toEqual([38, false]);
});
