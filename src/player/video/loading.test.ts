/*
 * Checks how a video gets from its arguments to playback, and what can delay or stop it on the
 * way. Without an early picture, loading runs to its end inside the call, so the tests can assert
 * straight after it. The last group sets an early picture, which spreads the steps over later
 * tasks, and records which events still come.
 */
import { expect, test, vi } from 'vitest';
import { type EarlyPicture, setEarlyPicture } from '../../media/early-picture';
import { VideoData } from '../../videodata/video-data';
import { makeTestPlayer, type TestPlayer } from './test-player';

test('playback waits until every module has let it go', () => {
  const { player } = makeTestPlayer();
  // Must happen before the load starts: `loadFormats` copies this list into `playbackHolds`, so a
  // name added later would hold nothing back.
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
  // The load isn't repeated, because `loadStarted` is set. With `capabilitiesKnown` already true,
  // the request makes playback ready within this call.
  player.playback.playVideo();
  expect([page.video.paused, player.loading.playbackReady]).toEqual([false, true]);
  player.dispose();
});

/**
 * The log holds what is still heard after the interruption. A pause leaves `playbackRequested`
 * set, so the player gets ready all the same, whereas an error, another video or disposal makes
 * the waiting steps drop out.
 */
const interruptions: Record<string, [interrupt: (player: TestPlayer['player']) => void, log: string[]]> = {
  nothing: [() => {}, ['dataloaded', 'ready playing']],
  'a play command': [(player) => player.playback.playVideo(), ['dataloaded', 'ready playing']],
  'a pause': [(player) => player.playback.pauseVideo(), ['dataloaded', 'ready']],
  'an error': [(player) => player.recovery.setPlayerError('auth'), []],
  'another video': [(player) => player.setVideoData(new VideoData({ video_id: 'b' }), () => ({})), ['newdata']],
  'the end of the player': [(player) => player.dispose(), []],
};

test.each(Object.keys(interruptions))(
  'while a picture shows a video loads in steps; %s may come between',
  async (name) => {
    const { player } = makeTestPlayer();
    const [interrupt, expected] = interruptions[name];
    const log: string[] = [];
    player.subscribe('internalvideodatachange', (reason) => log.push(reason));
    player.subscribe('playbackready', () =>
      log.push(`ready${player.states.state.isEffectivelyPlaying() ? ' playing' : ''}`),
    );
    setEarlyPicture({ answers: new Map() } as EarlyPicture);
    player.playback.playVideo();
    expect(log).toEqual([]);
    interrupt(player);
    // An empty expected log would satisfy `waitFor` at once, so this gives a step that wrongly
    // survived the time to show itself.
    await new Promise((resolve) => setTimeout(resolve, 20));
    await vi.waitFor(() => expect(log).toEqual(expected));
    setEarlyPicture(undefined);
    player.dispose();
  },
);
