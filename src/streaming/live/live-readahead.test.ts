/*
 * Checks how many segments playback stays behind a live stream, and where it may enter a segment
 * that is still arriving. Both suites run on a frozen clock that moves only when a test sets it,
 * so sample ages and check intervals are exact. The readahead tests build their object through a
 * helper from experiment flags and video data, feed it positions or samples, and compare published
 * events and calls to a stub loader. The subsegment tests begin tracking first and then check
 * progress at two set times.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { LiveSegmentMetadata } from '../../media/segments/live-metadata';
import { BandwidthEstimator, BandwidthEstimatorPolicy } from '../bandwidth/bandwidth-estimator';
import { EwmaEstimator } from '../bandwidth/ewma-estimator';
import { LoaderPolicy } from '../loader-policy';
import type { StreamingVideoData } from '../streaming-host';
import { makeLiveStream, makeRequest } from '../test-streams';
import { LiveReadahead } from './live-readahead';
import { SubsegmentReadahead } from './subsegment-readahead';

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'], now: 1_000_000 });
});
afterEach(() => vi.useRealTimers());

/**
 * Without a `manifest` in the video data, a segment counts as 5 seconds, and the seekable range is
 * fixed at 0 to 100. The expected numbers below rest on both.
 */
function makeReadahead(flags: Record<string, number> = {}, video: Partial<StreamingVideoData> = {}) {
  const videoData = {
    liveChunkReadahead: Number.NaN,
    latencyClass: 'NORMAL',
    isLiveWithoutDvr: () => false,
    isManifestless: () => true,
    ...video,
  } as StreamingVideoData;
  const experiments = {
    // A flag that isn't given reads as 0, which keeps the default setting. The same record answers
    // `isEnabled`, so a value of 1 turns a switch on.
    getNumber: (name: string) => flags[name] ?? 0,
    isEnabled: (name: string) => !!flags[name],
    getString: () => '',
  };
  return new LiveReadahead(videoData, experiments, { getSeekableStart: () => 0, getSeekableEnd: () => 100 });
}

describe('LiveReadahead', () => {
  // The default is 3 segments, plus 1 for normal latency. The bounds are in seconds: 10 allows
  // floor(10 / 5) = 2 segments, and 22 demands ceil(22 / 5) = 5.
  test.each([
    ['the default', {}, {}, 4],
    ['what the server asks for', {}, { liveChunkReadahead: 1 }, 2],
    ['a low-latency stream', {}, { isLowLatencyLiveStream: true, latencyClass: 'LOW' as const }, 3],
    ['an upper bound', { html5_maximum_readahead_seconds: 10 }, {}, 2],
    ['a lower bound', { html5_minimum_readahead_seconds: 22 }, {}, 5],
    ['bounds that cross', { html5_minimum_readahead_seconds: 22, html5_maximum_readahead_seconds: 10 }, {}, 2],
  ])('starts with %s', (_, flags, video, segments) => {
    expect(makeReadahead(flags, video).readaheadSegments).toBe(segments);
  });

  test('staying within the live window is easier than coming back', () => {
    const readahead = makeReadahead();
    const shifts: boolean[] = [];
    readahead.subscribe('livestatusshift', (within) => shifts.push(within));
    // 100 - 4 segments * 5 seconds. Playback comes to count as live from 75 on, one segment behind
    // this edge, and stops only below 70, two segments behind it.
    expect(readahead.getPlayableLiveEdge()).toBe(80);
    for (const time of [74, 75, 70, 69, 74, 75]) readahead.updateLiveStatus(time);
    expect(shifts).toEqual([true, false, true]);
  });

  // Ratios are first multiplied by 0.9. For 0.5, the need is 1 / 0.45 - 1 = 1.22, doubled and
  // rounded down to 2, so the target is 3 + 2 = 5. For 2, it is 1 - 1.8 = -0.8, doubled and
  // rounded towards zero to -1, so the target is 2.
  test.each([
    [0.5, 4, [5, 5]],
    [2, 4, [3, 2, 2]],
  ])('loading at %f times the speed of playback leads from %i segments step by step', (ratio, start, steps) => {
    const readahead = makeReadahead({ html5_adaptive_readahead_enable_new_method: 1 });
    const loader = { setLiveReadahead: vi.fn() };
    // 50 samples are just enough for an adjustment. Only the 10 slowest are averaged, so the 40
    // fast ones must not affect the result.
    for (let i = 0; i < 50; i++) readahead.recordLoadingRatio(i < 10 ? ratio : 9);
    expect(readahead.readaheadSegments).toBe(start);
    for (const _ of steps) readahead.refreshLiveReadahead(loader);
    // The loader is told the number on every refresh, even when it hasn't changed, hence the
    // repeated last step.
    expect(loader.setLiveReadahead.mock.calls.map(([segments]) => segments)).toEqual(steps);
    // The samples are now 31 seconds old, beyond the 30 seconds for which they count, so too few
    // are left to adjust anything.
    vi.setSystemTime(1_031_000);
    expect(readahead.adjustAdaptiveReadahead()).toBe(false);
  });

  test('a healthy buffer brings a low-latency playback closer, an empty one takes it back', () => {
    const readahead = makeReadahead({}, { latencyClass: 'LOW' });
    const changes: number[] = [];
    readahead.subscribe('readaheadchange', (seconds) => changes.push(seconds));
    for (const samples of [
      [0, 0, 5, 5],
      [9, 9, 5, 0.5],
    ]) {
      // The first two samples of each round are ignored, because a change restarts the tick count.
      // The second round thus sees 5 and 0.5, and the 0.5 alone makes the buffer unhealthy.
      for (const seconds of samples) readahead.recordBufferSample(seconds);
      readahead.refreshLiveReadahead({ setLiveReadahead() {} });
    }
    // From 4 segments down to 3, then back to 4, at 5 seconds each.
    expect(changes).toEqual([15, 20]);
  });
});

