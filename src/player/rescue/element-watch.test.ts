/*
 * Puts the element out of step with the player's state by hand, with no event that would reveal
 * it, and checks when and how the watch corrects it. Fake timers drive the grace period, and a
 * page global collects the messages of the logged warnings in an array shared by the tests. Setup
 * leaves a video playing at 10.2 seconds, so each case starts from a state without a fault.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setPageGlobal } from '../../base/page/page-globals';
import { makeTestPlayer, type TestPlayer } from '../video/test-player';

let made: TestPlayer;
const reports: string[] = [];

beforeEach(() => {
  vi.useFakeTimers();
  made = makeTestPlayer();
  setPageGlobal('zv.logging.errors.log', (error: Error) => reports.push(error.message));
  made.player.playback.playVideo();
  made.page.loadMetadata();
  made.page.raise('playing');
  made.page.playOn(10);
  made.page.playOn(10.2);
});
afterEach(() => {
  made.player.dispose();
  reports.length = 0;
  setPageGlobal('zv.logging.errors.log', undefined);
  vi.useRealTimers();
});

/** `cause` changes the element without firing an event. */
test.each<[fault: string, report: string, cause: (made: TestPlayer) => void, isPaused: boolean, time: number]>([
  ['stands still', 'stands still', ({ page }) => page.set({ paused: true }), false, 10.2],
  [
    'goes on after a pause',
    'plays unasked',
    ({ player, page }) => {
      player.playback.pauseVideo();
      page.set({ paused: false });
    },
    true,
    10.2,
  ],
  [
    'loses a seek',
    'has forgotten a seek',
    ({ player, page }) => {
      player.seeking.seekTo(40, true);
      // The element is now 20 seconds from the target of 40, beyond the tolerance of 2, so
      // completing the seek has to take it to 40.
      page.set({ currentTime: 20 });
    },
    false,
    40,
  ],
])('an element that %s does what is wanted, and that is reported', (_, report, cause, isPaused, time) => {
  cause(made);
  made.player.progress.syncProgress();
  // A fault has to last 1000 ms. At 900 nothing may be reported yet, and at 1100 there must be
  // exactly one report.
  vi.advanceTimersByTime(900);
  expect(reports).toEqual([]);
  vi.advanceTimersByTime(200);
  expect(reports).toEqual([`The media element ${report}`]);
  expect([made.page.video.paused, made.page.video.currentTime]).toEqual([isPaused, time]);
});

test('an element that does as it is told is left alone', () => {
  const { player, page } = made;
  // A failed element isn't expected to play.
  page.set({ error: { code: 2 }, paused: true });
  player.progress.syncProgress();
  // Three times the grace period, so a fault wrongly seen in this state would have time to be
  // reported.
  vi.advanceTimersByTime(3000);
  page.set({ error: null, paused: false });
  player.playback.pauseVideo();
  page.raise('pause');
  vi.advanceTimersByTime(3000);
  player.playback.playVideo();
  page.raise('playing');
  player.seeking.seekTo(30);
  vi.advanceTimersByTime(3000);
  player.seeking.seekTo(30, true);
  page.raise('seeking');
  page.raise('seeked');
  page.playOn(31);
  player.seeking.seekTo(100, true);
  vi.advanceTimersByTime(3000);
  expect(reports).toEqual([]);
});
