import { expect, test, vi } from 'vitest';
import { PlayerTypes } from '../../base/values/player-numbers';
import { FakeApplication } from './fake-application';

test('each camera goes on where the last one was, as fast, and with the same choice', () => {
  const application = new FakeApplication();
  const { cameras, commands, players } = application;
  const feeds = [{ id: 'a' }, { id: 'b', title: 'From the left, near & far' }];
  Object.assign(players.mainPlayer.videoData, { videoId: 'a', multifeedMetadataList: feeds });
  commands.applyPlaybackRate(2);
  const getCurrentTime = vi.spyOn(players, 'getCurrentTime').mockReturnValue(20);
  cameras.switchToCamera(1);
  const camera = players.presentingPlayer!;
  expect([cameras.playerType, camera.playbackRate]).toEqual([PlayerTypes.Camera, 2]);
  expect(camera.videoData).toMatchObject({ videoId: 'b', startSeconds: 20, multifeedMetadataList: feeds });

  getCurrentTime.mockReturnValue(30);
  const seekTo = vi.spyOn(players.mainPlayer.seeking, 'seekTo');
  cameras.switchToCamera(0);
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
  const load = vi.spyOn(loading, 'loadVideoIntoPlayer');
  players.mainPlayer.publish('reloadrequired');
  expect(load).not.toHaveBeenCalled();
  camera.publish('reloadrequired');
  expect([load.mock.calls.length, players.presentingPlayer]).toEqual([1, camera]);
  const reloaded = { videoId: 'b', startSeconds: 20, clipStart: 0, multifeedMetadataList: feeds, reloadCount: 1 };
  expect(camera.videoData).toMatchObject(reloaded);

  players.setPresentingPlayer(PlayerTypes.Ad);
  players.presentingPlayer!.publish('signatureexpired');
  camera.publish('reloadrequired');
  expect(load).toHaveBeenCalledOnce();
  application.dispose();
});
