/*
 * Runs play, speed and seek commands on an application made anew for each test, and watches where
 * they end up: at spies on the player's parts, in raised events, in storage or at the remote
 * module. `start` keeps the application in a shared variable, so that the cleanup can dispose it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getStoredValue, removeStoredValue } from '../../base/storage/stored-values';
import { AppStates, PlayerTypes } from '../../base/values/player-numbers';
import { VideoData } from '../../videodata/video-data';
import type { RemoteModule } from '../modules/module-types';
import { PlayerState, StateFlag } from '../state/player-state';
import { FakeApplication } from './fake-application';

let application: FakeApplication;

function start(args: Record<string, unknown> = {}): FakeApplication {
  application = new FakeApplication(args);
  return application;
}

// The stored speed outlives an application, so a value from an earlier test has to go.
beforeEach(() => removeStoredValue('zv-player-playback-rate'));

afterEach(() => {
  application.dispose();
  vi.restoreAllMocks();
});

test('play starts a cued video, plays a loaded one, and begins an ended one anew', () => {
  const { commands, loading, players, states } = start();
  const { mainPlayer } = players;
  const play = vi.spyOn(mainPlayer.playback, 'playVideo').mockImplementation(() => {});
  const seek = vi.spyOn(mainPlayer.seeking, 'seekTo');
  loading.cueVideoFromVars({ video_id: 'a' });
  commands.startPlayback();
  expect(states.appState).toBe(AppStates.Started);
  expect(mainPlayer.loading.playbackRequested).toBe(true);
  expect(play).not.toHaveBeenCalled();

  commands.startPlayback();
  expect(play).toHaveBeenCalledOnce();

  const ended = StateFlag.Ended | StateFlag.Paused;
  // With Playing also set, the seek to 0 resumes the video by itself, so the count of play calls
  // stays at one. Without it, in the step after this, `playVideo` follows the seek and the count
  // becomes two.
  mainPlayer.states.setPlayerState(new PlayerState(ended | StateFlag.Playing));
  commands.startPlayback();
  expect(play).toHaveBeenCalledOnce();
  expect(seek).toHaveBeenCalledExactlyOnceWith(0, true, undefined);

  mainPlayer.states.setPlayerState(new PlayerState(ended));
  commands.startPlayback();
  expect(play).toHaveBeenCalledTimes(2);
});

test('rates snap to those allowed, are told once, and are not kept for embedded players', () => {
  const { commands, players } = start();
  // Speeds snap towards 1: 1.3 falls to 1.25, while 0.3 rises to 0.5. The six calls raise four
  // events, because 0.2 gives the 0.25 already in force and NaN is turned away before snapping.
  for (const [asked, given] of [
    [1.3, 1.25],
    [0.3, 0.5],
    [5, 2],
    [0.1, 0.25],
    [0.2, 0.25],
    [Number.NaN, 0.25],
  ]) {
    commands.applyPlaybackRate(asked, true);
    expect(players.mainPlayer.playbackRate).toBe(given);
  }
  expect(application.takeRaised('onPlaybackRateChange')).toEqual([[1.25], [0.5], [2], [0.25]]);
  expect(getStoredValue('zv-player-playback-rate')).toBe(0.25);

  application.dispose();
  start({ is_embed: '1', el: 'embedded' }).commands.applyPlaybackRate(2, true);
  expect(players.mainPlayer.playbackRate).toBe(0.25);
  expect(getStoredValue('zv-player-playback-rate')).toBe(0.25);
});

test("the host's seeks spare ads and live videos without a past, and go to the second screen", () => {
  const { commands, players, states } = start();
  const { mainPlayer } = players;
  const seek = vi.spyOn(mainPlayer.seeking, 'seekTo').mockImplementation(() => {});
  mainPlayer.videoData = new VideoData({ video_id: 'a', live_playback: '1' });
  commands.seekFromApi(5);
  // No longer live, so a seek that went to the main player instead of the ad's would reach the
  // spy.
  mainPlayer.videoData = new VideoData({ video_id: 'a' });
  players.setPresentingPlayer(PlayerTypes.Ad);
  const seekAd = vi.spyOn(players.presentingPlayer!.seeking, 'seekTo');
  commands.seekFromApi(5);
  expect([seek, seekAd].map(({ mock }) => mock.calls)).toEqual([[], []]);

  players.setPresentingPlayer(PlayerTypes.Main);
  commands.seekFromApi(5, 0);
  expect(seek).toHaveBeenCalledExactlyOnceWith(5, false, undefined);

  const sendControlCommand = vi.fn();
  application.slots.remote = { loaded: true, sendControlCommand } as unknown as RemoteModule;
  states.setAppState(AppStates.Remote);
  // Goes to the remote module alone: the local player keeps the one seek from before. The omitted
  // flag arrives as true.
  commands.seekFromApi(7);
  expect(sendControlCommand).toHaveBeenCalledExactlyOnceWith('control_seek', 7, true);
  expect(seek).toHaveBeenCalledOnce();
});
