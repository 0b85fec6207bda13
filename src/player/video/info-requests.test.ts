/*
 * Checks which parameters and how many retries the player uses when it asks for a video's data,
 * and that an early request isn't repeated at the start. `requestInfo` puts a mock in place of the
 * sending method, so its tests read the finished address; the last test lets the real code run
 * down to `XMLHttpRequest`.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { parseUrlQuery } from '../../base/net/query-strings';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import { VideoData } from '../../videodata/video-data';
import { makeTestPlayer } from './test-player';

afterEach(() => {
  vi.restoreAllMocks();
});

/** Returns the parameters and the retries of the request that the player sends for a video. */
function requestInfo(args: PlayerArgs) {
  const send = vi.spyOn(VideoData.prototype, 'sendVideoInfoRequest').mockImplementation(() => {});
  const { player } = makeTestPlayer();
  player.setVideoData(new VideoData({ video_id: 'zvSampleAll', ...args }), () => ({}));
  player.loading.startLoad();
  player.dispose();
  // The spy stays until `afterEach`, so a test that calls this function twice may find older calls
  // here, too. The last one belongs to this player.
  const [{ url, maxRetries }] = send.mock.lastCall!;
  return { params: parseUrlQuery(url), maxRetries };
}

test('asks once for a video whose arguments name no formats', () => {
  const { params, maxRetries } = requestInfo({ list: 'PL1', slot_pos: 0 });
  expect(params).toMatchObject({ video_id: 'zvSampleAll', html5: '1', el: 'detailpage', list: 'PL1', width: '640' });
  expect(params.slot_pos).toBe('0');
  expect(params).not.toHaveProperty('vis');
  expect(maxRetries).toBe(2);
});

test('an ad gets no second try', () => {
  expect(requestInfo({ adformat: '2_7' }).maxRetries).toBe(0);
});

test("a second screen's token is never joined by the viewer's own", () => {
  expect(requestInfo({ oauth_token: 'own' }).params).toMatchObject({ access_token: 'own' });
  const { params } = requestInfo({ oauth_token: 'own', vvt: 'screen' });
  expect(params).toMatchObject({ vvt: 'screen' });
  expect(params).not.toHaveProperty('access_token');
});

test('a text that would break the address is left out', () => {
  // The limit lies between the two lengths: 512 characters pass whole, while 600 leave the name
  // with an empty value.
  const { params } = requestInfo({ itct: 'x'.repeat(600), zvrcc: 'y'.repeat(512) });
  expect(params).toMatchObject({ itct: '', zvrcc: 'y'.repeat(512) });
});

test('what was asked before anybody played serves the start', () => {
  const open = vi.spyOn(XMLHttpRequest.prototype, 'open');
  vi.spyOn(XMLHttpRequest.prototype, 'send').mockReturnValue();
  const { player } = makeTestPlayer();
  // Without a base address of the page's own origin, `requestVideoInfoEarly` sends nothing.
  Object.assign(player.config, { baseZvUrl: `${location.origin}/` });
  player.setVideoData(new VideoData({ video_id: 'zvSampleAll' }), () => ({}));
  player.infoRequests.requestVideoInfoEarly();
  // The early request doesn't set `isLoading`, so that check doesn't stop this second call; still,
  // only one request may be opened.
  player.infoRequests.requestVideoInfoEarly();
  player.loading.startLoad();
  expect(open).toHaveBeenCalledOnce();
  player.dispose();
});
