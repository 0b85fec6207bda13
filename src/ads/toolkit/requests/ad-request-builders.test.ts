/*
 * Builds request addresses from ad tags and compares them as text or as parsed parameters. The
 * tag's address decides which builder `createAdRequestBuilder` picks, so each of the three sample
 * tags leads to a different one. Settings and session are shared between tests: three settings are
 * set anew before each test, while nothing here resets the session. The last test covers the
 * fingerprint that some requests carry.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { parseUrlQuery } from '../../../base/net/query-strings';
import { adsSdkSession } from '../core/session';
import { adsSdkSettings } from '../core/settings';
import { AdsRequest } from '../model/ads-request';
import { createAdRequestBuilder } from './ad-request-builders';
import { AdTagUrl } from './ad-tag-url';
import { computeRequestFingerprint } from './fingerprint';

beforeEach(() => {
  Object.assign(adsSdkSettings, { embeddedInPlayer: true, servicePlayerMode: true, capabilityBit8: false });
});
afterEach(() => vi.restoreAllMocks());

/**
 * Being async, this turns an error that a builder throws at once into a rejection, so builders
 * with and without a promise are tested alike.
 */
const build = async (adTagUrl: string, values: Partial<AdsRequest> = {}) =>
  createAdRequestBuilder(Object.assign(new AdsRequest(), { adTagUrl }, values)).build();

const contextualTag = 'http://contextual.norbix.com/sitead/ads';
const publisherTag = 'https://adserving.norbix.com/wospad/ads';
const pathTag = 'http://adserving.norbix.com/ad/site';

test('parameters in the path: the publisher\'s own stay, "ord" comes last and lasts', () => {
  // A repeated pair, a value without a name, a name without a value and the query are dropped.
  // `%3B` stays escaped in the address, since a bare semicolon would start a new parameter, but is
  // decoded when the value is read.
  const tag = new AdTagUrl('https://a.example/ad/x;sz=300x250;ord=42;kw=a;kw=a;kw=b%3Bc;=x;flag?q=1');
  expect(tag.toString()).toBe('https://a.example/ad/x;sz=300x250;kw=a;kw=b%3Bc;ord=42');
  expect(tag.getPathParam('kw')).toEqual(['a', 'b;c']);
  const timed = new AdTagUrl('https://a.example/ad/x');
  const text = timed.toString();
  // The clock changes after the first reading, so a number taken from the time at each call would
  // make the two texts differ.
  vi.spyOn(Date, 'now').mockReturnValue(1);
  expect(timed.toString()).toBe(text);
});

test('a parameter may have any number of values', () => {
  // The values differ, so removing duplicates can't shorten the list. So many values can't be
  // passed as separate arguments of one call without risking a stack overflow.
  const values = Array.from({ length: 200_000 }, (_, i) => `u=${i}`);
  expect(new AdTagUrl(`//a.example/ad;${values.join(';')}`).getPathParam('u')).toHaveLength(200_000);
});

test.for<[name: string, tag: string, request: Partial<AdsRequest>, expected: RegExp]>([
  ['a foreign tag stays', 'http://a.example/tag?x=[y]&z', {}, /^http:\/\/a\.example\/tag\?x=\[y\]&z$/],
  ['one server has https', 'HTTP://x.rondel.example/a?b', {}, /^https:\/\/x\.rondel\.example\/a\?b$/],
  ['bids', '//bidding.norbix.com/b?sdkv=1&own=2', { fingerprint: '7' }, /^https:.*\?sdkv=h\.3\.0\.0&own=2&.*adk=7$/],
  [
    'path',
    `${pathTag};dc_output=xml_vast2`,
    {},
    /^https:.*;dc_output=xml_vast3;dc_sdkv=h\.3\.0\.0;dc_sdki=5;.*ord=\d+$/,
  ],
  ['unknown output', `${pathTag};dc_output=xml_vast4`, {}, /;dc_output=xml_vast4;/],
  ['publisher', `${publisherTag}?impl=s&own=1`, { location: 'http://1.2.3.4/' }, /\?own=1&.*url=null&/],
  [
    'publisher with the network beside it',
    `${publisherTag}?zeltbase=1`,
    { contextualAdTypes: 'text' },
    /&zeltparams=ad_type%3Dtext%26sz%3D0x0/,
  ],
  [
    'path with the network beside it',
    `${pathTag};zeltbase=1`,
    { contextualAdTypes: 'video_text' },
    /;zeltparams=ad_type%3Dvideo_text%26sz%3D0x0[^;]*;ord/,
  ],
])('%s', async ([, tag, request, expected]) => {
  expect(await build(tag, request)).toMatch(expected);
});

