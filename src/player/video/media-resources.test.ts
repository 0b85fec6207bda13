/*
 * Checks the small seek that makes the element show a replaced picture: when it happens, when it
 * is dropped, and what listeners hear of it. The tests publish the loader's request themselves and
 * raise the element's events by hand, with fake timers deciding how long a seek takes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makePlayingPlayer, type TestPlayer } from './test-player';

let made: TestPlayer;

beforeEach(() => {
  vi.useFakeTimers();
  made = makePlayingPlayer(0.5);
});
afterEach(() => {
  made.player.dispose();
  vi.useRealTimers();
});

/**
 * Both events arrive after the element is paused again, so `catchUpNudge` finds it paused and puts
 * the seek off once more.
 */
const playAndPause = ({ player, page }: TestPlayer) => {
  player.playback.playVideo();
  player.playback.pauseVideo();
  page.raise('play');
  page.raise('pause');
};
const seek = ({ player }: TestPlayer) => player.seeking.seekTo(0.55, true);

// The nudge adds 0.1 to the position at the play event, not at the pause: 1.5 becomes 1.6. A
// viewer's seek changes the loader's `lastSeekTime`, so the waiting nudge lapses and 0.55 stays.
test.each([
  { next: 'plays on', time: 0.5, target: 0.6 },
  { next: 'has played on for a second before its event fires', time: 1.5, target: 1.6 },
  { next: 'plays on after a start that was paused at once', act: playAndPause, time: 0.5, target: 0.6 },
  { next: 'plays on after a seek by the viewer', act: seek, time: 0.55, target: 0.55 },
])('after the picture was replaced during a pause, the element $next', ({ act, time, target }) => {
  const { player, page } = made;
  player.playback.pauseVideo();
  page.raise('pause');
  player.resources.loader!.publish('seekelementrequired');
  expect(page.video.currentTime).toBe(0.5);
  vi.advanceTimersByTime(100);
  act?.(made);
  page.raise('play', { paused: false, currentTime: time });
  // If several starts fire their events late, only the first event moves the element.
  page.raise('play');
  expect(page.video.currentTime).toBe(target);
});

test.each([
  { what: 'goes on soon', seekMs: 300, states: [] },
  { what: 'stands still', seekMs: 500, states: [3, 1] },
  { what: 'was paused', isPaused: true, seekMs: 300, states: [2, 1] },
])(
  'while the picture is replaced, listeners hear only what viewers see: playback $what',
  ({ isPaused, seekMs, states }) => {
    const { player, page } = made;
    const heard: number[] = [];
    player.subscribe('statechange', ({ state }) => heard.push(state.toApiPlayerState()));
    let time = 0.5;
    // Browsers round the times of seeks.
    const rounding = { get: () => time, set: (target: number) => (time = Math.fround(target)), configurable: true };
    // With this rounding, a seek to 0.6 reads back as about 0.60000002, so an exact comparison
    // wouldn't recognise the player's own seek.
    Object.defineProperty(page.video, 'currentTime', rounding);
    if (isPaused) player.playback.pauseVideo();
    player.resources.loader!.publish('seekelementrequired');
    page.raise('play', { paused: false });
    for (const type of ['playing', 'seeking', 'waiting']) page.raise(type, { seeking: true });
    vi.advanceTimersByTime(seekMs);
    page.raise('seeked', { seeking: false });
    page.playOn(0.7);
    vi.advanceTimersByTime(200);
    expect(heard).toEqual(states);
  },
);
