/*
 * Checks how a player behaves after its network has failed: when it asks again, when it gives up,
 * and how long it waits. Each test gets a fresh player whose request for the video's data is a
 * mock, and moves fake time forward by hand. The tests feed errors into `recovery` and count the
 * requests or the `reloadrequired` events that follow.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { parseQueryString } from '../../base/net/query-strings';
import { sampleVideoInfo } from '../../videodata/sample-video-info';
import { VideoData } from '../../videodata/video-data';
import { type ErrorDetails, PlaybackError } from '../state/playback-error';
import { makeTestPlayer, type TestPlayer } from '../video/test-player';

let made: TestPlayer;
/** Replaces the request for the video's data, and records the calls. */
let request: ReturnType<typeof vi.fn>;

beforeEach(() => {
  vi.useFakeTimers();
  // Makes the random waits as long as possible.
  vi.spyOn(Math, 'random').mockReturnValue(0);
  made = makeTestPlayer();
  const { infoRequests } = made.player;
  request = vi.spyOn(infoRequests, 'requestVideoInfo').mockImplementation(() => {
    made.player.videoData.isLoading = true;
  });
  load();
});

afterEach(() => {
  made.player.dispose();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function load(args = {}): void {
  made.player.setVideoData(new VideoData({ video_id: 'v', dash: '0', ...args }), () => ({}));
  made.player.playback.playVideo();
  // Forgets any request made by starting the video, so that tests count only what comes later.
  request.mockClear();
}

/**
 * The default is a fatal manifest failure whose status isn't 400, so it counts as passing and a
 * retry is scheduled.
 */
const fail = (details: ErrorDetails = { rc: 0 }, errorCode = 'manifest.net.retryexhausted') =>
  made.player.recovery.onPlaybackError(new PlaybackError(errorCode, true, details));
const isError = () => made.player.states.state.isError();

test('behind the error the service is asked again, less and less often, until the video plays', () => {
  const { player } = made;
  const errors = vi.fn();
  player.subscribe('statechange', ({ state }) => state.isError() && errors());
  for (const seconds of [5, 10, 20]) {
    fail();
    vi.advanceTimersByTime(1000 * seconds - 1);
    expect([request.mock.calls.length, isError()]).toEqual([0, true]);
    vi.advanceTimersByTime(1);
    expect(request).toHaveBeenCalledOnce();
    request.mockClear();
  }
  // Three failures raise one error: the later ones arrive while it is still shown, so it isn't
  // entered again.
  expect(errors).toHaveBeenCalledOnce();
  player.videoData.setData(parseQueryString(sampleVideoInfo));
  player.videoData.notifyDataLoaded();
  expect([isError(), player.states.state.isEffectivelyPlaying(), player.loading.playbackReady]).toEqual([
    false,
    true,
    true,
  ]);
});

test('a play command asks the service at once, but only once per second', () => {
  const { playback } = made.player;
  fail();
  playback.playVideo();
  playback.playVideo();
  vi.advanceTimersByTime(0);
  expect([request.mock.calls.length, isError()]).toEqual([1, false]);
  fail();
  playback.playVideo();
  // The first request has just gone out, so this play command waits for the rest of the second:
  // 999 ms is too early, one more is enough. The error vanishes at once nevertheless.
  vi.advanceTimersByTime(999);
  expect([request.mock.calls.length, isError()]).toEqual([1, false]);
  vi.advanceTimersByTime(1);
  expect(request).toHaveBeenCalledTimes(2);
});

test.each<[string, () => void, number]>([
  ['the browser is back online', () => {}, 1],
  ['the player has gone', () => made.player.dispose(), 0],
  ['another video was wanted', () => load({ video_id: 'other' }), 0],
  ['the request was a bad one', () => fail({ rc: 400 }), 0],
  ['the service has refused the video', () => made.player.recovery.onStatusFail({ errorcode: '150' }), 0],
])('after a failure of the network, when %s', (_, act, expected) => {
  fail();
  act();
  window.dispatchEvent(new Event('online'));
  // Ten minutes is far beyond the first wait of 5 seconds, so a timer that is still running would
  // show up as a request.
  vi.advanceTimersByTime(600_000);
  expect(request).toHaveBeenCalledTimes(expected);
});

test.each<[string, ErrorDetails, boolean, number, object?]>([
  ['silence', { e: 'net.timeout' }, false, 1],
  ['a busy server', { e: 'net.badstatus', rc: '503' }, false, 1],
  ['too many requests', { e: 'net.badstatus', rc: '429' }, false, 1],
  ['a refusal', { e: 'net.badstatus', rc: '404' }, false, 0],
  ['a lost segment of a live stream', { e: 'net.badstatus', rc: '404' }, false, 1, { live_playback: '1' }],
  ['a refusal in a live stream', { e: 'net.badstatus', rc: '410' }, false, 0, { live_playback: '1' }],
  ['silence in a pause', { e: 'net.timeout' }, true, 0],
])('media that ended in %s', (_, details, isPaused, reloads, args) => {
  const { player } = made;
  const reload = vi.fn();
  player.subscribe('reloadrequired', reload);
  // The sample data bring formats, so a retry publishes `reloadrequired` instead of asking for the
  // video's data.
  load({ ...parseQueryString(sampleVideoInfo), ...args });
  // Has to precede the failure, which stores whether the video was playing.
  if (isPaused) player.playback.pauseVideo();
  fail(details, 'net.retryexhausted');
  vi.advanceTimersByTime(5000);
  expect(reload).toHaveBeenCalledTimes(reloads);
});

test('the waits between reloads grow until the video has played again for some time', () => {
  const reload = vi.fn();
  made.player.subscribe('reloadrequired', reload);
  const measureWait = (reload_count: number, playedSeconds: number) => {
    load({ ...parseQueryString(sampleVideoInfo), reload_count });
    made.page.playOn(playedSeconds);
    fail({ e: 'net.timeout' }, 'net.retryexhausted');
    // Drops the reload of the previous round, or the loop below would end at once with 0.
    reload.mockClear();
    let seconds = 0;
    for (; !reload.mock.calls.length; seconds++) vi.advanceTimersByTime(1000);
    return seconds;
  };
  // Pairs of reload count and seconds played before the failure. It takes 10 seconds to wipe out
  // earlier reloads: 3 seconds at count 2 still give a wait of 20, but 30 seconds at count 3 give
  // 5 again. Count 4 then means 4 - 3 = 1 reload, so 10.
  const failures = [
    [0, 60],
    [1, 0],
    [2, 3],
    [3, 30],
    [4, 0],
    [5, 0],
  ];
  expect(failures.map(([reloads, played]) => measureWait(reloads, played))).toEqual([5, 10, 20, 5, 10, 20]);
  // Another video begins without reloads.
  expect([0, 1, 2].map((reloads) => measureWait(reloads, 0))).toEqual([5, 10, 20]);
});
