/*
 * Checks what `recovery` does with a failure: it restarts quietly with a new media element, drops
 * the loader, or shows an error with the right text. Each test calls `start` for a player that was
 * told to play, whose `newelementrequired` events land in `published`, then passes in an error and
 * looks at the outcome. Fake time lets the restart interval pass.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setMessages } from '../../base/page/message-table';
import { createPlainUrlFormatSources } from '../../media/format-sources';
import { PlaybackError } from '../state/playback-error';
import { makeTestPlayer, type TestPlayer } from '../video/test-player';

let made: TestPlayer;
let published: string[];

function start(): TestPlayer {
  made = makeTestPlayer();
  published = [];
  made.player.subscribe('newelementrequired', () => published.push('newelementrequired'));
  made.player.playback.playVideo();
  return made;
}

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  made.player.dispose();
  vi.useRealTimers();
});

test('broken media get a new element, but only once in half a minute', () => {
  const { player } = start();
  const [outsideMedia] = createPlainUrlFormatSources([{ url: 'https://outside.example/a.mp4', type: 'video/mp4' }]);
  player.videoData.currentFormatSource = outsideMedia;
  const fail = () => player.recovery.onPlaybackError(new PlaybackError('fmt.unplayable', false));
  fail();
  vi.advanceTimersByTime(10_000);
  fail();
  expect(published).toEqual(['newelementrequired']);
  // Completes 30 seconds since the first restart. The failure at 10 seconds didn't move that mark,
  // so the third one restarts again.
  vi.advanceTimersByTime(20_000);
  fail();
  expect(published).toHaveLength(2);
});

test('media that fail under an ad end nothing: the video asks for them again when its turn comes', () => {
  const { player } = start();
  const dispose = vi.fn();
  player.detachMediaElement();
  // A stub with `dispose` alone is enough, because without a media element the loader is dropped
  // before anything else of it is read.
  Object.assign(player.resources, { loader: { dispose } });
  player.recovery.onPlaybackError(new PlaybackError('net.retryexhausted', true, { e: 'net.timeout' }));
  expect([player.states.state.isError(), dispose.mock.calls.length, player.resources.loader]).toEqual([false, 1, null]);
});

test('what has ended stays so when its media break afterwards', () => {
  const { player } = start();
  player.playback.endPlayback();
  // Spied on only now, so the play command in `start` isn't counted.
  const play = vi.spyOn(player.playback, 'playVideo');
  player.recovery.onPlaybackError(new PlaybackError('fmt.unplayable', false));
  expect([published, play.mock.calls, player.states.state.flags]).toEqual([['newelementrequired'], [], 14]);
});

test('what is paused when its media break keeps a picture, and stays paused', () => {
  const { player, page } = start();
  page.loadMetadata();
  page.raise('playing');
  player.playback.pauseVideo();
  // Empties the element, so a source found afterwards was put there by the recovery.
  player.mediaElement?.stopAndUnload();
  player.recovery.onPlaybackError(new PlaybackError('fmt.unplayable', false));
  expect([page.video.src !== '', page.video.paused]).toEqual([true, true]);
});

// A known key is translated and kept, other text is shown as it is without a key, and an empty
// value falls back to the generic message.
test.each([
  ['ZVP_ERROR_GEO_FAILURE', 'Not in your country', 'ZVP_ERROR_GEO_FAILURE'],
  ['Gone fishing', 'Gone fishing', undefined],
  ['', 'Something failed', 'ZVP_ERROR_GENERIC_WITHOUT_LINK'],
])('an error that names "%s" shows "%s"', (keyOrMessage, message, messageKey) => {
  setMessages({
    ZVP_ERROR_GEO_FAILURE: 'Not in your country',
    ZVP_ERROR_GENERIC_WITHOUT_LINK: 'Something failed',
  });
  const { player } = start();
  player.recovery.setPlayerError('auth', keyOrMessage, 'sec.150');
  expect(player.states.state.errorInfo).toMatchObject({ errorCode: 'auth', errorDetail: 'sec.150', message });
  expect(player.states.state.errorInfo?.messageKey).toBe(messageKey);
});
