/*
 * Drives a test player whose video is a single file through silence, lost network and failed
 * requests, and checks whether the file is requested again or an error is shown. Setup starts
 * playback and raises "loadstart", which starts the wait for data, so elapsed fake time counts
 * from there. A mocked load method reveals new requests, and the state's error code reveals a
 * final failure. The tests of failing files also fake the server's answer, because the status
 * decides between a retry, a new address and giving up.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createFormatFromMimeType } from '../../media/media-format';
import { StateFlag } from '../state/player-state';
import { makeTestPlayer, type TestPlayer } from '../video/test-player';

let made: TestPlayer;
const load = vi.fn();

beforeEach(() => {
  vi.useFakeTimers();
  load.mockClear();
  made = makeTestPlayer();
  made.player.playback.playVideo();
  made.page.set({ load });
  made.page.raise('loadstart');
});

afterEach(() => {
  made.player.dispose();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const getError = () => made.player.states.state.errorInfo?.errorCode;

test('a file that never answers is asked for once more, then it is an error', () => {
  vi.advanceTimersByTime(14_000);
  // Data restarts the wait of 15 seconds. After 28 seconds in all, only 14 have passed since this
  // event, so the request comes one second later.
  made.page.raise('progress');
  vi.advanceTimersByTime(14_000);
  expect(load).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1000);
  expect([made.page.video.src !== '', made.page.video.paused, getError()]).toEqual([true, false, undefined]);
  expect(load).toHaveBeenCalled();
  made.page.raise('loadstart');
  // The second silence in a row, without "playing" or "seeked" in between, ends in an error
  // instead of another request.
  vi.advanceTimersByTime(15_000);
  expect(getError()).toBe('progressive.net.retryexhausted');
});

test('a file that was lost while the page stood still is asked for again', () => {
  vi.advanceTimersByTime(15_000);
  made.page.raise('loadstart');
  load.mockClear();
  // Moves the clock without running timers, as if the page had been suspended. When the timer
  // fires, 75 seconds seem to have passed instead of 15. That is beyond the allowed delay of 2
  // seconds, so the silence doesn't count against the server.
  vi.setSystemTime(Date.now() + 60_000);
  vi.advanceTimersByTime(15_000);
  expect([load.mock.calls.length > 0, getError()]).toEqual([true, undefined]);
});

test('a file is not requested again while the video plays or is paused', () => {
  made.page.loadMetadata();
  made.page.raise('playing');
  vi.advanceTimersByTime(60_000);
  made.player.playback.pauseVideo();
  // The element now lacks media, but a paused viewer isn't waiting for it, so the timer runs out
  // without a request.
  made.page.set({ readyState: 1 });
  made.page.raise('progress');
  vi.advanceTimersByTime(60_000);
  expect([load.mock.calls, getError()]).toEqual([[], undefined]);
});

test('a file counts as arriving while playback moves on, even if the element reports a lack of media', () => {
  made.page.loadMetadata();
  // With a ready state of 2 the file looks missing, so only the position can show that playback
  // moves on. It goes from 40 to 55 during the first wait, which starts a second one. In that one
  // it stays at 55, and the file is requested.
  made.page.set({ readyState: 2, currentTime: 40 });
  made.page.raise('waiting');
  made.page.set({ currentTime: 55 });
  vi.advanceTimersByTime(15_000);
  expect(load).not.toHaveBeenCalled();
  vi.advanceTimersByTime(15_000);
  expect(load).toHaveBeenCalled();
});

test('without a network nothing is an error, and the file is asked for again when that is back', () => {
  const onLine = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  vi.advanceTimersByTime(60_000);
  made.page.raise('error', { error: { code: 2 } });
  made.page.raise('error', { error: { code: 4 } });
  expect([load.mock.calls, getError()]).toEqual([[], undefined]);
  onLine.mockReturnValue(true);
  window.dispatchEvent(new Event('online'));
  expect(load).toHaveBeenCalled();
  expect([made.page.video.src !== '', made.page.video.paused, getError()]).toEqual([true, false, undefined]);
});

describe('a file that fails', () => {
  const fail = async (code = 4) => {
    made.page.raise('error', { error: { code } });
    // Lets the promises of the status request settle, so that the answer has been handled before
    // the test goes on.
    await vi.advanceTimersByTimeAsync(0);
  };
  /** Fakes the server's answer. Signed addresses are valid for GET only. */
  const answer = (status: number) =>
    vi.spyOn(window, 'fetch').mockImplementation(async (_, { method = 'GET' } = {}) => {
      // Status 0 stands for a request that is rejected, which counts as a failure of the server,
      // like 503.
      if (!status) throw new TypeError('Failed to fetch');
      return new Response(null, { status: method === 'GET' ? status : 403 });
    });

  // After the first failure the player tries a new element.
  beforeEach(() => fail());

  test.each([
    ['says so', 503],
    ['gets too many requests', 429],
    ['answers what the page may not read', 0],
  ])('is tried again while its server fails and %s', async (_, status) => {
    answer(status);
    // The wait doubles with each failure in a row. After these four retries, 15 seconds in all,
    // the fifth failure is final.
    for (const wait of [1000, 2000, 4000, 8000]) {
      await fail();
      await vi.advanceTimersByTimeAsync(wait - 1);
      // Discards earlier calls, so the check below passes only if the request comes in the very
      // last millisecond of the wait.
      load.mockClear();
      await vi.advanceTimersByTimeAsync(1);
      expect(load).toHaveBeenCalled();
    }
    expect(getError()).toBeUndefined();
    await fail();
    expect(getError()).toBe('progressive.net.retryexhausted');
  });

  test.each([
    ['at once', 404, 1],
    ['after one more try', 200, 2],
  ])('is given up %s where its server answers %i', async (_, status, failures) => {
    answer(status);
    // With 200, the first failure at a position leads to another request and the second is final.
    // With 404 this loop doesn't run, because a refusal needs no second try.
    for (let i = 1; i < failures; i++) {
      await fail();
      expect([load.mock.calls.length > 0, getError()]).toEqual([true, undefined]);
    }
    await fail();
    expect(getError()).toBe('fmt.unplayable');
  });

  test.each([
    ['the server refuses the old one', 403, 'video/mp4', 1],
    ['a playlist has failed twice', 200, 'application/x-mpegURL', 2],
  ])('gets a new address if %s, but only once at the same place', async (_, status, type, failures) => {
    // The request does nothing, so the renewal stays under way until the test cancels it.
    const request = vi.spyOn(made.player.infoRequests, 'requestVideoInfo').mockImplementation(() => {});
    made.player.videoData.videoFormat = createFormatFromMimeType(type, 'medium', '18');
    answer(status);
    for (let i = 0; i < failures; i++) {
      expect(request).not.toHaveBeenCalled();
      await fail();
    }
    // If somebody presses play before the new address has come, the old one fails again.
    made.player.playback.playVideo();
    await fail();
    // While a renewal is under way, another failure only unloads the element. It neither asks for
    // a second address nor shows an error.
    expect([request.mock.calls.length, made.page.video.getAttribute('src'), getError()]).toEqual([1, null, undefined]);
    made.player.addressRenewal.cancel();
    made.player.recovery.restorePlayback();
    // The position is the same and the address has already been renewed there, so this failure is
    // final.
    await fail();
    expect([request.mock.calls.length, getError()]).toEqual([1, 'fmt.unplayable']);
  });

  test('gets another new address at the same place once it has played on', async () => {
    const request = vi.spyOn(made.player.infoRequests, 'requestVideoInfo').mockImplementation(() => {});
    answer(403);
    await fail();
    made.player.addressRenewal.cancel();
    made.player.recovery.restorePlayback();
    // Two seconds have been played, more than the one second that counts as the same place. The
    // next failure is therefore a first one again and may ask for another address.
    made.page.raise('timeupdate', { error: null, played: { length: 1, start: () => 0, end: () => 2 } });
    await fail();
    expect([request.mock.calls.length, getError()]).toEqual([2, undefined]);
  });

  test('is given up at once if it is on another site, which refuses it', async () => {
    // Only media from the service can get a new address, so the 403 that leads to a renewal
    // elsewhere is final here.
    made.player.videoData.externalMedia = [{ url: 'https://ads.example/a.mp4' }];
    answer(403);
    await fail();
    expect(getError()).toBe('fmt.unplayable');
  });

  test('is only paused in the background, where systems take media away', async () => {
    vi.spyOn(made.player, 'isPageBackground').mockReturnValue(true);
    answer(404);
    await fail();
    const { state } = made.player.states;
    expect([state.isError(), state.hasStateFlag(StateFlag.PausedByPage)]).toEqual([false, true]);
  });

  test('buffers until it is tried again, unless another source has come meanwhile', async () => {
    answer(503);
    made.page.loadMetadata();
    // Clears the error of the first failure. The event also resets the count of failures, so the
    // next retry is due after 1000 ms.
    made.page.raise('playing', { error: null });
    made.page.playOn(10);
    made.page.playOn(10.2);
    expect(made.player.states.state.isBuffering()).toBe(false);
    made.page.set({ currentTime: 10.4 });
    await fail(2);
    // An update at the position of the failure is no progress, so it must not end the buffering.
    made.page.playOn(10.4);
    expect(made.player.states.state.isBuffering()).toBe(true);
    // An element without an error has got another source, which the retry must leave alone when
    // its timer fires.
    made.page.set({ error: null });
    load.mockClear();
    await vi.advanceTimersByTimeAsync(1000);
    expect(load).not.toHaveBeenCalled();
  });
});
