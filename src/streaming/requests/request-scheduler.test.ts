import { expect, test } from 'vitest';
import { FormatSet } from '../../media/format-set';
import { StreamManifest } from '../../media/manifest/stream-manifest';
import { BandwidthEstimator, BandwidthEstimatorPolicy } from '../bandwidth/bandwidth-estimator';
import { StreamTrack } from '../buffers/stream-track';
import type { LoaderContext } from '../loader-context';
import { LoaderPolicy } from '../loader-policy';
import { FormatSelector } from '../quality/format-selector';
import { makeFileStream, makeRequest } from '../test-streams';
import { RequestScheduler } from './request-scheduler';
import { RequestSizer } from './request-sizer';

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
  const next = videoTrack.representation.getContinuationRequest(videoTrack.nextFragment!, 1000)!;
  videoTrack.requests = [makeRequest(next, policy)];
  [videoTrack.nextFragment] = next.fragments;
  const manifest = new StreamManifest();
  const bandwidthEstimator = new BandwidthEstimator(new BandwidthEstimatorPolicy());
  const sizer = new RequestSizer(bandwidthEstimator, policy);
  const formatSelector = new FormatSelector(sizer, policy, manifest, new FormatSet([], []));
  const loader = {
    policy,
    manifest,
    bandwidthEstimator,
    formatSelector,
    videoTrack,
    audioTrack,
    currentTime,
    awaitsPicture,
    lastSeekTime: 0,
    getSourceBuffer: () => null,
  };
  const scheduler = new RequestScheduler(loader as unknown as LoaderContext);
  expect(scheduler.canRequestNext(audioTrack, videoTrack)).toBe(isDue);
});
