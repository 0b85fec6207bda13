/*
 * Drives the controller from both ends and checks what comes out at the other. Screen reports go
 * in through a fake connection and must show up in the shared `presentation`, while host calls on
 * the fake application must end up as commands in `connection.sent`. Fake timers stand in for the
 * progress, volume, seek and end timers, so a test has to advance the clock before it can see a
 * delayed effect.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AppStates, PlayerTypes } from '../../base/values/player-numbers';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import type { RemoteModule } from '../../player/modules/module-types';
import { PlayerState } from '../../player/state/player-state';
import { ProxyState } from './connection/divanix-connection';
import { FakeConnection } from './connection/fake-connection';
import { RemotePlayerState } from './connection/remote-player-context';
import { RemotePlayerController, type RemotePresentation } from './remote-player-controller';

let application: FakeApplication;
let connection: FakeConnection;
let controller: RemotePlayerController;
let presentation: RemotePresentation & { loaded: boolean; getCurrentTime(): number };

beforeEach(() => {
  vi.useFakeTimers();
  application = new FakeApplication();
  // The video is cued before the controller exists, because the constructor already compares the
  // page's video with the screen's. The length is what the player shows as the time after the end.
  application.loading.cueVideoFromVars({ video_id: 'v', length_seconds: '60' });
  const presentingState = new PlayerState();
  // Reads the variable at each call, so it returns the time that the controller has written last.
  const getCurrentTime = () => presentation.currentTime;
  presentation = { loaded: true, presentingState, currentTime: 0, getCurrentTime, describeError: () => 'Error on TV' };
  application.slots.remote = presentation as unknown as RemoteModule;
  application.states.setAppState(AppStates.Remote);
  connection = new FakeConnection();
  controller = new RemotePlayerController(presentation, new PlayerModuleApi(application), connection.makeProxy());
});

afterEach(() => {
  // Both are disposed while the fake clock is still installed, because their timers were started
  // on it.
  controller.dispose();
  application.dispose();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const seek = (time: number, isFinal = true) => controller.dispatchControlCommand('control_seek', time, isFinal);

test.each([
  [RemotePlayerState.Playing, 1, 12],
  [RemotePlayerState.AdPlaying, 1, 12],
  [RemotePlayerState.Buffering, 3, 12],
  [RemotePlayerState.Paused, 2, 12],
  [RemotePlayerState.Ended, 0, 60],
])('the screen in state %d is the state %d for the host', (playerState, hostState, time) => {
  connection.report({ playerState, playerTime: 12 });
  expect([presentation.presentingState.toApiPlayerState(), presentation.currentTime]).toEqual([hostState, time]);
  // This state has no entry in the controller's table of flags, so the state presented before has
  // to survive the report.
  connection.report({ playerState: 5 });
  expect(presentation.presentingState.toApiPlayerState()).toBe(hostState);
});

test('the end of an ad is the end of the video only if the screen had reported that before', () => {
  const { AdEnded, AdPlaying, Buffering, Ended, Playing } = RemotePlayerState;
  // The first `AdEnded` comes before any end of the video and counts as buffering, 3. `Ended` then
  // sets a mark that the following `AdPlaying` leaves alone, so the second `AdEnded` gives 0.
  const hostStates = [Playing, AdPlaying, AdEnded, Buffering, Ended, AdPlaying, AdEnded].map((playerState) => {
    connection.report({ playerState });
    return presentation.presentingState.toApiPlayerState();
  });
  expect(hostStates).toEqual([1, 1, 3, 3, 0, 1, 0]);
  // Loading clears that mark even though the id is the same. Otherwise the next ad's end would
  // pass for the end of the new video.
  application.loading.loadVideoFromVars({ video_id: 'v' });
  connection.report({ playerState: AdEnded });
  expect(presentation.presentingState.toApiPlayerState()).toBe(3);
});

test('time goes on between the reports, and stands still while the connection is being mended', () => {
  connection.report({ playerState: RemotePlayerState.Playing, playerTime: 12 });
  // Three rounds of the 500 ms progress timer. Each reads the context's running time anew, which
  // gives 12 + 1.5 = 13.5.
  vi.advanceTimersByTime(1500);
  expect(presentation.currentTime).toBe(13.5);
  expect(application.takeRaised('onVideoProgress').pop()).toEqual([13.5]);
  connection.publish('proxyStateChange', ProxyState.Reconnecting);
  vi.advanceTimersByTime(5000);
  expect(presentation.currentTime).toBe(13.5);
  // Dropped rather than queued: while reconnecting, only a stop is passed on.
  controller.dispatchControlCommand('control_pause');
  connection.publish('proxyStateChange', ProxyState.Connected);
  // The context's clock has run on during the interruption, so the shown time jumps to 12 + 1.5 +
  // 5 = 18.5.
  expect([presentation.currentTime, connection.sent]).toEqual([18.5, []]);
});

test('the host hears once that the screen refuses the video', () => {
  connection.report({ playerState: RemotePlayerState.Refused });
  // Makes the controller present the refusal again. An equal state is ignored, so no second error
  // is raised.
  connection.report({ volume: 20 });
  expect(application.takeRaised('onError')).toEqual([[5]]);
  expect(application.takeRaised('onDetailedError')).toMatchObject([[{ errorCode: 'qrx.remoteerror' }]]);
});

test('seeks reach the screen once per second, a drag with its end, and none during an ad', () => {
  seek(5, false);
  vi.advanceTimersByTime(1000);
  // 10 goes out at once. 20 and 30 fall into the same second, at whose end only the latest is
  // sent.
  for (const time of [10, 20, 30]) seek(time);
  vi.advanceTimersByTime(1000);
  connection.report({ playerState: RemotePlayerState.AdPlaying });
  // Discarded before it reaches the throttle, so it isn't made up for after the ad.
  seek(40);
  vi.advanceTimersByTime(1000);
  connection.report({ playerState: RemotePlayerState.Playing, liveIngestionTime: 1, seekableEnd: 50 });
  // Stands for the newest moment of a live stream and is cut to the seekable end: min(∞, 50) = 50.
  seek(Number.POSITIVE_INFINITY);
  expect(connection.sent).toEqual([10, 30, 50].map((newTime) => ['seekTo', { newTime }]));
});

test('where a video was on this device belongs to that video alone, and lasts if the screen refuses it', () => {
  connection.report({ playerState: RemotePlayerState.Playing, playerTime: 30 });
  // A refusal with time 0 must not overwrite the 30 seconds. They become `stoppedAt` when the
  // screen turns to another video.
  connection.report({ playerState: RemotePlayerState.Refused, playerTime: 0 });
  connection.report({ videoId: 'other' });
  expect(controller.stoppedAt).toBe(30);

  controller.watchedUntil = 40;
  // Resets `watchedUntil`. If the 40 outlived the change, the start of the next video would send a
  // seek to it.
  application.loading.cueVideoFromVars({ video_id: 'next' });
  connection.report({ videoId: 'next', playerState: RemotePlayerState.Playing });
  expect(connection.sent).toEqual([]);
});

test('what the host loads starts on the screen, also the same video from another place', () => {
  application.loading.loadVideoFromVars({ video_id: 'v', start: '40' });
  application.loading.loadVideoFromVars({ video_id: 'w' });
  // Changes the context without an event, as if the screen had another video. The pause is then
  // ignored, but the seek sends the whole video again, starting at 7.
  connection.context.setVideo('other');
  controller.dispatchControlCommand('control_pause');
  seek(7);
  expect(connection.sent).toEqual([
    ['setPlaylist', { videoId: 'v', currentIndex: 0, currentTime: 40 }],
    ['setPlaylist', { videoId: 'w', currentIndex: 0 }],
    ['setPlaylist', { videoId: 'w', currentIndex: 0, currentTime: 7 }],
  ]);
});

test('the screen stops when the host cues another video, but not if somebody else has chosen what it plays', () => {
  const cue = (id: string) => application.loading.cueVideoFromVars({ video_id: id }, PlayerTypes.Main);
  const takeCommands = () => connection.sent.splice(0).map(([command]) => command);
  cue('v');
  expect(takeCommands()).toEqual([]);
  cue('w');
  expect(takeCommands()).toEqual(['stopVideo']);

  // The screen hasn't confirmed the list's video yet.
  application.playlists.replacePlaylist({ list: 'PLx', fetch: 0, video: [{ video_id: 'a' }] });
  // Sending the video already counts as having it on the screen, so the next cue has to stop it.
  application.playlists.playVideoAt(0);
  cue('w');
  expect(takeCommands()).toEqual(['setPlaylist', 'stopVideo']);

  // Now the screen's video isn't the page's, so cueing must leave it running.
  connection.report({ videoId: 'other', playerState: RemotePlayerState.Playing });
  cue('v');
  expect(takeCommands()).toEqual([]);
});

test('for a second after a change here the volume is the viewer’s, then the screen’s', () => {
  application.volume.setVolumeState({ volume: 40, muted: false });
  connection.report({ volume: 70 });
  expect(application.volume.state.volume).toBe(40);
  // The end of the timer applies the screen's 70. That change isn't sent back, because it equals
  // what the screen has reported.
  vi.advanceTimersByTime(1000);
  expect(application.volume.state.volume).toBe(70);
  expect(connection.sent).toEqual([['setVolume', { volume: 40, muted: false }]]);
});

test('what the screen plays next by itself gives way to a list that only the page knows, a choice there does not', () => {
  application.playlists.replacePlaylist({ playlist: 'v,w', fetch: 0 });
  const moveOn = vi.spyOn(application.reactions, 'moveOn');
  connection.publish('autoplayUpNext', 'announced');
  // Only the last step counts: the announced video must directly follow the page's video while
  // that plays. The first "announced" comes after "chosen", which has already reset the
  // presentation to unstarted.
  const calls = ['chosen', 'announced', 'v', 'announced'].map((videoId) => {
    connection.context.update({ videoId });
    // Has to precede the report, as the controller judges the move by the state presented until
    // then.
    connection.publish('remoteQueueChange');
    connection.report({ playerState: RemotePlayerState.Playing });
    vi.advanceTimersByTime(0);
    return moveOn.mock.calls.length;
  });
  expect(calls).toEqual([0, 0, 0, 1]);

  // Some screens report right after the end that the video is unstarted.
  for (const playerState of [RemotePlayerState.Ended, RemotePlayerState.Unstarted]) {
    connection.report({ videoId: 'v', playerState });
  }
  vi.advanceTimersByTime(0);
  expect(moveOn).toHaveBeenCalledTimes(2);

  connection.report({ videoId: 'v', playerState: RemotePlayerState.Ended });
  // Cueing stops the pending end timer, so the old video's end can't move the new list on.
  application.loading.cueVideoFromVars({ playlist: 'x,y', fetch: '0' });
  vi.advanceTimersByTime(0);
  expect(moveOn).toHaveBeenCalledTimes(2);
});

test('of a shuffled list the screen is told and tells places in the order of the items', () => {
  const { playlists, players } = application;
  const video = ['a', 'b', 'c'].map((id) => ({ video_id: id }));
  playlists.replacePlaylist({ list: 'PLx', fetch: 0, video });
  vi.spyOn(Math, 'random').mockReturnValue(0);
  playlists.playlist!.setShuffle(true);
  expect(playlists.playlist!.order).toEqual([2, 0, 1]);
  // 2 is a place in the shuffled order, where item 1, "b", stands. The screen is sent the item's
  // own index, 1.
  playlists.playVideoAt(2);
  expect(connection.sent).toEqual([['setPlaylist', { videoId: 'b', currentIndex: 1 }]]);

  // The reverse way: the screen's index 2 is item "c", which stands first in the order, so the
  // playlist's index becomes 0.
  connection.context.update({ listId: 'PLx', videoId: 'c', index: 2 });
  connection.publish('remoteQueueChange');
  expect([players.getMainVideoData().videoId, playlists.playlist!.index]).toEqual(['c', 0]);
});
