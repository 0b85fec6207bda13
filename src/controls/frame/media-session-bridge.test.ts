/*
 * Runs the bridge against a fake session that records the handlers it is given, then drives it
 * from both sides: by calling handlers as the browser would, and by changing the player and
 * raising its events. The steps build on each other, so their order matters.
 */
import { expect, test, vi } from 'vitest';
import { PlayerTypes } from '../../base/values/player-numbers';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { StateFlag } from '../../player/state/player-state';
import { VideoData } from '../../videodata/video-data';
import { MediaSessionBridge } from './media-session-bridge';

test('the media keys follow the player and its lists, and are free again afterwards', () => {
  const application = new FakeApplication();
  const { mainPlayer } = application.players;
  mainPlayer.videoData = new VideoData({ video_id: 'zvSampleAll', title: 'A title', author: 'An author' });
  const api = new PlayerModuleApi(application);
  const handlers: Record<string, ((details?: object) => void) | null> = {};
  const session = {
    metadata: null as MediaMetadata | null,
    playbackState: 'none',
    setActionHandler(action: string, handler: (() => void) | null) {
      // Stands for a browser that doesn't know this action. The bridge must carry on without it,
      // both when a list appears and when it goes.
      if (action === 'previoustrack') throw new TypeError('unknown action');
      handlers[action] = handler;
    },
  };
  const bridge = new MediaSessionBridge(api, session as unknown as MediaSession);
  expect(session.metadata).toMatchObject({ title: 'A title', artist: 'An author', artwork: [{ sizes: '320x180' }] });
  // Undefined rather than null: without a list, the bridge hasn't touched this action at all.
  expect(handlers.nexttrack).toBeUndefined();

  vi.spyOn(api, 'getPlaybackRate').mockReturnValue(1.5);
  const seekBy = vi.spyOn(api, 'seekBy').mockReturnValue();
  handlers.seekbackward!();
  // The step of 5 seconds grows with the playback rate: 5 × 1.5 = 7.5.
  expect(seekBy).toHaveBeenCalledWith(-7.5);

  // The browser's progress bar moves the video, but not an ad.
  const seek = vi.spyOn(application.commands, 'seekPlayer');
  // The ad comes first because the spy's calls add up: none after the ad, then the single seek to
  // 20.
  for (const type of [PlayerTypes.Ad, PlayerTypes.Main]) {
    application.players.setPresentingPlayer(type);
    handlers.seekto!({ seekTime: 20 });
    expect(seek.mock.calls.map(([time]) => time)).toEqual(type === PlayerTypes.Ad ? [] : [20]);
  }

  mainPlayer.states.setPlayerState(mainPlayer.states.state.nextPlayerState(StateFlag.Playing));
  expect(session.playbackState).toBe('playing');
  const { metadata } = session;
  for (const isList of [true, false]) {
    application.playlists.replacePlaylist(isList ? { list: 'PLx', video: [], fetch: 0 } : undefined);
    // The bridge looks for a list only when the video data change, so replacing the playlist alone
    // would not update the handlers.
    application.events.raiseInternalEvent('videodatachange', 'dataupdated', mainPlayer.videoData);
    expect(Boolean(handlers.nexttrack)).toBe(isList);
  }
  // The metadata object hasn't been replaced: a new one would make browsers fetch the picture again.
  expect(session.metadata).toBe(metadata);

  bridge.dispose();
  // Released actions stay in the record as null, which the filter removes.
  expect(Object.values(handlers).filter(Boolean)).toEqual([]);
  expect(session).toMatchObject({ metadata: null, playbackState: 'none' });
  application.dispose();
});
