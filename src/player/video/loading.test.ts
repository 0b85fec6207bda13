import { expect, test, vi } from 'vitest';
import { makeTestPlayer } from './test-player';

test('playback waits until every module has let it go', () => {
  const { player } = makeTestPlayer();
  player.videoData.requiredModules.push('ad', 'zpc');
  let readyCount = 0;
  player.subscribe('playbackready', () => readyCount++);
  player.loading.requestPlayback();
  player.loading.releasePlaybackHold('ad');
  expect(readyCount).toBe(0);
  player.loading.releasePlaybackHold('zpc');
  player.loading.requestPlayback();
  expect(readyCount).toBe(1);
  player.dispose();
});

test('a live video that brings only its formats makes its manifest from them', () => {
  const { player } = makeTestPlayer('', { live_playback: '1', dash: undefined, url_encoded_fmt_stream_map: undefined });
  player.loading.startLoad();
  expect(player.videoData.manifest?.isManifestless).toBe(true);
  expect(player.resources.loader).not.toBeNull();
  player.dispose();
});

test('what is thrown while a video loads ends in an error', () => {
  const { player } = makeTestPlayer();
  vi.spyOn(player.quality, 'applyQualityConstraint').mockImplementation(() => {
    throw new Error('broken');
  });
  player.playback.playVideo();
  expect(player.states.state.errorInfo).toMatchObject({ errorCode: 'player.exception' });
  player.dispose();
});

test('a preloaded video is ready as soon as somebody wants to play it', () => {
  const { player, page } = makeTestPlayer();
  player.loading.startLoad(true);
  expect(player.states.state.flags).toBe(512 | 64 | 1);
  expect([page.video.src !== '', player.loading.playbackReady]).toEqual([true, false]);
  player.playback.playVideo();
  expect([page.video.paused, player.loading.playbackReady]).toEqual([false, true]);
  player.dispose();
});
