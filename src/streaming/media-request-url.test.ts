/*
 * Compares the addresses built for segment requests with the expected text, then follows how
 * failures counted per host and a redirect change them. The stream's address lives in the
 * `urlFallback` of the request info, so a test that makes several requests with one info sees the
 * effect of the earlier steps.
 */
import { describe, expect, test } from 'vitest';
import { MediaUrl } from '../media/media-url';
import { MediaUrlFallback } from '../media/media-url-fallback';
import type { SegmentRequestInfo } from '../media/segment-request-info';
import { ByteRange } from '../media/segments/byte-range';
import { HostStatsMap } from './host-stats';
import { LoaderPolicy } from './loader-policy';
import { applyMediaRedirect, buildFragmentRequestUrl } from './media-request-url';

const ORIGIN = 'https://r1---a.zuviovideo.com';
const policy = new LoaderPolicy();

/**
 * NaN, null and empty fields leave their parameters out of the address. Each call makes a new
 * `urlFallback`, so a redirect in one test can't reach another.
 */
function makeInfo(fields: Partial<SegmentRequestInfo> = {}): SegmentRequestInfo {
  const urlFallback = new MediaUrlFallback(new MediaUrl(`${ORIGIN}/videoplayback/id/7?itag=22`));
  const defaults = { urlFallback, urlText: '', range: null, headm: NaN, mffa: NaN, hostChoice: null, requestId: '' };
  return { ...defaults, ...fields } as unknown as SegmentRequestInfo;
}

describe('buildFragmentRequestUrl', () => {
  // Parameters written as path parts, such as `id/7` and `sq/5`, end up in the query. An absolute
  // `urlText` replaces the stream's address, including its `id` and `itag`.
  test.each<[string, Partial<SegmentRequestInfo>, string]>([
    ['a range', { range: new ByteRange(0, 99) }, '/videoplayback?id=7&itag=22&range=0-99'],
    [
      'a live segment',
      { urlText: 'sq/5?x=1', headm: 2, mffa: 300, requestId: 'abc' },
      '/videoplayback?id=7&itag=22&x=1&sq=5&req_id=abc&headm=2&mffa=300ms',
    ],
    ['an absolute address', { urlText: `${ORIGIN}/other`, range: new ByteRange(5) }, '/other?range=5-'],
  ])('%s', (_, fields, expected) => {
    expect(buildFragmentRequestUrl(makeInfo(fields), policy, new HostStatsMap()).toUrlString()).toBe(ORIGIN + expected);
  });

  test('never gives an address outside the trusted hosts', () => {
    // This host only begins with the known domain and ends in another one, so comparing beginnings
    // wouldn't be enough.
    const info = makeInfo({ urlText: 'https://zuviovideo.com.attacker.example/videoplayback' });
    expect(() => buildFragmentRequestUrl(info, policy, new HostStatsMap()).toUrlString()).toThrow('Untrusted URL');
  });

  test('moves to the fallback host while that fails less often', () => {
    const info = makeInfo();
    const hostStats = new HostStatsMap();
    const getHost = () => new URL(buildFragmentRequestUrl(info, policy, hostStats).toUrlString()).host;
    const primaryHost = getHost();
    hostStats.getHostStats(primaryHost).timeouts = 1;
    expect(getHost()).toBe(primaryHost);
    // One timeout against none wasn't enough to move, but two are. Three errors on the fallback
    // host then outweigh these two timeouts and lead back.
    hostStats.getHostStats(primaryHost).timeouts = 2;
    const fallbackHost = getHost();
    expect(fallbackHost).not.toBe(primaryHost);
    hostStats.getHostStats(fallbackHost).errors = 3;
    expect(getHost()).toBe(primaryHost);
  });
});

test('a redirect replaces the address of the stream, without the parameters of the request', () => {
  const info = makeInfo({ range: new ByteRange(0, 99) });
  const hostStats = new HostStatsMap();
  const requestUrl = buildFragmentRequestUrl(info, policy, hostStats);
  requestUrl.set('rn', '3');
  const target = 'https://r9---b.zuviovideo.com/videoplayback?id=7&itag=22&range=0-99&rn=3&req_id=abc';
  applyMediaRedirect(info.urlFallback, requestUrl, target);
  // The request was built without a `req_id`, so finding one shows that `requestUrl` itself has
  // taken over the redirect's address.
  expect(requestUrl.get('req_id')).toBe('abc');
  // `range`, `rn` and `req_id` belong to one request. If they stayed here, later requests would
  // inherit them.
  expect(info.urlFallback.primary.toUrlString()).toBe('https://r9---b.zuviovideo.com/videoplayback?id=7&itag=22');
});
