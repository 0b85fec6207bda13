/*
 * Runs the player against small fake APIs that hold just the methods each case reaches, and checks
 * which events and API calls come out. The first case feeds states in through the listener that
 * `startTracking` registers. The second moves fake timers past the default limit for loading, 10
 * seconds.
 */
import { expect, test, vi } from 'vitest';
import { ChromelessAdPlayer } from './chromeless-ad-player';

test('what the host is told of an ad is no news from its player', () => {
  let tell: (event: { data: number }) => void = () => {};
  let echo: number | undefined;
  const player = new ChromelessAdPlayer({
    addEventListener: (name: string, listener: typeof tell) => {
      if (name === 'onAdStateChange') tell = listener;
    },
    removeEventListener: () => {},
    cueVideoByPlayerVars: () => {},
    isAdStateEcho: (state: number) => state === echo,
  });
  const heard: string[] = [];
  for (const type of ['start', 'end', 'error']) player.listen(type, () => heard.push(type));
  player.startTracking();
  player.load('a.mp4', 'video/mp4');
  tell({ data: 1 });
  // While the echo matches, state 0 is dropped before it touches the player's own state. The same
  // 0 can therefore still count as the end afterwards, once `echo` is cleared.
  echo = 0;
  tell({ data: 0 });
  expect(heard).toEqual(['start']);
  echo = undefined;
  tell({ data: 0 });
  expect(heard).toEqual(['start', 'end']);
  player.dispose();
});

test('whoever pauses before the file has come finds the ad paused, however late they come back', () => {
  vi.useFakeTimers();
  const calls: string[] = [];
  let isPaused = false;
  const player = new ChromelessAdPlayer({
    cueVideoByPlayerVars: () => {},
    playVideo: () => calls.push('play'),
    pauseVideo: () => calls.push('pause'),
    isPausedByViewer: () => isPaused,
    removeEventListener: () => {},
  });
  player.listen('mediaLoadTimeout', () => calls.push('timeout'));
  player.load('a.mp4', 'video/mp4');
  player.play();
  player.pause();
  isPaused = true;
  // Loading resets the player, so `play` finds an ad that hasn't started and a paused viewer. It
  // pauses and returns before the load timer starts, which is why a minute passes without
  // "timeout".
  player.load('b.mp4', 'video/mp4');
  player.play();
  vi.advanceTimersByTime(60_000);
  // The second "pause" makes the player show that it is paused.
  expect(calls).toEqual(['play', 'pause', 'pause']);
  isPaused = false;
  player.play();
  vi.advanceTimersByTime(6000);
  // Pressing "play" again doesn't restart the time limit.
  player.play();
  // 6 + 5 = 11 seconds since the first of these two calls exceeds the limit; a restarted timer
  // would stand at only 5.
  vi.advanceTimersByTime(5000);
  expect(calls).toEqual(['play', 'pause', 'pause', 'play', 'play', 'timeout']);
  player.dispose();
  vi.useRealTimers();
});
