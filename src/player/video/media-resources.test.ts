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

const playAndPause = ({ player, page }: TestPlayer) => {
  player.playback.playVideo();
  player.playback.pauseVideo();
  page.raise('play');
  page.raise('pause');
};
const seek = ({ player }: TestPlayer) => player.seeking.seekTo(0.55, true);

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
