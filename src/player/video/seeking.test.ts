/*
 * Plays through seeks on a simulated media element and checks the position, the state flags and
 * the published events. `startPlaying` brings a player to 10.2 seconds of a video that is 62
 * seconds long; the tests then call `seekTo` and raise the element's events by hand, in the order
 * a browser could send them. Between the two, the target of the seek counts as the position, even
 * where the element hasn't moved. Further tests cover the end of the video, a set end time, the
 * loss of the element, and the timeline that takes over under an experiment.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { Html5MediaElement } from '../../media/element/html5-element';
import { makeTestPlayer, type TestPlayer } from './test-player';

let made: TestPlayer;

function startPlaying(flags?: string, args?: Record<string, unknown>): TestPlayer {
  made = makeTestPlayer(flags, args);
  made.player.playback.playVideo();
  made.page.loadMetadata();
  made.page.raise('playing');
  made.page.playOn(10);
  // Leaves the element at 10.2, the value by which later tests recognize that it hasn't been
  // moved.
  made.page.playOn(10.2);
  return made;
}

beforeEach(() => {
  // Has to come before the player is created, so that its timers run on the fake clock and
  // `advanceTimersByTime` reaches them.
  vi.useFakeTimers();
});
afterEach(() => {
  made.player.dispose();
  vi.useRealTimers();
});

describe('a seek', () => {
  test('before playback is ready only moves the start', () => {
    made = makeTestPlayer();
    // Without a playback that is ready, `seekTo` goes to `moveStart`, which stores the target in
    // `startSeconds`. `getCurrentTime` falls back to that value as long as the element has no
    // media.
    made.player.seeking.seekTo(30);
    expect(made.player.videoData.startSeconds).toBe(30);
    expect(made.player.seeking.getCurrentTime()).toBe(30);
  });

  test('goes on playing at its target', () => {
    const { player, page } = startPlaying();
    const play = vi.spyOn(page.video, 'play');
    player.seeking.seekTo(30, true);
    expect(page.video.currentTime).toBe(30);
    page.raise('seeking');
    expect(player.states.state.flags).toBe(8 | 16 | 1);
    page.raise('seeked');
    page.playOn(30.1);
    expect(player.states.state.flags).toBe(8);
    expect(play).toHaveBeenCalled();
  });

  test('is one for the loader, too, where the element rounds its target', () => {
    const { player, page } = startPlaying('', { dash: '1' });
    player.playback.pauseVideo();
    const { loader } = player.resources;
    const seek = vi.spyOn(loader!, 'seek');
    player.seeking.seekTo(30.1234567, true);
    // Elements fire "timeupdate" with the new position before they fire "seeking".
    page.raise('timeupdate', { currentTime: 30.123456 });
    page.raise('seeking');
    // The one call comes from `seekMedia`. `followElementSeek` would add another if `seekLoader`
    // compared times exactly: 30.1234567 and 30.123456 differ by 0.0000007, which has to lie
    // within `ROUNDING_SECONDS`.
    expect(seek).toHaveBeenCalledTimes(1);
  });

  test('that is being dragged shows its target and waits', () => {
    const { player, page } = startPlaying();
    const topics: string[] = [];
    player.subscribe('beginseeking', () => topics.push('begin'));
    player.subscribe('endseeking', () => topics.push('end'));
    // Seeks back by so little that the old position, seen from the target, looks like normal progress.
    player.seeking.seekTo(9);
    page.raise('timeupdate');
    page.raise('pause');
    // The drag is still going on, so `beginSeeking` finds its flag set and doesn't publish
    // "beginseeking" again.
    player.seeking.seekTo(8);
    expect([player.seeking.getCurrentTime(), page.video.currentTime]).toEqual([8, 10.2]);
    expect(player.states.state.hasStateFlag(32)).toBe(true);

    // Letting go of the slider is an immediate seek to the same place. Only now does the element
    // move, and "endseeking" closes the drag.
    player.seeking.seekTo(8, true);
    expect(page.video.currentTime).toBe(8);
    page.raise('seeking');
    page.raise('seeked');
    expect(topics).toEqual(['begin', 'end']);
    expect(player.states.state.isPlaying()).toBe(true);
    expect(page.video.paused).toBe(false);
  });

  // From 60 there are only 2 seconds left until the end at 62. Buffering must finish there too,
  // although no more media can follow.
  test.each([30, 60])('to %d while paused buffers until enough is there, and anew when played on', (target) => {
    const { player, page } = startPlaying();
    player.playback.pauseVideo();
    page.raise('pause');
    player.seeking.seekTo(target, true);
    page.raise('seeking');
    expect(player.states.state.isBuffering()).toBe(true);
    page.raise('seeked');
    vi.advanceTimersByTime(1000);
    expect(player.states.state.flags).toBe(4);

    // In state 2 an element has data for its current position but not beyond, so playing on has to
    // buffer again, and one "progress" event isn't enough to end that.
    page.set({ readyState: 2 });
    player.playback.playVideo();
    expect(player.states.state.flags).toBe(9);
    page.raise('waiting');
    page.raise('progress');
    vi.advanceTimersByTime(1000);
    expect(player.states.state.isBuffering()).toBe(true);
  });

  test('with a delay takes place once, after the last of a series', () => {
    const { player, page } = startPlaying();
    player.seeking.seekTo(20, false, 500);
    vi.advanceTimersByTime(400);
    // Restarts the timer of the first seek. That one would have fired at 500 ms; now it fires at
    // 900 ms, and `completeSeek` uses the latest target, 25.
    player.seeking.seekTo(25, false, 500);
    vi.advanceTimersByTime(400);
    expect(page.video.currentTime).toBe(10.2);
    vi.advanceTimersByTime(100);
    expect(page.video.currentTime).toBe(25);
  });

  test('to the end ends playback, and one back from there plays on', () => {
    const { player, page } = startPlaying();
    // The target is cut to 62, which lies within `END_MARGIN` of the end, so `seekToEnd` ends
    // playback instead of moving the element.
    player.seeking.seekTo(100, true);
    expect(player.states.state.flags).toBe(14);
    expect(player.seeking.getCurrentTime()).toBe(62);
    player.seeking.seekTo(5, true);
    expect(player.states.state.hasStateFlag(2)).toBe(false);
    page.raise('seeking');
    page.raise('seeked');
    expect(page.video.paused).toBe(false);
  });

  test('to the end holds against the events of an earlier one', () => {
    const { player, page } = startPlaying();
    player.seeking.seekTo(30, true);
    player.seeking.seekTo(62, true);
    // These events belong to the seek to 30 and arrive late. They must not be read as leaving the
    // end.
    page.raise('seeking');
    page.raise('seeked');
    expect(player.states.state.flags).toBe(14);
    // The viewer drags the slider of the browser's own controls.
    page.raise('seeking', { currentTime: 20 });
    expect(player.states.state.hasStateFlag(2)).toBe(false);
  });

  test.each([
    ['a new source stands there already', { readyState: 0, seeking: false }],
    ['the element leaves its end only to play', { readyState: 2, seeking: true }],
  ])('back from the end plays also where %s', (_, element) => {
    const { player, page } = startPlaying();
    player.seeking.seekTo(62, true);
    page.set({ ...element, paused: true });
    // No element event is raised afterwards, so playing can't depend on one: `seekTo` itself calls
    // `playVideo` for an immediate seek away from the end.
    player.seeking.seekTo(0, true);
    expect(page.video.paused).toBe(false);
  });

  test('to the end of a failed playback leaves it failed', () => {
    const { player } = startPlaying();
    player.recovery.setPlayerError('fmt.unplayable');
    // `seekToEnd` calls `endPlayback` only if there is no error. Otherwise the failure would turn
    // into a normal end.
    player.seeking.seekTo(100, true);
    expect(player.states.state.isError()).toBe(true);
  });
});

// With the end at 20, a seek to 19 keeps the end time, and playback crosses it between 19.5 and
// 20.5. A seek to 30 lies past it and removes its cue range, so playback goes on.
test.each([
  ['ends playback there', 19, 14],
  ['is forgotten after a seek past it', 30, 8],
])('an end time %s', (_, target, flags) => {
  const { player, page } = startPlaying('', { end: '20' });
  player.seeking.seekTo(target, true);
  page.raise('seeking');
  page.raise('seeked');
  page.playOn(target + 0.5);
  page.playOn(target + 1.5);
  vi.advanceTimersByTime(1000);
  expect(player.states.state.flags).toBe(flags);
});

test('an end time also holds at a speed that a browser extension gives the element', () => {
  const { player, page } = startPlaying('', { end: '20' });
  page.raise('ratechange', { playbackRate: 4 });
  // One second of media in 250 ms is the speed of 4 from above. The end at 20 falls between two
  // reported positions, 19.5 and 20.5, and must still be noticed.
  for (let time = 10.5; time <= 20.5; time++) {
    page.playOn(time);
    vi.advanceTimersByTime(250);
  }
  expect(player.states.state.flags).toBe(14);
});

test('a playback that loses its element goes on from the very same time', () => {
  const { player, page } = startPlaying();
  page.set({ currentTime: 2.48 });
  // No event has told the player about 2.48, so it has to read the position from the element
  // before letting go of it.
  player.detachMediaElement();
  expect([player.seeking.getCurrentTime(), player.videoData.startSeconds]).toEqual([2.48, 2.48]);
});

test('while an ad has the element, the last seek counts', () => {
  const { player, page } = startPlaying();
  player.seeking.seekTo(20, true);
  player.detachMediaElement();
  for (const [target, expected] of [
    [100, 62],
    [0, 0],
    [40, 40],
  ]) {
    // Each call goes to `moveStart`, which limits 100 to the length of 62. It also clears
    // `lastMediaTime`, which `getCurrentTime` would otherwise prefer to the new start.
    player.seeking.seekTo(target, true);
    expect([player.seeking.getCurrentTime(), player.videoData.startSeconds]).toEqual([expected, expected]);
  }
  player.attachMediaElement(new Html5MediaElement(page.video));
  expect([player.seeking.getCurrentTime(), player.states.state.flags]).toEqual([40, 9]);
});

test('a playback that stands at its end when it goes on is over', () => {
  const { player, page } = startPlaying();
  // The element has ended without raising an event, so the player finds this out only when it is
  // told to play. It then reports a single state and leaves the element paused.
  page.set({ currentTime: 62, ended: true, paused: true });
  const heard: number[] = [];
  player.subscribe('statechange', ({ state }) => heard.push(state.toApiPlayerState()));
  player.playback.playVideo();
  expect([heard, page.video.paused]).toEqual([[0], true]);
});

test('under the newer seeking the timeline leads', () => {
  const { player, page } = startPlaying('html5_new_seeking=true');
  // Goes to the timeline, whose position is 30 at once, while the element stays at 10.2 until
  // `completeSeek`.
  player.seeking.seekTo(30);
  expect(player.states.state.hasStateFlag(32)).toBe(true);
  expect([player.seeking.getCurrentTime(), page.video.currentTime]).toEqual([30, 10.2]);
  player.seeking.completeSeek();
  expect(page.video.currentTime).toBe(30);
  expect(player.states.state.hasStateFlag(32)).toBe(false);
});
