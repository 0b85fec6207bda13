/*
 * Runs the real loader against a server that answers 404 to everything, with fake timers driving
 * the retries. Most tests build a loader with `makeLoader`, initialize it, move time forward and
 * read the collected errors, each as a code and whether it was fatal. The others look at requests,
 * readahead limits, header flags and the mapping of media times. Time moves only when a test
 * advances it, so the order of steps within a test matters.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { FormatSet } from '../media/format-set';
import { ManifestLoadState, StreamManifest } from '../media/manifest/stream-manifest';
import { AudioInfo, MediaFormat, VideoInfo } from '../media/media-format';
import { createQualityConstraint, unconstrainedQualityConstraint } from '../media/quality-constraint';
import { ManifestlessRepresentation } from '../media/representations/manifestless';
import type { Representation } from '../media/representations/representation';
import { SegmentListRepresentation } from '../media/representations/segment-list';
import { SegmentBaseRepresentation } from '../media/representations/single-file';
import { ByteRange } from '../media/segments/byte-range';
import { SegmentRecord } from '../media/segments/segment-index';
import { testUrl } from '../media/test-bytes';
import { BandwidthEstimator, BandwidthEstimatorPolicy } from './bandwidth/bandwidth-estimator';
import type { AdCueSource } from './loader-context';
import { LoaderPolicy } from './loader-policy';
import { ReadaheadLimits } from './requests/readahead-limits';
import { StreamingLoader } from './streaming-loader';

/** A server that refuses all requests. */
class RefusingXhr {
  status = 0;
  response = new ArrayBuffer(0);
  onload = () => {};
  open() {}
  abort() {}
  getResponseHeader = () => null;
  /**
   * Answers after 10 ms through `onload`, as a real refusal would: an HTTP error is a completed
   * request. `abort()` doesn't stop the timer, so `onload` comes even after an abort.
   */
  send() {
    setTimeout(() => {
      this.status = 404;
      this.onload();
    }, 10);
  }
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('XMLHttpRequest', RefusingXhr);
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const makeFile = (info: MediaFormat) =>
  new SegmentBaseRepresentation(testUrl(), info, new ByteRange(0, 99), new ByteRange(100, 199), 10_000, 0);

function makeList(info: MediaFormat): SegmentListRepresentation {
  const list = new SegmentListRepresentation(testUrl(), info, '');
  list.update([new SegmentRecord(0, 0, 5, Number.NaN, 'sq/0')], false, 0);
  return list;
}

/**
 * Nothing is requested until a test calls `initialize`. The listeners are attached before that, so
 * errors from the very start are caught too. `policy` overrides single values of the default
 * policy.
 */
function makeLoader(
  policy: Partial<LoaderPolicy> = {},
  cues: AdCueSource | null = null,
  makeStream: (info: MediaFormat) => Representation = makeFile,
) {
  const video = new MediaFormat('137', 'video/mp4', { byteRate: 250_000, video: new VideoInfo(1920, 1080) });
  const audio = new MediaFormat('140', 'audio/mp4', { byteRate: 16_000, audio: new AudioInfo() });
  const manifest = new StreamManifest();
  for (const info of [video, audio]) manifest.addStream(makeStream(info));
  const loader = new StreamingLoader(
    new BandwidthEstimator(new BandwidthEstimatorPolicy()),
    Object.assign(new LoaderPolicy(), policy),
    manifest,
    new FormatSet([video], [audio]),
    cues,
  );
  const errors: [string, boolean][] = [];
  const diagnostics: string[] = [];
  loader.subscribe('error', ({ errorCode, fatal }) => errors.push([errorCode, fatal]));
  loader.subscribe('ctmp', (key, value) => diagnostics.push(`${key} ${value}`));
  return { loader, manifest, errors, diagnostics };
}

test('a host that refuses for good ends playback with an error, and soon', () => {
  const { loader, errors } = makeLoader();
  loader.initialize(0, unconstrainedQualityConstraint);
  vi.advanceTimersByTime(15_000);
  // The last refusal is reported as an ordinary error first, then the fatal one follows. Exactly
  // one fatal error may come, and the loader disposes itself with it.
  expect(errors.slice(-2)).toEqual([
    ['net.badstatus', false],
    ['net.retryexhausted', true],
  ]);
  expect(errors.filter(([, fatal]) => fatal)).toHaveLength(1);
  expect(loader.isDisposed()).toBe(true);
});

test('time in which the page stood still ends no playback', () => {
  const { loader, errors } = makeLoader();
  loader.initialize(0, unconstrainedQualityConstraint);
  vi.advanceTimersByTime(8000);
  const before = errors.length;
  // Taken before the spy replaces it; the mock would otherwise call itself without end.
  const { now } = performance;
  vi.spyOn(performance, 'now').mockImplementation(() => now.call(performance) + 60_000);
  // Both clocks jump by a minute while no timer runs, as when a device sleeps. The 3 seconds after
  // it let the retries go on.
  vi.setSystemTime(Date.now() + 60_000);
  vi.advanceTimersByTime(3000);
  // Errors must have come both before and after the jump. Without this check the next line would
  // also hold for a loader that had stopped asking.
  expect([before, errors.length - before]).not.toContain(0);
  expect(errors.filter(([, fatal]) => fatal)).toEqual([]);
});

/** Joins a live stream that is fetched by number, so many segments before its newest one. */
function joinLiveStream(segmentSeconds: number, segmentsBehind: number) {
  const makeStream = (info: MediaFormat) => new ManifestlessRepresentation(testUrl(), info, segmentSeconds);
  const { loader, manifest, errors } = makeLoader({}, null, makeStream);
  // The flags must be set before `initialize`, so that the loader starts out with a live manifest.
  Object.assign(manifest, { isLive: true, isDynamic: true, isManifestless: true });
  loader.initialize(0, unconstrainedQualityConstraint);
  loader.setLiveReadahead(segmentsBehind, 10, Number.NaN);
  loader.pumpLoader();
  return { loader, errors };
}

test('failures from before a broadcast has begun end no playback', () => {
  const { loader, errors } = joinLiveStream(5, 1);
  vi.advanceTimersByTime(1000);
  // The failures of the first second are a minute old when loading resumes, and the old and new
  // ones together must not count as a host that refuses for good.
  loader.pauseLoader(true);
  vi.advanceTimersByTime(60_000);
  const before = errors.length;
  loader.resume();
  vi.advanceTimersByTime(3000);
  expect([before, errors.length - before]).not.toContain(0);
  expect(errors.filter(([, fatal]) => fatal)).toEqual([]);
});

test('a live stream that has just begun has time to make its first segment, but not for ever', () => {
  const { errors } = joinLiveStream(10, 0);
  // The steps add up: no fatal error after 9.5 seconds, one by 19.5 seconds. With segments of 10
  // seconds, the first can't be complete at the earlier moment.
  const isOver = [9500, 10_000].map((ms) => {
    vi.advanceTimersByTime(ms);
    return errors.some(([, fatal]) => fatal);
  });
  expect(isOver).toEqual([false, true]);
});

test('a live manifest is refreshed as soon as the device is back online', () => {
  const { loader, manifest } = makeLoader();
  loader.initialize(0, unconstrainedQualityConstraint);
  // The spy keeps the refresh from loading anything. No time is advanced below, so the one call
  // must come from the `online` event and not from the 5-second schedule.
  const refresh = vi.spyOn(manifest, 'refreshManifest').mockReturnValue();
  manifest.minimumUpdatePeriodMs = 5000;
  manifest.scheduleManifestRefresh();
  window.dispatchEvent(new Event('online'));
  expect(refresh).toHaveBeenCalledOnce();
});

test.each([
  ['a file is read while it arrives', makeFile, true],
  ['a segment of a list only as a whole: its time is joined to the one before', makeList, false],
])('%s', (_, makeStream, isAwaited) => {
  const { loader } = makeLoader({}, null, makeStream);
  loader.initialize(0, unconstrainedQualityConstraint);
  loader.pumpLoader();
  // The array must match in length as well, so exactly one video request is expected.
  expect(loader.videoTrack.requests).toMatchObject([{ isAwaited }]);
});

test('a live manifest that is lost ends playback, even right after it was asked for', () => {
  const { loader, manifest, errors } = makeLoader();
  loader.initialize(0, unconstrainedQualityConstraint);
  // The fetch time is now, so a recent request must not delay the error. As no time passes, no
  // refused segment can add an error of its own.
  Object.assign(manifest, { isLive: true, loadState: ManifestLoadState.Failed, fetchTime: Date.now() });
  loader.pumpLoader();
  expect(errors).toEqual([['manifest.net.retryexhausted', true]]);
});

test.each([0, 30])('disposed at %i s, it leaves the headers to the next loader', async (startSeconds) => {
  const { loader, manifest } = makeLoader();
  loader.initialize(startSeconds, unconstrainedQualityConstraint);
  // The flags sit on the manifest's streams, which outlive the loader. If they stayed set after
  // disposal, the next loader would take the headers as already requested and wait for them in
  // vain.
  const wereRequested = () => manifest.getStreamList().map(({ headersRequested }) => headersRequested);
  expect(wereRequested()).toEqual([true, true]);
  loader.dispose();
  expect(wereRequested()).toEqual([false, false]);
  await expect(loader.seek(5)).rejects.toThrow();
});

describe('readahead', () => {
  const locked = createQualityConstraint('hd1080', 'hd1080', true, 'm');

  // At 250,000 bytes per second, 83.9 seconds are about 21 MB. A held quality gives three times
  // that, 251.7 seconds. The limit of 60 counts because it is below 83.9. Once paused, each case
  // drops to 1 second.
  test.each([
    ['by its buffer', {}, unconstrainedQualityConstraint, 83.9],
    ['at a quality that the viewer holds', {}, locked, 251.7],
    ['within a limit of seconds', { maxBufferSeconds: 60 }, unconstrainedQualityConstraint, 60],
  ])('%s', (_, policy, constraint, seconds) => {
    const { loader } = makeLoader(policy);
    loader.initialize(0, constraint);
    const limits = new ReadaheadLimits(loader);
    expect(limits.getTrackReadaheadSeconds(loader.videoTrack)).toBeCloseTo(seconds, 1);
    loader.pauseLoader();
    expect(limits.getTrackReadaheadSeconds(loader.videoTrack)).toBe(1);
  });

  test('is what a picture needs until it shows, and then grows, but not far beyond the next ad', () => {
    // The chapter at 1000 must be ignored: only the ad may hold the limit down.
    const cues = [
      { namespace: 'chapter', start: 1000 },
      { namespace: 'ad', start: 18_000 },
    ];
    const { loader, diagnostics } = makeLoader(
      { postInterruptReadaheadSeconds: 5 },
      { getCueRanges: () => cues, toMediaTime: Number },
    );
    loader.initialize(0, unconstrainedQualityConstraint);
    const limits = new ReadaheadLimits(loader);
    const getLimit = () => limits.getRequestLimit(loader.videoTrack);
    expect(getLimit()).toBe(1);
    // With one frame per second, the frames that a first picture needs span more time, so the
    // limit rises from 1 to 8.
    Object.assign(loader.videoTrack.representation.info.video!, { fps: 1 });
    expect(getLimit()).toBe(8);
    loader.onPictureShown();
    expect(getLimit()).toBe(15);
    vi.advanceTimersByTime(7000);
    // Once the picture shows, the limit grows by a second for each second that passes: 15 + 7 =
    // 22, still below the ad's bound.
    expect(getLimit()).toBe(22);
    vi.advanceTimersByTime(3000);
    // Growth alone would give 15 + 10 = 25. The ad at 18 seconds and the 5 seconds from the policy
    // hold it at 23. The single diagnostic shows that nothing was cut, or reported, before.
    expect([getLimit(), diagnostics]).toEqual([23, ['mrl ori.25;mod.23']]);
  });
});

test('media times that began long ago are moved near to 0', () => {
  const { loader } = makeLoader();
  const timestamps: number[] = [];
  loader.subscribe('timestamp', (timestamp) => timestamps.push(timestamp));
  // In seconds, 100,000 becomes 18,000, a shift of 82,000. The next call has 2 units per second:
  // 200,008 is 100,004 seconds, which becomes 18,004, or 36,008 units. The shift is kept for the
  // loader and announced once, with the original time in seconds.
  expect(loader.mapMediaTimestamp(100_000_000, 1000)).toBe(18_000_000);
  expect(loader.mapMediaTimestamp(200_008, 2)).toBe(36_008);
  expect(timestamps).toEqual([100_000]);
  expect(makeLoader().loader.mapMediaTimestamp(50, 1)).toBe(50);
});

test('a broadcast that begins its times anew goes on where it was, also for a second track and after seeks', () => {
  const { loader } = makeLoader();
  // Each row is a timestamp, a segment number and, where given, the time at which the segment is
  // expected. The calls share one loader, so later rows depend on earlier ones.
  const times = [
    [500, 5],
    [300, 6, 504],
    [300.01, 6, 504.01],
    [304, 7, 508],
    [500, 5],
    [304, 7],
    [304, -1],
  ].map(([timestamp, ...place]) => loader.mapMediaTimestamp(timestamp, 1, ...place));
  // Segment 6 starts at 300 but is expected at 504, so 204 is added from there on: 304 becomes
  // 508. The second track's 300.01 gets the same 204 and no further shift. Segment 5 lies before
  // the break and keeps 500. The last two rows have no expected time and use what was remembered,
  // the very last even with -1 as its number.
  expect(times).toEqual([500, 504, 504.01, 508, 500, 508, 508]);
});
