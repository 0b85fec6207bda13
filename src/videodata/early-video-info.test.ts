import { afterEach, expect, test, vi } from 'vitest';
import { continueEarlyRequest, requestVideoInfoEarly, takeEarlyVideoInfo } from './early-video-info';

afterEach(() => vi.unstubAllGlobals());

test('an early answer serves the same request once, and no other', () => {
  const sentUrls: string[] = [];
  class SilentXhr extends EventTarget {
    open(_method: string, url: string) {
      sentUrls.push(url);
    }
    setRequestHeader() {}
    send() {}
    abort() {}
  }
  vi.stubGlobal('XMLHttpRequest', SilentXhr);
  const cpn = 'nonce';
  const page = { video_id: 'v', el: 'embedded', is_embed: '1', autoplay: '1', BASE_ZV_URL: `${location.origin}/` };

  for (const change of [
    ...[{ autoplay: '0' }, { video_id: '' }, { BASE_ZV_URL: 'https://www.zuvio.com/' }],
    // For these pages, no early request is sent: they have the formats already, or only the player can send the
    // request.
    ...[{ dashmpd: 'd' }, { ps: 'x' }, { force_ads_url: 'a' }, { fexp: '1,9414740', visitor_data: 'v' }],
  ]) {
    requestVideoInfoEarly({ ...page, ...change }, cpn);
  }
  expect(sentUrls).toEqual([]);
  expect(continueEarlyRequest(page)).toBe(page);

  requestVideoInfoEarly(page, cpn);
  const [url] = sentUrls;
  expect(url).toContain(`&cpn=${cpn}&`);
  const other = { ...page, video_id: 'w' };
  expect(continueEarlyRequest(other)).toBe(other);
  expect(continueEarlyRequest(page)).toEqual({ ...page, cpn });
  // A second playback of the same video doesn't get the early request's nonce.
  expect(continueEarlyRequest(page)).toBe(page);
  expect(takeEarlyVideoInfo(`${url}&width=640&lact=9`)).toBeInstanceOf(Promise);
  expect(takeEarlyVideoInfo(url)).toBeUndefined();

  requestVideoInfoEarly(page, cpn);
  expect(takeEarlyVideoInfo(`${sentUrls[1]}&access_token=t`)).toBeUndefined();
  expect(takeEarlyVideoInfo(sentUrls[1])).toBeUndefined();
});
