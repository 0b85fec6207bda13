/*
 * Checks how playback moves between the camera feeds of one video, using a fake application whose
 * parts are driven directly. Index 0 stands for the main player, and index 1 is shown by a
 * separate camera player that gets its own video data. The tests set the current time through
 * spies, as no media plays, and then look at the presenting player, the seeks and the raised state
 * changes. Each test disposes its own application.
 */
import { expect, test, vi } from 'vitest';
import { PlayerTypes } from '../../base/values/player-numbers';
import { type PlayerStateChange, StateFlag } from '../state/player-state';
import { FakeApplication } from './fake-application';

test('each camera goes on where the last one was, as fast, and with the same choice', () => {
  const application = new FakeApplication();
  const { cameras, commands, players } = application;
  // The comma and the ampersand in the title must survive when the list is passed on to the
  // camera's video data.
  const feeds = [{ id: 'a' }, { id: 'b', title: 'From the left, near & far' }];
  Object.assign(players.mainPlayer.videoData, { videoId: 'a', multifeedMetadataList: feeds });
  commands.applyPlaybackRate(2);
  // The time 20 is read at the switch and becomes the camera's `startSeconds`.
  const getCurrentTime = vi.spyOn(players, 'getCurrentTime').mockReturnValue(20);
  cameras.switchToCamera(1);
  const camera = players.presentingPlayer!;
  expect([cameras.playerType, camera.playbackRate]).toEqual([PlayerTypes.Camera, 2]);
  expect(camera.videoData).toMatchObject({ videoId: 'b', startSeconds: 20, multifeedMetadataList: feeds });

  getCurrentTime.mockReturnValue(30);
  const seekTo = vi.spyOn(players.mainPlayer.seeking, 'seekTo');
  cameras.switchToCamera(0);
  // The main player still holds its video, so the way back is a seek to 30.
  expect([cameras.playerType, seekTo.mock.lastCall?.[0]]).toEqual([PlayerTypes.Main, 30]);
  application.dispose();
});

test('the camera that is shown is loaded again at its time after a failure, and no other player', () => {
  const application = new FakeApplication();
  const { cameras, loading, players } = application;
  const feeds = [{ id: 'a' }, { id: 'b' }];
  loading.loadVideoFromVars({ video_id: 'a' });
  players.mainPlayer.videoData.multifeedMetadataList = feeds;
  cameras.switchToCamera(1);
  const camera = players.presentingPlayer!;
  vi.spyOn(camera.seeking, 'getCurrentTime').mockReturnValue(20);
  // Set up after the switch, so that only loads caused by the failures are counted.
  const load = vi.spyOn(loading, 'loadVideoIntoPlayer');
  // The main player isn't shown at this point, so its request must not load anything.
  players.mainPlayer.publish('reloadrequired');
  expect(load).not.toHaveBeenCalled();
  camera.publish('reloadrequired');
  expect([load.mock.calls.length, players.presentingPlayer]).toEqual([1, camera]);
  // The camera resumes at 20 while `clipStart` stays 0, so the reload doesn't cut off the part
  // before that time.
  const reloaded = { videoId: 'b', startSeconds: 20, clipStart: 0, multifeedMetadataList: feeds, reloadCount: 1 };
  expect(camera.videoData).toMatchObject(reloaded);

  // With an ad on the screen, neither the ad's failure nor that of the hidden camera may cause a
  // second load.
  players.setPresentingPlayer(PlayerTypes.Ad);
  players.presentingPlayer!.publish('signatureexpired');
  camera.publish('reloadrequired');
  expect(load).toHaveBeenCalledOnce();
  application.dispose();
});

test('the way back to the first camera reports no old end, and leaves the screen to an ad that is due', () => {
  const application = new FakeApplication();
  const { cameras, players } = application;
  const feeds = [{ id: 'a' }, { id: 'b' }];
  Object.assign(players.mainPlayer.videoData, { videoId: 'a', multifeedMetadataList: feeds });
  cameras.switchToCamera(1);
  players.presentingPlayer!.playback.endPlayback();
  cameras.switchToCamera(0);
  // Discards the changes raised so far, among them the real end of the camera's video. Only those
  // of the next switch are examined.
  application.takeRaised('presentingplayerstatechange');
  cameras.switchToCamera(1);
  const changes = application.takeRaised('presentingplayerstatechange') as [PlayerStateChange][];
  expect(changes.some(([{ state }]) => state.hasStateFlag(StateFlag.Ended))).toBe(false);

  // Lets an ad take the screen in the middle of the switch. The switch must then leave the ad
  // presenting, and without an error.
  vi.spyOn(players.mainPlayer.seeking, 'seekTo').mockImplementation(() => players.setPresentingPlayer(PlayerTypes.Ad));
  cameras.switchToCamera(0);
  const { playerType, states } = players.presentingPlayer!;
  expect([playerType, states.state.isError()]).toEqual([PlayerTypes.Ad, false]);
  application.dispose();
});
