/*
 * Checks how media addresses are parsed, edited and written back, and how a stream moves to its
 * second address and waits between tries. Parsing is lazy, so the cases compare results mainly
 * through `toUrlString`, which triggers it. The back-off case runs on a fake clock.
 */
import { describe, expect, test, vi } from 'vitest';
import { MediaUrl } from './media-url';
import { MediaUrlFallback } from './media-url-fallback';

const HOST = 'https://r4---sn-one.zuviovideo.com';

// Path pairs are read before the query, and a repeated key keeps its first place but takes the
// last value: `id` 7 becomes 8, still ahead of `itag`.
test.each([
  ['/videoplayback?id=1&itag=22', '/videoplayback?id=1&itag=22'],
  ['/videoplayback/id/7/itag/22?source=x&id=8', '/videoplayback?id=8&itag=22&source=x'],
  ['/api/manifest/dash/id/5/source/web', '/api/manifest/dash?id=5&source=web'],
  ['/api/manifest/dash', '/api/manifest/dash'],
  ['/api/manifest/hls/id/5/file/index.m3u8', '/api/manifest/hls/file/index.m3u8?id=5'],
  ['/videoplayback/cmo/a%3D1?cmo=b=2&x=&sig=A%2BB==', '/videoplayback?cmo=a=1&cmo=b=2&x=&sig=A%2BB=='],
])('%s is written as %s', (given, written) => {
  expect(new MediaUrl(HOST + given).toUrlString()).toBe(HOST + written);
});

test('parameters can be set and removed before and after parsing', () => {
  const url = new MediaUrl(`${HOST}/videoplayback?id=1&itag=22&x=`);
  url.set('range', '0-99');
  url.set('itag', null);
  // Nothing is parsed yet, so the copy takes the raw text plus both pending changes, and parses
  // them on its own later.
  const copy = url.clone();
  expect([url.get('id'), url.get('itag'), url.get('x'), url.get('range')]).toEqual(['1', null, null, '0-99']);
  url.set('id', '2');
  expect(url.toUrlString()).toBe(`${HOST}/videoplayback?id=2&x=&range=0-99`);
  expect(copy.toUrlString()).toBe(`${HOST}/videoplayback?id=1&x=&range=0-99`);
});

test('an address outside the trusted hosts is refused', () => {
  const url = new MediaUrl('https://media.example/videoplayback?id=1');
  // The constructor accepts any text; the host is checked only on parsing.
  expect(() => url.toUrlString()).toThrow('Untrusted URL: https://media.example/videoplayback?id=1');
});

test('an outside page never stands in for a media server', () => {
  const url = new MediaUrl('https://zuvio.cdn-one.example/videoplayback?id=1');
  expect(url.makeFallbackUrl().toUrlString()).toBe('https://zuvio.cdn-one.example/videoplayback?id=1&cmo=pf=1');
});

describe('MediaUrlFallback', () => {
  test('makes its second address from the first as it was given', () => {
    const urls = new MediaUrlFallback(new MediaUrl(`${HOST}/videoplayback?id=1`));
    urls.primary.set('rn', '5');
    // `rn` is absent because the fallback comes from `pristine`, cloned before `primary` was
    // changed.
    expect(urls.getFallbackUrl().toUrlString()).toMatch(/^https:\/\/redirector\.[^?]+\?id=1&cmo=pf=1$/);
    expect(urls.getFallbackUrl()).toBe(urls.fallback);
  });

  test('waits longer after each failure but the first', () => {
    vi.useFakeTimers({ now: 100_000 });
    const urls = new MediaUrlFallback(new MediaUrl(''));
    urls.lastRequestTime = 100_000;
    urls.failureCount = 1;
    expect(urls.isBackoffOver()).toBe(true);
    urls.failureCount = 2;
    // Two failures mean a pause of 1000 * 1.6 = 1600 ms. The comparison is strict, so the pause
    // ends at 101,601.
    vi.setSystemTime(101_600);
    expect(urls.isBackoffOver()).toBe(false);
    vi.setSystemTime(101_601);
    expect(urls.isBackoffOver()).toBe(true);
    // A third failure stretches the pause to 2560 ms.
    urls.failureCount = 3;
    expect(urls.isBackoffOver()).toBe(false);
    vi.useRealTimers();
  });
});
