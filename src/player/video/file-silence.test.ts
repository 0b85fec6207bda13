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
  made.page.raise('progress');
  vi.advanceTimersByTime(60_000);
  expect([load.mock.calls, getError()]).toEqual([[], undefined]);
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

test('while the server fails the file is tried again, and only its own fault is told at once', async () => {
  const ask = vi.spyOn(window, 'fetch').mockResolvedValue(new Response(null, { status: 503 }));
  const fail = () => made.page.raise('error', { error: { code: 4 } });
  // The first failure brings a new element.
  fail();
  for (const wait of [1000, 2000, 4000, 8000]) {
    fail();
    await vi.advanceTimersByTimeAsync(wait - 1);
    load.mockClear();
    await vi.advanceTimersByTimeAsync(1);
    expect(load).toHaveBeenCalled();
  }
  expect(getError()).toBeUndefined();
  fail();
  await vi.advanceTimersByTimeAsync(0);
  expect(getError()).toBe('progressive.net.retryexhausted');

  made.player.dispose();
  made = makeTestPlayer();
  made.player.playback.playVideo();
  ask.mockResolvedValue(new Response());
  fail();
  fail();
  await vi.advanceTimersByTimeAsync(0);
  expect(getError()).toBe('fmt.unplayable');
});