describe('SubsegmentReadahead', () => {
  /**
   * Makes a `SubsegmentReadahead` that follows a segment. The segment starts at 50 s, and its first frame was made a
   * second ago.
   */
  function track(canServe = true) {
    const policy = Object.assign(new LoaderPolicy(), {
      subsegmentTargetBufferHealth: 0.5,
      subsegmentTimeoutSeconds: 2,
      subsegmentMinLoadSpeed: 1.5,
      subsegmentLoadSpeedCheckInterval: 0.5,
      subsegmentSeekLatencyFudge: 0.5,
    });
    const estimator = new BandwidthEstimator(new BandwidthEstimatorPolicy());
    const controller = new SubsegmentReadahead(policy, estimator, new EwmaEstimator(5), () => canServe);
    const reports: string[] = [];
    // Subscribed before tracking starts, so that no report is missed.
    controller.subscribe('ctmp', (_, details) => reports.push(details));
    controller.allowableDriftSeconds = 1;
    const info = makeLiveStream().buildSegmentRequest(25);
    info.fragments[0].startTime = 50;
    controller.startTracking(
      makeRequest(info, policy),
      { firstFrameTime: 999 } as LiveSegmentMetadata,
      info.fragments[0],
    );
    return { controller, reports };
  }

  test.each([
    ['a segment that comes too slowly is entered where it has arrived', 50.3, true, 50.3, 's'],
    ['not without anything buffered', Number.NaN, true, Number.NaN, 'n'],
    ['not before its start', 50, true, Number.NaN, 'y'],
    ['not where the loader has no data', 50.3, false, Number.NaN, 'ns'],
  ])('%s', (_, bufferedEnd, canServe, target, verdict) => {
    const { controller, reports } = track(canServe);
    // 0.4 seconds after tracking began, less than the check interval of 0.5, so there is no
    // verdict yet.
    vi.setSystemTime(1_000_400);
    expect(controller.checkSubsegmentProgress(bufferedEnd)).toBeNaN();
    vi.setSystemTime(1_000_500);
    // `toBe` compares with `Object.is`, so it also matches an expected NaN.
    expect(controller.checkSubsegmentProgress(bufferedEnd)).toBe(target);
    // Tracking ends with the verdict, whether or not a position was found, and exactly one report
    // is sent.
    expect(controller.isTracking()).toBe(false);
    expect(reports).toEqual([expect.stringContaining(`;ssr_r.${verdict};`)]);
  });
});
