/*
 * Sends expired media addresses through the player's recovery and `AddressRenewal`, and checks
 * which way out is taken: a request to the service or a reload of the whole video. `start`
 * replaces the request with a function that does nothing, so no answer arrives until a test fills
 * the requested data object and calls `notifyDataLoaded`.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { buildQueryString } from '../../base/net/query-strings';
import { PlaybackError } from '../state/playback-error';
import { makeTestPlayer, type TestPlayer } from '../video/test-player';

let made: TestPlayer;

/**
 * `id` tells old and new addresses apart. An `expire` of 1 lies far in the past, so
 * `isFileExpired` holds for the file.
 */
const describeFile = (id: string) => ({
  url_encoded_fmt_stream_map: buildQueryString({
    ...{ itag: '18', type: 'video/mp4; codecs="avc1.42001E"', quality: 'medium' },
    url: `https://r1.zuviovideo.com/videoplayback?id=${id}&expire=1`,
  }),
});

/** `request` asks the service for new addresses, `reload` asks the application to load the whole video again. */
function start() {
  made = makeTestPlayer('', describeFile('old'));
  const { player } = made;
  const request = vi.spyOn(player.infoRequests, 'requestVideoInfo').mockImplementation(() => {});
  const reload = vi.fn();
  player.subscribe('signatureexpired', reload);
  player.playback.playVideo();
  return { ...made, request, reload };
}

function startPlaying() {
  const started = start();
  started.page.loadMetadata();
  started.page.raise('playing');
  started.page.playOn(20);
  return started;
}

afterEach(() => made.player.dispose());

const expiredAddress = () => new PlaybackError('net.badstatus', true, { rc: 403 });

// `isWorthTrying` allows one try before playback has started and ten after. With no renewals yet,
// 0 < 1 and 9 < 10 pass, while 1 < 1 and 10 < 10 don't.
test.each([
  { playbackStarted: false, reloadCount: 0, isRenewed: true },
  { playbackStarted: false, reloadCount: 1, isRenewed: false },
  { playbackStarted: true, reloadCount: 9, isRenewed: true },
  { playbackStarted: true, reloadCount: 10, isRenewed: false },
])('expired addresses are renewed or end playback: %o', ({ playbackStarted, reloadCount, isRenewed }) => {
  const { player, request } = start();
  Object.assign(player.videoData, { playbackStarted, reloadCount });
  player.recovery.onPlaybackError(expiredAddress());
  // Where a renewal is under way by now, this second error must neither send another request nor
  // end playback.
  player.recovery.onPlaybackError(expiredAddress());
  expect(request).toHaveBeenCalledTimes(isRenewed ? 1 : 0);
  expect(player.states.state.isError()).toBe(!isRenewed);
});

test('a video that plays for days gets new addresses as often as they expire', () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const { page, player, request } = startPlaying();
  player.videoData.reloadCount = 10;
  page.playOn(40);
  for (let i = 1; i <= 12; i++) {
    // Six hours exceed the one hour of `GOOD_TIME`, so each round counts its renewals from 0.
    // Otherwise twelve rounds would hit the limit of ten.
    vi.setSystemTime(Date.now() + 6 * 3_600_000);
    player.recovery.onPlaybackError(expiredAddress());
    expect(request).toHaveBeenCalledTimes(i);
    const answer = request.mock.calls[i - 1][0]!;
    answer.setData(describeFile(`new${i}`));
    answer.notifyDataLoaded();
  }
  vi.useRealTimers();
});

test('an element whose address has expired plays on with a new one', () => {
  const { page, player, reload, request } = startPlaying();
  page.raise('error', { error: { code: 2 } });
  page.raise('pause', { paused: true });
  const answer = request.mock.calls[0][0]!;
  answer.setData(describeFile('new'));
  answer.notifyDataLoaded();
  expect(page.video.src).toContain('id=new');
  // A new source begins at 0, so the position 20 below must have been kept and restored.
  page.set({ error: null, currentTime: 0 });
  page.loadMetadata();
  expect([page.video.currentTime, page.video.paused, player.states.state.isPlaying()]).toEqual([20, false, true]);
  expect(reload).not.toHaveBeenCalled();
});

describe('in a pause', () => {
  test('nobody asks for addresses until the next play, and then once', () => {
    const { player, request } = startPlaying();
    player.playback.pauseVideo();
    player.recovery.onPlaybackError(expiredAddress());
    expect([request.mock.calls, player.states.state.flags]).toEqual([[], 4]);
    // A listener may answer with another play command.
    player.subscribe('statechange', () => player.playback.playVideo());
    // `start` sets the step to `Asked` before it sends the request, so the listener's nested play
    // command finds nothing put off.
    player.playback.playVideo();
    expect(request).toHaveBeenCalledOnce();
  });

  test('the whole video is only loaded anew when somebody plays', () => {
    const { player, reload } = startPlaying();
    player.playback.pauseVideo();
    // Without a video ID the service can't be asked, so `start` turns to a reload instead.
    player.videoData.videoId = undefined;
    player.addressRenewal.start();
    expect(reload).not.toHaveBeenCalled();
    player.playback.playVideo();
    expect(reload).toHaveBeenCalledOnce();
    // The step is still `ReloadWanted`, so this error leads to no second reload.
    player.recovery.onPlaybackError(expiredAddress());
    expect(reload).toHaveBeenCalledOnce();
  });
});

test('the whole video isn’t loaded anew under an ad, which has the element', () => {
  const { player, reload } = startPlaying();
  const element = player.mediaElement!;
  // Without an element, the reload is put off even though nobody has paused.
  player.detachMediaElement();
  player.videoData.videoId = undefined;
  player.addressRenewal.start();
  expect(reload).not.toHaveBeenCalled();
  player.attachMediaElement(element);
  player.playback.playVideo();
  expect(reload).toHaveBeenCalledOnce();
});
