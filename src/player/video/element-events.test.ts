/*
 * Drives a player with a simulated media element and checks which states it tells and which
 * position it takes. Each test makes its player through `start`, directly or by way of
 * `startPlaying`, then raises the element's events by hand. Timers run on a fake clock, so waiting
 * happens only where a test advances it. States are compared either as raw flags or as API states,
 * where -1 means not started, 1 playing and 2 paused.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { PlayerTypes } from '../../base/values/player-numbers';
import { createTimeRanges } from '../../media/time-ranges';
import { PlayerState, StateFlag } from '../state/player-state';
import { makeTestPlayer, type TestPlayer } from './test-player';

/**
 * Kept outside the tests so that the cleanup can dispose the player even when a test fails
 * halfway.
 */
let made: TestPlayer | undefined;

/**
 * Subscribes before it asks for playback, so that `states` also holds the change which this
 * request causes. The array goes on filling while the test runs.
 */
function start(flags?: string, args?: Record<string, unknown>): TestPlayer & { states: number[] } {
  made = makeTestPlayer(flags, args);
  const states: number[] = [];
  made.player.subscribe('statechange', ({ state }) => states.push(state.flags));
  made.player.playback.playVideo();
  return { ...made, states };
}

/**
 * The "playing" event alone doesn't count as a start. The position has to move as well, which is
 * why this plays on to 0.2 seconds.
 */
function startPlaying(flags?: string, args?: Record<string, unknown>) {
  const started = start(flags, args);
  started.page.loadMetadata();
  started.page.raise('playing');
  started.page.playOn(0.2);
  return started;
}

beforeEach(() => {
  vi.useFakeTimers();
});
// The player is disposed while the fake clock is still in place, so that it clears its timers on
// the clock that made them.
afterEach(() => {
  made?.player.dispose();
  vi.useRealTimers();
});

describe('the states of a playback', () => {
  test('follow the element from the start to the end', () => {
    const { player, page, states } = start();
    const started = vi.fn();
    player.subscribe('playbackstarted', started);
    page.loadMetadata();
    page.raise('playing');
    // The position is still 0, so this event is no proof that anything has played.
    page.raise('timeupdate');
    expect(started).not.toHaveBeenCalled();
    page.playOn(0.2);
    // Moves on a second time to show that the start is told just once.
    page.playOn(0.5);
    expect(started).toHaveBeenCalledOnce();
    page.raise('pause', { paused: true });
    page.raise('play', { paused: false });
    page.raise('playing');
    page.raise('ended', { currentTime: 62, ended: true });
    // The first entry is the wait for the first frame. Then come 8 for playing, 4 for the pause, 8
    // again and 14 for the end. "play" and "playing" after the pause make only one entry between
    // them.
    expect(states).toEqual([64 | 8 | 1, 8, 4, 8, 14]);
  });

  test('are told in the order in which they came to be', () => {
    const { player, page } = startPlaying();
    const told: number[] = [];
    // Ends the playback from within the notice of the pause, so a second change arises while the
    // first is still being told. The subscriber below comes later in line, and would hear 14
    // before 4 if the inner change were told at once.
    player.subscribe('statechange', ({ state }) => {
      if (state.flags === 4) player.playback.endPlayback();
    });
    player.subscribe('statechange', ({ state }) => told.push(state.flags));
    page.raise('pause', { paused: true });
    expect(told).toEqual([4, 14]);
  });

  test('stay at the end when the ended video gets a fresh source', () => {
    const { player, page, states } = startPlaying();
    page.playOn(62);
    page.raise('ended', { ended: true, paused: true });
    // Empties the array in place, because the subscriber keeps pushing to this same one. From here
    // on, no change at all is expected.
    states.length = 0;
    player.mediaElement?.stopAndUnload();
    // A fresh source begins at 0 and no longer counts as ended. The player has to bring back the
    // 62 seconds itself, and its seek there must not look like a new playback.
    page.set({ currentTime: 0, ended: false });
    player.recovery.restorePlayback();
    page.loadMetadata();
    page.raise('seeking', { seeking: true });
    page.raise('seeked', { seeking: false });
    expect([page.video.currentTime, states]).toEqual([62, []]);
  });

  test('keep the first error', () => {
    const { player, page } = startPlaying();
    // With a restart ruled out, the error has to reach the state instead of being recovered from.
    vi.spyOn(player.recovery, 'tryRestartPlayback').mockReturnValue(false);
    page.raise('error', { error: { code: 3, message: 'broken' } });
    const { state } = player.states;
    expect(state.errorInfo).toMatchObject({ errorCode: 'fmt.decode', messageKey: 'ZVP_ERROR_GENERIC_WITHOUT_LINK' });
    expect(state.errorInfo?.errorDetail).toMatch(/^mediaElem\.1;msg\.broken/);
    // Neither a different error nor a sign of playback may replace the first error. The check is
    // for the same state object, not just an equal one.
    page.raise('error', { error: { code: 4, message: '' } });
    page.raise('playing');
    expect(player.states.state).toBe(state);
  });

  test('ignore a source that was replaced', () => {
    const { player, page } = startPlaying();
    const { state } = player.states;
    page.raise('pause', { src: '' });
    expect(player.states.state).toBe(state);
  });
});

