/*
 * Checks how a player gets over failed playback: by asking for new addresses, by asking for a new
 * element, or by ending in an error with a fitting message. Recovery doesn't do all of this
 * itself; it publishes an event, and the tests either record it or answer it as a host page would.
 * `start` gives a player that has been told to play, with its two recovery events collected in
 * `published`. The clock is faked, so that waiting times can be stepped through.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { buildQueryString } from '../../base/net/query-strings';
import { setMessages } from '../../base/page/message-table';
import { createPlainUrlFormatSources } from '../../media/format-sources';
import { PlaybackError } from '../state/playback-error';
import { makeTestPlayer, type TestPlayer } from './test-player';

let made: TestPlayer;
let published: string[];

function start(): TestPlayer {
  made = makeTestPlayer();
  published = [];
  // Subscribed before `playVideo`, so a request that is published during the start would be
  // noticed as well.
  made.player.subscribe('signatureexpired', () => published.push('signatureexpired'));
  made.player.subscribe('newelementrequired', () => published.push('newelementrequired'));
  made.player.playback.playVideo();
  return made;
}

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  // Disposes the player while the fake clock is still in place, because timers created under it
  // have to be cleared there.
  made.player.dispose();
  vi.useRealTimers();
});

const expiredAddress = () => new PlaybackError('net.badstatus', true, { rc: 403 });

describe('expired addresses', () => {
  // The limit depends on whether playback has started: before that one reload is allowed,
  // afterwards ten. The rows test both sides of each limit, 0 and 1, then 9 and 10.
  test.each([
    { playbackStarted: false, reloadCount: 0, isRenewed: true },
    { playbackStarted: false, reloadCount: 1, isRenewed: false },
    { playbackStarted: true, reloadCount: 9, isRenewed: true },
    { playbackStarted: true, reloadCount: 10, isRenewed: false },
  ])('are renewed or end playback: %o', ({ playbackStarted, reloadCount, isRenewed }) => {
    const { player } = start();
    Object.assign(player.videoData, { playbackStarted, reloadCount });
    player.recovery.onPlaybackError(expiredAddress());
    expect(published).toEqual(isRenewed ? ['signatureexpired'] : []);
    expect(player.states.state.isError()).toBe(!isRenewed);
  });

  test('wait for the next play while paused, without an error', () => {
    const { player, page } = start();
    page.loadMetadata();
    page.raise('playing');
    page.playOn(1);
    player.playback.pauseVideo();
    player.recovery.onPlaybackError(expiredAddress());
    // Compares the whole flag value, so an additional error flag would fail here. The request for
    // new addresses comes only with the next `playVideo`.
    expect([published, player.states.state.flags]).toEqual([[], 4]);
    player.playback.playVideo();
    expect(published).toEqual(['signatureexpired']);
  });
});

test('an element whose address has expired plays on with a new one', () => {
  const describe = (id: string) => ({
    url_encoded_fmt_stream_map: buildQueryString({
      ...{ itag: '18', type: 'video/mp4; codecs="avc1.42001E"', quality: 'medium' },
      url: `https://r1.zuviovideo.com/videoplayback?id=${id}&expire=1`,
    }),
  });
  made = makeTestPlayer('', describe('old'));
  const { player, page } = made;
  const reload = vi.fn();
  player.subscribe('signatureexpired', () => player.recovery.renewAddresses(reload));
  // Keeps the request from being sent. The test gives the answer itself, through the video data
  // that was passed to the call.
  const request = vi.spyOn(player.infoRequests, 'requestVideoInfo').mockImplementation(() => {});
  player.playback.playVideo();
  page.loadMetadata();
  page.raise('playing');
  page.playOn(20);

  page.raise('error', { error: { code: 2 } });
  // The element stops because of its error, not because of the viewer. The player must not take
  // this for a wish to pause, or it would stand still after the renewal.
  page.raise('pause', { paused: true });
  const answer = request.mock.calls[0][0]!;
  answer.setData(describe('new'));
  answer.notifyDataLoaded();
  expect(page.video.src).toContain('id=new');
  // A new source begins at 0 and without an error. The 20 seconds expected below must therefore
  // come from what the player has kept.
  page.set({ error: null, currentTime: 0 });
  page.loadMetadata();
  expect([page.video.currentTime, page.video.paused, player.states.state.isPlaying()]).toEqual([20, false, true]);
  expect(reload).not.toHaveBeenCalled();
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
  // Now 30 seconds have passed since the first failure, but only 20 since the refused one. So a
  // refused failure doesn't make the wait start anew.
  vi.advanceTimersByTime(20_000);
  fail();
  expect(published).toHaveLength(2);
});

test('what has ended stays so when its media break afterwards', () => {
  const { player } = start();
  player.playback.endPlayback();
  // Spied on after `start`, which calls `playVideo` itself, so the list holds only calls caused by
  // the failure.
  const play = vi.spyOn(player.playback, 'playVideo');
  player.recovery.onPlaybackError(new PlaybackError('fmt.unplayable', false));
  expect([published, play.mock.calls, player.states.state.flags]).toEqual([['newelementrequired'], [], 14]);
});

// The first row finds its text by the key and keeps the key. The second has no entry in the table,
// so it is shown as it stands, without a key. The third ends with the general message and that
// message's key.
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
  // Checked separately, because `toMatchObject` with an undefined value would demand that the
  // property exists.
  expect(player.states.state.errorInfo?.messageKey).toBe(messageKey);
});
