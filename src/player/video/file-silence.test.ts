/*
 * Moves a fake clock past a player that waits for its file, and checks when the file is loaded
 * again and when an error follows. The setup starts playback and raises `loadstart`, which begins
 * the first wait of 15 seconds.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makeTestPlayer, type TestPlayer } from './test-player';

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
  // `progress` starts the wait anew: at 28 seconds only 14 have been silent, so `load` is due at
  // 29.
  made.page.raise('progress');
  vi.advanceTimersByTime(14_000);
  expect(load).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1000);
  expect([made.page.video.src !== '', made.page.video.paused, getError()]).toEqual([true, false, undefined]);
  expect(load).toHaveBeenCalled();
  made.page.raise('loadstart');
  vi.advanceTimersByTime(15_000);
  expect(getError()).toBe('progressive.net.retryexhausted');
});

test('what plays, or is paused, may be silent', () => {
  made.page.loadMetadata();
  made.page.raise('playing');
  vi.advanceTimersByTime(60_000);
  made.player.playback.pauseVideo();
  made.page.set({ readyState: 1 });
  // Starts a wait even though playback is paused; when it ends, nobody waits for the file, so
  // nothing happens.
  made.page.raise('progress');
  vi.advanceTimersByTime(60_000);
  expect([load.mock.calls, getError()]).toEqual([[], undefined]);
});

test('what moves on is not silent, though the element says that it lacks media', () => {
  made.page.loadMetadata();
  made.page.set({ readyState: 2, currentTime: 40 });
  made.page.raise('waiting');
  // The first wait ends at 55 instead of the stored 40, so a second one begins. That one ends
  // without movement.
  made.page.set({ currentTime: 55 });
  vi.advanceTimersByTime(15_000);
  expect(load).not.toHaveBeenCalled();
  vi.advanceTimersByTime(15_000);
  expect(load).toHaveBeenCalled();
});