test('a pause in the moment of the first frame holds, and the next start is told', () => {
  const { player, page, states } = start();
  page.loadMetadata();
  page.raise('playing');
  // The element has begun to play, but hasn't fired an event for this yet.
  page.set({ currentTime: 0.01 });
  // The position is already past 0, so the video counts as started and 1 is told before 2,
  // although "playing" alone had not caused it. A pause before the first picture gives -1 instead,
  // as the next test shows.
  player.playback.pauseVideo();
  page.raise('pause');
  player.playback.playVideo();
  page.raise('playing');
  expect(states.map((flags) => new PlayerState(flags).toApiPlayerState())).toEqual([-1, 1, 2, 1]);
});

test('a pause before the first picture is a pause once that shows, and the start is still to come', () => {
  const { player, page, states } = start();
  const started = vi.fn();
  player.subscribe('playbackstarted', started);
  page.raise('loadstart');
  // Nothing has been shown yet, so this pause is told as a second -1. It becomes 2 only once the
  // metadata is there and the clock has moved on.
  player.playback.pauseVideo();
  page.loadMetadata();
  vi.advanceTimersByTime(100);
  // The flags must equal the paused state exactly, so nothing of the wait for the first frame may
  // remain in them.
  expect([player.states.state.flags, started.mock.calls.length]).toEqual([StateFlag.Paused, 0]);
  player.playback.playVideo();
  page.raise('playing');
  page.playOn(0.2);
  expect(started).toHaveBeenCalledOnce();
  expect(states.map((flags) => new PlayerState(flags).toApiPlayerState())).toEqual([-1, -1, 2, 1]);
});

test('a late "waiting" event from before the start changes no state', () => {
  const { page, states } = start();
  page.loadMetadata();
  // The position moves without an event, and the 100 ms give the player's timers the chance to
  // notice it. "waiting" then arrives after the start, although it tells of the time before.
  page.set({ currentTime: 0.01 });
  vi.advanceTimersByTime(100);
  page.raise('waiting');
  page.raise('playing');
  expect(states.map((flags) => new PlayerState(flags).toApiPlayerState())).toEqual([-1, 1]);
});

test('a standing position buffers, and ends the playback near its end', () => {
  const { player, page } = startPlaying();
  page.playOn(20);
  // The position stands at 20 for 2.5 seconds without any event, which adds the flag 1 to the 8 of
  // playing. The next movement takes it away again.
  vi.advanceTimersByTime(2500);
  expect(player.states.state.flags).toBe(9);
  page.playOn(21);
  expect(player.states.state.flags).toBe(8);
  // The same standstill at 61.5, half a second before the end at 62, is taken for the end, and
  // gives 14 instead of 9.
  page.playOn(61.5);
  vi.advanceTimersByTime(2500);
  expect(player.states.state.flags).toBe(14);
});

test('a paused video buffers only while its file still comes', () => {
  const { player, page } = startPlaying();
  page.playOn(20);
  player.playback.pauseVideo();
  page.raise('seeking', { currentTime: 30, seeking: true });
  // Three seconds lie ahead of the position, from 30 to 33, but the paused video still counts as
  // buffering while more of the file is on its way.
  page.raise('seeked', { seeking: false, buffered: createTimeRanges([30], [33]) });
  vi.advanceTimersByTime(1000);
  expect(player.states.state.isBuffering()).toBe(true);
  // A network state of 1 means that the element is idle. No more data will come by itself, so
  // going on buffering would never end.
  page.raise('suspend', { networkState: 1 });
  vi.advanceTimersByTime(1000);
  expect(player.states.state.flags).toBe(StateFlag.Paused);
});