test.for<[query: string, slot: string, expected: Record<string, string>]>([
  ['ad_type=video_image', '0x0', { ad_type: 'video', ea: '0', image_size: '' }],
  ['ad_type=video_image', '640x100', { ad_type: 'video_image', image_size: '450x50,468x60,480x70' }],
  [
    'max_ad_duration=30000&cust_age=999',
    '0x0',
    { max_ad_duration: '33000', min_ad_duration: '0', video_product_type: '-1' },
  ],
  ['client=ca-a&adtest=ON&channel=b+a', '0x0', { video_product_type: '5', channel: 'a+b', max_ad_duration: '110000' }],
  [
    'description_url=http://a.example/?id=1&slotname=a',
    '0x0',
    { description_url: 'http://a.example/?id=1', slotname: 'a' },
  ],
])('the contextual network is asked with %s for %s', async ([query, slot, expected]) => {
  // "640x100" becomes 640 and 100. With that room the image type stays beside video; with "0x0"
  // only video is left.
  const [nonLinearSlotWidth, nonLinearSlotHeight] = slot.split('x').map(Number);
  const url = await build(`${contextualTag}?${query}`, { nonLinearSlotWidth, nonLinearSlotHeight });
  expect(url).toMatch(/^https:\/\/contextual\.norbix\.com\/sitead\/ads\?sdkv=/);
  const params = parseUrlQuery(url);
  expect(params).toMatchObject(expected);
  expect(params.cust_age ?? params.adtest).toBeUndefined();
});

test('types of ads that the network has not', async () => {
  await expect(build(`${contextualTag}?ad_type=hologram`)).rejects.toMatchObject({ code: 1101 });
});

test('requests of one page share the session, and only one tells where a waterfall goes on', async () => {
  adsSdkSession.fallbackIndex = 2;
  // The builds run one after the other, and the first uses up the fallback index.
  const [first, second] = [await build(publisherTag), await build(publisherTag)].map(parseUrlQuery);
  expect(first.scor).toBe(second.scor);
  expect(first.correlator).not.toBe(second.correlator);
  expect([first.fbidx, second.fbidx]).toEqual(['2', undefined]);
});

test('identifiers are asked for only where the tag has a place for them', async () => {
  const tag = 'http://www.zuvio.com/get_midroll_info?a=[ANID]&l=[LACT]&x=[OTHER]';
  const wafrelIdSource = vi.fn();
  const macroValues = { LACT: () => 5, OTHER: 1 };
  // `OTHER` has a value but isn't in the list of midroll macros, so its place stays as it is.
  // `LACT` is a function and is called for its value.
  expect(await build(tag, { wafrelIdSource, ketraIdSource: async () => 'id', macroValues })).toBe(
    'https://www.zuvio.com/get_midroll_info?a=id&l=5&x=[OTHER]',
  );
  expect(wafrelIdSource).not.toHaveBeenCalled();
  // The source returns the error instead of throwing it; `fetchIdentifier` treats both alike.
  const failed = build(tag, { ketraIdSource: () => new Error('none'), macroValues });
  await expect(failed).rejects.toMatchObject({ code: 1005 });
});

test('a place on the page has one fingerprint', () => {
  const [first, second] = [document.createElement('div'), document.createElement('div')];
  document.body.append(first, second);
  const tag = 'https://a.example/?sz=1x1&videoad_start_delay=';
  const prints = [
    computeRequestFingerprint(`${tag}15`, first),
    computeRequestFingerprint(`${tag}20&other=1`, first),
    computeRequestFingerprint(`${tag}0`, first),
    computeRequestFingerprint(`${tag}15`, second),
  ];
  expect(prints[0]).toBe(prints[1]);
  // Four prints give three values: delays of 15 and 20 count as the same, 0 doesn't, and the
  // second element has its own.
  expect(new Set(prints).size).toBe(3);
  expect(computeRequestFingerprint(undefined, undefined)).toMatch(/^\d+$/);
  first.remove();
  second.remove();
});
