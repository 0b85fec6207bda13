/*
 * Checks how a live playback measures its latency, stays at the live head or keeps its place
 * behind it. The clock stands still at `NOW`, so times of arrival and latencies come out as exact
 * numbers. `startLive` brings a test player to 80 seconds, the playable edge of a stream of 100,
 * and stores it in `made` for the cleanup. From there the tests move the element, the window or
 * the clock, and read where the player ends up.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { StreamManifest } from '../../media/manifest/stream-manifest';
import { SegmentRecord } from '../../media/segments/segment-index';
import { SegmentListIndex } from '../../media/segments/segment-list-index';
import { createTimeRanges } from '../../media/time-ranges';
import type { StreamingLoader } from '../../streaming/streaming-loader';
import { LiveLatencySampler } from './live-latency-sampler';
import { makeTestPlayer, type TestPlayer } from './test-player';

const NOW = 1_600_000_000;

let made: TestPlayer;

beforeEach(() => {
  vi.useFakeTimers({ now: 1000 * NOW });
});
afterEach(() => {
  // The latency test makes no player, so `made` may still be undefined here.
  made?.player.dispose();
  vi.useRealTimers();
});

test('latency is measured once for each segment whose time of arrival is known', () => {
  const sampler = new LiveLatencySampler();
  const index = new SegmentListIndex();
  // Three segments of 5 seconds, which begin at 0, 5 and 10. The middle one has 0 as its time of
  // arrival, which counts as unknown.
  index.segments = [NOW - 20, 0, NOW - 12].map((time, n) => new SegmentRecord(n, 5 * n, 5, time, ''));
  sampler.update(1, 2);
  expect(sampler.samples.drain()).toEqual([]);
  sampler.segmentIndex = index;
  // With a clock offset of 2, time 1 gives 20 - 2 = 18, and 4 lies in the same segment and adds
  // nothing. 6 has no time of arrival, 11 gives 12 - 2 = 10, and 99 lies outside the segments.
  for (const time of [1, 4, 6, 11, 99]) sampler.update(time, 2);
  expect(sampler.samples.drain()).toEqual([18, 10]);
});

describe('a live playback', () => {
  /** Plays a live stream of 100 seconds. Its playable edge is four segments of 5 seconds before its head. */
  function startLive(flags?: string, args?: Record<string, unknown>): TestPlayer {
    made = makeTestPlayer(flags, { live_playback: '1', ...args });
    const { player, page } = made;
    player.playback.playVideo();
    const all = createTimeRanges([0], [100]);
    page.raise('loadedmetadata', { readyState: 4, duration: Number.POSITIVE_INFINITY, seekable: all, currentTime: 79 });
    page.raise('playing');
    page.playOn(80);
    return made;
  }

  test('that falls behind returns to the head, and gets there before it jumps again', () => {
    const { player, page } = startLive();
    expect([player.live.isAtLiveHead(), page.video.currentTime]).toEqual([true, 80]);
    page.playOn(50);
    expect([player.live.isAtLiveHead(), page.video.currentTime]).toEqual([true, 100]);
    // The head moves to 200 while the jump to 100 is still under way. `keepInWindow` holds back
    // the next jump until `seeking` is false.
    page.set({ seeking: true, seekable: createTimeRanges([0], [200]) });
    player.progress.syncProgress();
    expect(page.video.currentTime).toBe(100);
    page.set({ seeking: false });
    player.progress.syncProgress();
    expect(page.video.currentTime).toBe(200);
  });

  test('returns to the head when the browser seeks past it', () => {
    const { page } = startLive('', { hlsdvr: '1' });
    page.raise('seeking', { currentTime: 2500 });
    expect(page.video.currentTime).toBe(100);
  });

  test('goes on with what is there when the window has moved over it, and enters the window where nothing is', () => {
    const { player, page } = startLive('', { hlsdvr: '1' });
    const start = vi.spyOn(player.videoData, 'getSeekableStart').mockReturnValue(41);
    page.set({ buffered: createTimeRanges([20], [50]) });
    // 10 seconds are buffered from 40 on. They reach 50, past the window's start at 41, so
    // playback stays.
    page.playOn(40);
    expect(page.video.currentTime).toBe(40);
    start.mockReturnValue(51);
    // The loader may notice before the player that the stream no longer contains the viewer's position.
    player.live.goOnAt(Number.POSITIVE_INFINITY);
    // The window's start at 51 plus the margin of 10, which is still before the playable edge at
    // 80.
    expect(page.video.currentTime).toBe(61);
    // This time the progress update finds the loss by itself: the buffer ends at 50, before 51.
    page.playOn(40);
    expect(page.video.currentTime).toBe(61);
  });

  test('keeps its place when the stream is loaded again with other times', () => {
    const { player, page } = startLive('', { hlsdvr: '1' });
    const { live, videoData } = player;
    const manifest = new StreamManifest();
    const findClock = vi.spyOn(manifest, 'getIngestionTimeAt').mockImplementation((time) => NOW + time - 100);
    Object.assign(videoData, { manifest });
    page.playOn(80);
    expect(live.place.find()).toBeUndefined();
    page.set({ buffered: createTimeRanges([20], [50]) });
    page.playOn(40);
    const place = live.place.find();
    // Media at 40 arrived at `NOW` + 40 - 100, so the place is `NOW` - 60 on the wall clock.
    expect(place).toBe(NOW - 60);

    // In the reloaded stream, the same media has a time that is 20 seconds later: what arrived at
    // `NOW` - 60 is now found at 60 instead of 40.
    findClock.mockImplementation((time) => NOW + time - 120);
    Object.assign(videoData, { initialStartSeconds: place, playbackStarted: false });
    expect([live.place.find(), live.place.take()]).toEqual([place, 60]);
  });

  test('in the live monitor stays where it was moved', () => {
    const { player, page } = startLive('', { livemonitor: '1' });
    player.seeking.seekTo(50, true);
    page.raise('seeking');
    page.raise('seeked');
    page.playOn(50.2);
    expect([player.live.isPeggedToLive(), page.video.currentTime]).toEqual([false, 50.2]);
  });

  // In the first row, the element reports slightly less than 40, and only the added
  // `ROUNDING_SECONDS` keeps this inside the window. In the second, player time is element time
  // plus the offset: 60 - 70 = -10.
  test.for<[where: string, mediaOffset: number, time: number, elementTime: number]>([
    ['the window begins, which the element rounds', 0, 40, 39.9999995],
    ['the stream was before the viewer came', -70, -10, 60],
  ])('needs one seek to go back to where %s', ([, mediaOffset, time, elementTime]) => {
    const { player, page } = startLive('', { livemonitor: '1' });
    player.live.mediaOffset = mediaOffset;
    vi.spyOn(player.videoData, 'getSeekableStart').mockReturnValue(40);
    const seek = vi.spyOn(player.mediaElement!, 'seekTo');
    player.seeking.seekTo(time, true);
    page.raise('seeking', { currentTime: elementTime });
    page.raise('seeked');
    page.playOn(elementTime);
    // The one call is the seek of the test itself. A second one would mean that `keepInWindow` had
    // moved the viewer.
    expect(seek).toHaveBeenCalledOnce();
  });

  test('counts nothing as watched when its player time is corrected', () => {
    const { player } = startLive();
    vi.spyOn(player.videoData, 'isManifestless').mockReturnValue(true);
    const watched = [NOW - 20, NOW - 18.5].map((time) => {
      // A new object for each round, because `placeMedia` skips a loader that it has already
      // placed. The element stays at 80 while its media arrived 1.5 seconds later, so the offset
      // becomes 1.5 and the player time 81.5.
      const loader = { policy: {}, manifest: { getIngestionTimeAt: () => time }, getHeadLagEstimate: () => 0 };
      Object.assign(player.resources, { loader });
      player.live.syncProgress();
      return [player.seeking.getCurrentTime(), player.statsReporter!.watchTime.getTotalWatchedSeconds()];
    });
    // The stub has only what this test needs, so it is removed before `afterEach` disposes the
    // player.
    player.resources.loader = null;
    expect(watched).toEqual([80, 81.5].map((time) => [time, watched[0][1]]));
  });

  test.each([
    ['after 10 seconds', 10, 90],
    ['when the clock was set back', -3600, 80],
  ])('expects the head ahead %s', (_, seconds, expected) => {
    const { player } = startLive();
    vi.spyOn(player.videoData, 'isManifestless').mockReturnValue(true);
    const manifest = { getIngestionTimeAt: () => NOW - 20 };
    // The 500 doesn't show in the result, because `askForHead` subtracts it for the offset and
    // `toPlayerTime` adds it again.
    const loader = { policy: {}, manifest, getHeadLagEstimate: () => 0, seekToLiveHead: () => 500 };
    Object.assign(player.resources, { loader });
    // Stores a delay of 20 seconds and places player time 0 at `NOW` - 100. Ten seconds later the
    // head is expected at 10 - 20 + 100 = 90. With the clock an hour back the sum is negative, so
    // the current time, 80, is used.
    player.live.syncProgress();
    vi.setSystemTime(1000 * (NOW + seconds));
    expect(player.live.askForHead(loader as unknown as StreamingLoader)).toBe(expected);
    player.resources.loader = null;
  });

  test('is held and taken up again with its stream', () => {
    const { player } = startLive('html5_splon_suspend=true');
    const describeLive = () => [player.live.isAtLiveHead(), player.states.state.hasStateFlag(512)];
    player.live.setStreamActive(false);
    expect(describeLive()).toEqual([false, true]);
    // The position itself is still within the live window; only `peggingAllowed` made the answer
    // false, and `forcePegging` overrides it.
    expect(player.live.isAtLiveHead(undefined, true)).toBe(true);
    player.live.setStreamActive(true);
    expect(describeLive()).toEqual([true, false]);
  });
});
