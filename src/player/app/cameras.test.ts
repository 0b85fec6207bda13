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
