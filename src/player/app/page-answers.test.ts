/*
 * Plays a host page that calls the player from inside its own event listeners, and checks that the
 * news still arrives in order, with the current state last. `start` prepares a playing video and
 * the reacting listener, a step such as `load` or `showAd` then causes the event, and the
 * collected states are compared with the table.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { PlayerTypes } from '../../base/values/player-numbers';
import type { AdModule } from '../modules/module-types';
import { PlayerState, StateFlag } from '../state/player-state';
import { FakeApplication } from './fake-application';

let application: FakeApplication;

/**
 * Starts a video. When `event` first has `value`, the host page reacts at once with `answer`. Returns the states that
 * the page gets.
 */
function start(event: string, value: unknown, answer: (application: FakeApplication) => void): unknown[] {
  application = new FakeApplication();
  const { events, loading, players, states } = application;
  events.internalChannel.subscribe('presentingplayerstatechange', ({ state }) => states.reportPlayerState(state));
  loading.loadVideoFromVars({ video_id: 'a' });
  players.mainPlayer.states.setPlayerState(new PlayerState(StateFlag.Playing));
  let isAnswered = false;
  const heard: unknown[] = [];
  events.publicChannel.subscribe(event, (told) => {
    if (isAnswered || told !== value) return;
    // Set before the answer runs, because the answer can bring the same value again. Pausing a
    // loading video, for instance, ends in a second -1, which must not pause once more.
    isAnswered = true;
    answer(application);
  });
  // Subscribed after the reacting listener, so a state that the answer delivered too early would
  // be recorded ahead of the one that caused it.
  events.publicChannel.subscribe('onStateChange', (state) => heard.push(state));
  return heard;
}

afterEach(() => {
  application.dispose();
  vi.restoreAllMocks();
});

const play = ({ commands }: FakeApplication) => commands.startPlayback();
const pause = ({ commands }: FakeApplication) => commands.pausePlayback();
const stop = ({ loading }: FakeApplication) => loading.stopPlayback();
const load = ({ loading }: FakeApplication) => loading.loadVideoFromVars({ video_id: 'b' });
const cue = ({ loading }: FakeApplication) => loading.cueVideoFromVars({ video_id: 'b' });
const fail = ({ players }: FakeApplication) => players.mainPlayer.recovery.setPlayerError('auth');

/** Shows an ad that ends at once. The player then goes back to the video. */
function showAd({ events, players }: FakeApplication): void {
  players.setPresentingPlayer(PlayerTypes.Ad);
  events.internalChannel.subscribe('presentingplayerstatechange', () => players.stopPresentingPlayer(PlayerTypes.Ad));
  players.presentingPlayer!.states.setPlayerState(new PlayerState(StateFlag.Ended | StateFlag.Playing));
}

function endWithAd(application: FakeApplication): void {
  const { players, slots } = application;
  // This object has nothing but `isEndPending`, so it fills the slot only while the video ends and
  // is gone before the ad's player appears.
  slots.ad = { isEndPending: () => true } as unknown as AdModule;
  players.mainPlayer.states.setPlayerState(new PlayerState(StateFlag.Ended));
  slots.ad = null;
  showAd(application);
}

type Step = (application: FakeApplication) => void;

// In the first row, loading reports -1 and the page pauses at once. A 3 still follows, and a
// closing -1 then tells the page that nothing plays, which agrees with `isPlaying`.
test.for<[name: string, act: Step, event: string, value: unknown, answer: Step, heard: number[], isPlaying: boolean]>([
  ['pauses a video that loads', load, 'onStateChange', -1, pause, [-1, 3, -1], false],
  ['stops a video that buffers after an ad', showAd, 'onStateChange', 3, stop, [3, -1, 5], false],
  ['stops a video that loads', load, 'onStateChange', -1, stop, [-1, 3, -1, 5], false],
  ['plays a video that is being cued', cue, 'onStateChange', -1, play, [-1, 5, -1, 3], true],
  ['loads another video after one that fails', fail, 'onError', 150, load, [-1, 3], true],
  ['loads another video after the ad at the end', endWithAd, 'onStateChange', 0, load, [0, -1, 3], true],
])('a page that %s gets the current state last', ([, act, event, value, answer, expected, isPlaying]) => {
  // The listeners are added after the first video has started, so `heard` begins with the states
  // that `act` causes.
  const heard = start(event, value, answer);
  act(application);
  expect(heard).toEqual(expected);
  expect(application.players.mainPlayer.states.state.isEffectivelyPlaying()).toBe(isPlaying);
});

test('if a page corrects a speed or a volume, all listeners get the correction last', () => {
  application = new FakeApplication();
  const { commands, events, volume } = application;
  const heard: unknown[] = [];
  // The correction raises the event again from within. That ends after one round, because
  // `applyPlaybackRate` returns when the rate is 2 already.
  events.publicChannel.subscribe('onPlaybackRateChange', () => commands.applyPlaybackRate(2));
  events.publicChannel.subscribe('onVolumeChange', () => volume.setVolumeState({ volume: 60, muted: false }));
  events.internalChannel.subscribe('onPlaybackRateChange', (rate) => heard.push(rate));
  events.internalChannel.subscribe('onVolumeChange', ({ volume }) => heard.push(volume));
  commands.applyPlaybackRate(1.5);
  volume.setVolumeState({ volume: 30, muted: false });
  expect(heard).toEqual([1.5, 2, 30, 60]);
});
