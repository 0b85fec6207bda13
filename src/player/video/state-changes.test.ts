/*
 * Tests how changes of the player's state reach the media element and the subscribers: on a move
 * to the background, when a subscriber throws, and when a subscriber itself changes the state.
 * Each test plays a fresh test player to second 20 and then compares the element with the state
 * flags.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { makeTestPlayer, type TestPlayer } from './test-player';

/**
 * Set by `startPlaying`, which each test must call, since the hook below disposes of this player.
 */
let made: TestPlayer;

afterEach(() => {
  made.player.dispose();
});

function startPlaying(): TestPlayer {
  made = makeTestPlayer();
  made.player.playback.playVideo();
  made.page.loadMetadata();
  made.page.raise('playing');
  made.page.playOn(20);
  return made;
}

test('a mobile page in the background gives its media up and goes on where it stood', () => {
  const { player, page } = startPlaying();
  Object.assign(player.config, { blocksBackgroundPlayback: true });
  const background = vi.spyOn(player, 'isPageBackground').mockReturnValue(true);
  player.background.onVisibilityChange();
  expect([page.video.src, player.states.state.flags]).toEqual(['', 4]);
  expect(player.seeking.getCurrentTime()).toBe(20);

  background.mockReturnValue(false);
  player.background.onVisibilityChange();
  expect(page.video.src).toContain('videoplayback');
  // Puts the element at 0, so that the 20 expected below can come only from the player seeking
  // back.
  page.set({ currentTime: 0 });
  page.loadMetadata();
  expect([page.video.currentTime, player.states.state.flags]).toEqual([20, 4]);
});

test('a subscriber that fails holds up neither the playback nor others, and the page hears of it', () => {
  // Holds back the timer that reports the error until `reportError` has been replaced below.
  vi.useFakeTimers();
  const { player, page } = startPlaying();
  const told: unknown[] = [];
  // Subscribed before the recording one, so its error comes first and would keep the other from
  // hearing of the pause.
  player.subscribe('statechange', ({ state }) => {
    if (state.flags === 4) throw new Error('broken');
  });
  player.subscribe('statechange', ({ state }) => told.push([state.flags, page.video.paused]));
  player.playback.pauseVideo();
  player.playback.endPlayback();
  // The element is already paused when the subscriber hears of flags 4.
  expect(told).toEqual([
    [4, true],
    [14, true],
  ]);
  const report = vi.spyOn(window, 'reportError').mockImplementation(() => {});
  vi.advanceTimersByTime(0);
  // Compares the message, not the identity, of the error.
  expect(report).toHaveBeenCalledWith(new Error('broken'));
  vi.useRealTimers();
});

test('whoever hears of a pause may play on, but not beyond the end', () => {
  const { player, page } = startPlaying();
  // Calls `playVideo` while the pause is still being reported, so the change is nested in another.
  player.subscribe('statechange', ({ state }) => {
    if (state.flags === 4) player.playback.playVideo();
  });
  player.playback.pauseVideo();
  expect(page.video.paused).toBe(false);
  page.raise('playing');
  player.playback.endPlayback();
  // The subscriber is still there, but the end must hold against it.
  expect([page.video.paused, player.states.state.flags]).toEqual([true, 14]);
});