test('a browser that pauses the video at once has refused to play it', async () => {
  const { player, page } = start();
  const paused = vi.fn();
  player.subscribe('onDompaused', paused);
  // Browsers reject `play` with this error when they don't allow playback without an action by the
  // viewer.
  page.set({ play: () => Promise.reject(new DOMException('', 'NotAllowedError')) });
  page.loadMetadata();
  player.playbackStart.startElementPlayback();
  // The asynchronous form also lets promise callbacks run, which the handling of the rejected
  // `play` needs.
  await vi.advanceTimersByTimeAsync(0);
  expect(paused).toHaveBeenCalledOnce();
  // The mask looks at four flags only: 1024 and 4 must be set, 8 and 1 must not. Other flags are
  // left open.
  expect(player.states.state.flags & (1024 | 8 | 4 | 1)).toBe(1024 | 4);
});

test('a video that the browser refuses to play has not started, even at a later start position', async () => {
  const { player, page, states } = start('', { start: '30' });
  page.set({ play: () => Promise.reject(new DOMException('', 'NotAllowedError')) });
  player.playbackStart.startElementPlayback();
  await vi.advanceTimersByTimeAsync(0);
  page.loadMetadata();
  page.raise('seeked');
  page.raise('timeupdate');
  // The position is 30 because of the start position, not because anything has played. A position
  // above 0 is therefore no proof of a start.
  expect([page.video.currentTime, player.videoData.playbackStarted]).toEqual([30, false]);
  // The viewer taps.
  page.raise('play', { paused: false });
  page.raise('playing');
  page.playOn(30.2);
  expect(player.videoData.playbackStarted).toBe(true);
  // The viewer has never seen the video run, so the refusal must not be told as a pause.
  expect(states.map((flags) => new PlayerState(flags).toApiPlayerState())).not.toContain(2);
});

describe('the start position', () => {
  test('is taken as soon as the element can seek', () => {
    const { player, page } = start('', { start: '30' });
    // A real element is seeking once its position is set, and until the seek is done the playback
    // must not count as started.
    page.set({ seeking: true });
    page.loadMetadata();
    expect([page.video.currentTime, player.videoData.playbackStarted]).toEqual([30, false]);
    page.raise('seeked', { seeking: false });
    page.raise('timeupdate');
    expect(player.videoData.playbackStarted).toBe(true);
  });

  test.each([
    ['an element that forgot it in a pause', 0, 30],
    ['the viewer’s own seek', 5, 5],
  ])('after %s', (_, time, expected) => {
    // In the first case the seek ends at 0, so the player has to set 30 again. In the second, the
    // viewer's 5 must stay.
    const { player, page } = start('', { start: '30' });
    page.loadMetadata();
    page.raise('seeking', { seeking: true });
    player.playback.pauseVideo();
    // Only the viewer's seek announces a new position before it ends. This is what tells it from
    // an element that lost its position.
    if (time) page.raise('seeking', { currentTime: time });
    page.raise('seeked', { currentTime: time, seeking: false });
    expect(page.video.currentTime).toBe(expected);
  });

  test('waits for media that can be sought', () => {
    const { page } = start('', { start: '30' });
    // The element knows its length but offers nothing to seek to yet, so the start position has to
    // be held back.
    page.raise('loadedmetadata', { readyState: 1, duration: 62 });
    page.raise('progress');
    expect(page.video.currentTime).toBe(0);
    const play = vi.spyOn(page.video, 'play');
    // The range from 0 to 62 contains 30, so the seek is now possible and is made at once.
    page.raise('progress', { seekable: { length: 1, start: () => 0, end: () => 62 } });
    expect(page.video.currentTime).toBe(30);
    page.raise('canplay');
    page.raise('canplay');
    // The second "canplay" must not start the element again.
    expect(play).toHaveBeenCalledOnce();
  });
});

test.each([
  ['an ad that has never played fails', PlayerTypes.Ad, true],
  ['a video is only paused', PlayerTypes.Main, false],
])('if a page in the background gets no media, %s', (_, playerType, isError) => {
  // Uses `start` rather than `startPlaying`, because the case of the ad depends on its never
  // having played.
  const { page, player } = start();
  Object.assign(player, { playerType });
  vi.spyOn(player, 'isPageBackground').mockReturnValue(true);
  // Rules out a restart and a suspected server, so that only the player type decides what becomes
  // of the error.
  vi.spyOn(player.recovery, 'tryRestartPlayback').mockReturnValue(false);
  vi.spyOn(player.fileWatch, 'isServerSuspected').mockReturnValue(false);
  page.raise('error', { error: { code: 4 } });
  expect(player.states.state.isError()).toBe(isError);
});
