/*
 * Checks how the address of a request is built from that of its stream, which host it names, and
 * what a redirect leaves in the stream's address. Whole texts are compared, so the order of the
 * parameters matters: those of the stream come first, then those of the request in the order in
 * which they were set. Each test makes its own info and host stats, because failures counted in
 * them change the next choice of host.
 */
import { describe, expect, test } from 'vitest';
import { MediaUrl } from '../../media/media-url';
import { MediaUrlFallback } from '../../media/media-url-fallback';
import type { SegmentRequestInfo } from '../../media/segment-request-info';
import { ByteRange } from '../../media/segments/byte-range';
import { HostStatsMap } from './host-stats';
import { applyMediaRedirect, buildFragmentRequestUrl } from './media-request-url';

const ORIGIN = 'https://r1---a.zuviovideo.com';

function makeInfo(fields: Partial<SegmentRequestInfo> = {}): SegmentRequestInfo {
  const urlFallback = new MediaUrlFallback(new MediaUrl(`${ORIGIN}/videoplayback/id/7?itag=22`));
  // `headm` and `mffa` have to be NaN when absent. The builder adds any other value, so null would
  // end up in the address as `headm=null`.
  const defaults = { urlFallback, urlText: '', range: null, headm: NaN, mffa: NaN, hostChoice: null, requestId: '' };
  return { ...defaults, ...fields } as unknown as SegmentRequestInfo;
}

describe('buildFragmentRequestUrl', () => {
  // In the live segment, `x` precedes `sq` although the text names it last, because the query is
  // applied before the path.
  test.each<[string, Partial<SegmentRequestInfo>, string]>([
    ['a range', { range: new ByteRange(0, 99) }, '/videoplayback?id=7&itag=22&range=0-99'],
    [
      'a live segment',
      { urlText: 'sq/5?x=1', headm: 2, mffa: 300, requestId: 'abc' },
      '/videoplayback?id=7&itag=22&x=1&sq=5&req_id=abc&headm=2&mffa=300ms',
    ],
    ['an absolute address', { urlText: `${ORIGIN}/other`, range: new ByteRange(5) }, '/other?range=5-'],
  ])('%s', (_, fields, expected) => {
    expect(buildFragmentRequestUrl(makeInfo(fields), new HostStatsMap()).toUrlString()).toBe(ORIGIN + expected);
  });

  test('never gives an address outside the trusted hosts', () => {
    // The host only begins with a familiar name and goes on after it. An absolute text becomes the
    // base as it is, without a choice between primary and fallback.
    const info = makeInfo({ urlText: 'https://zuviovideo.com.attacker.example/videoplayback' });
    expect(() => buildFragmentRequestUrl(info, new HostStatsMap()).toUrlString()).toThrow('Untrusted URL');
  });

  test('asks the hosts in turn while requests fail, then the one that failed less often', () => {
    const info = makeInfo();
    const hostStats = new HostStatsMap();
    const hosts = Array.from({ length: 3 }, () => {
      const { base } = buildFragmentRequestUrl(info, hostStats);
      info.urlFallback.countFailure(base);
      hostStats.getHostStats(base.getMediaUrlHost()).timeouts++;
      return base.getMediaUrlHost();
    });
    const [primary, fallback] = hosts;
    expect([fallback === primary, hosts[2]]).toEqual([false, primary]);
    // Without failures of its own, the request is judged by the counts of the hosts. The primary
    // one has two timeouts and the fallback one has one, so 1 < 2 selects the fallback.
    info.urlFallback.failureCount = 0;
    expect(buildFragmentRequestUrl(info, hostStats).base.getMediaUrlHost()).toBe(fallback);
  });
});

test('a redirect replaces the address of the stream, without the parameters of the request', () => {
  const info = makeInfo({ range: new ByteRange(0, 99) });
  const hostStats = new HostStatsMap();
  const requestUrl = buildFragmentRequestUrl(info, hostStats);
  requestUrl.set('rn', '3');
  // `req_id` appears only in the target. It is first copied to the request's parameters, and so it
  // is removed from the stream's address along with `range` and `rn`.
  const target = 'https://r9---b.zuviovideo.com/videoplayback?id=7&itag=22&range=0-99&rn=3&req_id=abc';
  applyMediaRedirect(info.urlFallback, requestUrl, target);
  expect(requestUrl.get('req_id')).toBe('abc');
  expect(info.urlFallback.primary.toUrlString()).toBe('https://r9---b.zuviovideo.com/videoplayback?id=7&itag=22');
});
