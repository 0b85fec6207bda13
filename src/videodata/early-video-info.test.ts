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
  }
  vi.stubGlobal('XMLHttpRequest', SilentXhr);
  const page = { video_id: 'v', el: 'embedded', autoplay: '1', BASE_ZV_URL: `${location.origin}/` };

  for (const change of [{ autoplay: '0' }, { video_id: '' }, { BASE_ZV_URL: 'https://www.zuvio.com/' }]) {
    requestVideoInfoEarly({ ...page, ...change });
  }
  expect(sentUrls).toEqual([]);
  expect(continueEarlyRequest(page)).toBe(page);

  requestVideoInfoEarly(page);
  const [url] = sentUrls;
  const cpn = /cpn=([\w-]{16})&/.exec(url)?.[1];
  expect(continueEarlyRequest(page)).toEqual({ ...page, cpn });
  expect(takeEarlyVideoInfo(`${url}&access_token=t`)).toBeUndefined();
  expect(takeEarlyVideoInfo(`${url}&width=640&lact=9`)).toBeInstanceOf(Promise);
  expect(takeEarlyVideoInfo(url)).toBeUndefined();
});
