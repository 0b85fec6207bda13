/*
 * Brings a page back from the browser's cache while its video stands at 20 seconds. The four cases
 * cross an emptied or whole element with a playing or paused video. In each, only an emptied
 * element may get a new source, and only a video that was playing may be started again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makePlayingPlayer, type TestPlayer } from './test-player';

let made: TestPlayer;

beforeEach(() => {
  vi.useFakeTimers();
  made = makePlayingPlayer(20);
});
afterEach(() => {
  made.player.dispose();
  vi.useRealTimers();
});

test.each([
  { left: 'emptied', wish: 'plays on', isEmptied: true, isPaused: false },
  { left: 'emptied', wish: 'stays paused', isEmptied: true, isPaused: true },
  { left: 'whole', wish: 'plays on', isEmptied: false, isPaused: false },
  { left: 'whole', wish: 'stays paused', isEmptied: false, isPaused: true },
])('a video that the browser has left $left $wish when its page comes back', ({ isEmptied, isPaused }) => {
  const { player, page } = made;
  const { loader, mediaSource } = player.resources;
  const { src } = page.video;
  if (isPaused) player.playback.pauseVideo();
  vi.spyOn(mediaSource!, 'isMediaSourceClosed').mockReturnValue(isEmptied);
  // The element no longer knows the 20 seconds, so the position checked at the end has to come
  // from the player.
  if (isEmptied) page.set({ readyState: 0, currentTime: 0 });
  const play = vi.spyOn(page.video, 'play');
  window.dispatchEvent(new PageTransitionEvent('pageshow', { persisted: true }));
  // The element has stopped with its page, but fires "pause" only now.
  if (!isPaused && !isEmptied) {
    page.set({ paused: true });
    page.raise('pause');
  }
  // Playback is restored in a timer with no delay, which the fake clock runs only here.
  vi.advanceTimersByTime(0);
  expect([page.video.src !== src, play.mock.calls.length]).toEqual([isEmptied, isPaused ? 0 : 1]);
  // The same loader goes on in the same quality.
  expect(player.resources.loader).toBe(loader);
  expect(player.seeking.getCurrentTime()).toBe(20);
});
