import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AdErrorEvent } from '../core/ad-errors';
import { adsSdkSettings, setAdsSdkFlags } from '../core/settings';
import type { VideoAdsManager } from '../managers/video-ads-manager';
import { AdsRequest } from '../model/ads-request';
import type { VastAd } from '../model/vast-ad';
import { AdResponseFetcher } from './ad-response-fetcher';
import { PlayerAdsLoader } from './ads-loader';

let pings: string[];
let loader: PlayerAdsLoader;
/** Of the last answer. */
let ads: readonly VastAd[];

beforeEach(() => {
  pings = [];
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation((url) => {
    if (!url.includes('gen_204')) pings.push(url);
  });
  loader = new PlayerAdsLoader((answered) => {
    ads = answered;
    return {} as VideoAdsManager;
  });
});

afterEach(() => {
  loader.dispose();
  adsSdkSettings.maxWrapperLevels = 4;
  vi.restoreAllMocks();
});

/** An address that answers with the text. */
const serve = (text: string) => URL.createObjectURL(new Blob([text]));
const vast = (...ads: string[]) => `<VAST version="3.0">${ads.join('')}</VAST>`;

const playable = '<Linear skipoffset="00:00:10"><MediaFiles><MediaFile/></MediaFiles></Linear>';
const video = (id: string, attributes = '', linear = playable) =>
  `<Ad id="${id}" ${attributes}><InLine><AdSystem>tresk</AdSystem><Error>${id}-[ERRORCODE]</Error>
  <Impression>${id}</Impression><Creatives><Creative>${linear}</Creative></Creatives></InLine></Ad>`;

const wrapper = (id: string, tag: string, attributes = '') =>
  `<Ad id="${id}"><Wrapper ${attributes}><AdSystem>${id}</AdSystem><Error>${id}-[ERRORCODE]</Error><Impression>${id}</Impression>
  <VASTAdTagURI>${tag}</VASTAdTagURI><Creatives><Creative><Linear><TrackingEvents><Tracking event="start">${id}</Tracking>
  </TrackingEvents></Linear></Creative></Creatives></Wrapper></Ad>`;

/** Answers the error's code, 0 when there are ads. */
function load(adTagUrl: string): Promise<number> {
  return new Promise((resolve) => {
    loader.listen('adsManagerLoaded', () => resolve(0));
    loader.listen('adError', ({ error }: AdErrorEvent) => resolve(error.code));
    loader.requestPlayerAds(Object.assign(new AdsRequest(), { adTagUrl }));
  });
}

test('an ad behind two wrappers', async () => {
  const inner = serve(vast(video('ad')));
  const code = await load(serve(vast(wrapper('outer', serve(vast(wrapper('inner', inner)))))));
  expect(code).toBe(0);
  const [ad] = ads;
  expect(ad.getAdIdChain()).toEqual(['outer', 'inner', 'ad']);
  expect(ad.getImpressionUrlsOfChain()).toEqual(['outer', 'inner', 'ad']);
  const started = ad.selectedCreative!.getChainTrackingEntries('start');
  expect(started.map(({ url }) => url)).toEqual(['outer', 'inner']);
  expect(ad.getAdFormat()).toBe('1_2_1');
  // The service shortens the time until a skip, unless it says otherwise.
  expect(ad.getSkipOffsetSeconds(30)).toBe(5);
  setAdsSdkFlags({ isEnabled: (name) => name === 'enable_skip_button_offset_mutation', getNumber: () => 0 });
  expect(ad.getSkipOffsetSeconds(30)).toBe(10);
  expect(pings).toEqual([]);
});

test('ads that belong together play in their order; a wrapper may let only one through', async () => {
  const pod = vast(video('alone'), video('b', 'sequence="2"'), video('a', 'sequence="1"'));
  await load(serve(pod));
  expect(ads.map(({ id }) => id)).toEqual(['a', 'b']);
  await load(serve(vast(wrapper('w', serve(pod), 'allowMultipleAds="false"'))));
  expect(ads.map(({ id }) => id)).toEqual(['alone']);
});

test.for<[name: string, tag: () => string, code: number, pings?: string[]]>([
  ['no such answer', () => 'blob:nothing', 1012],
  ['a broken address', () => 'http://ads.example/%E0%A4%A', 1013],
  ['no XML', () => serve('<VAST version="3.0"><Ad>'), 1010],
  ['another document', () => serve('<toString/>'), 1010],
  ['nothing to play', () => serve(vast(video('a', '', ''))), 200, ['a-200']],
  ['a wrapper around nothing', () => serve(vast(wrapper('w', serve(vast())))), 303, ['w-303']],
  ['a wrapper that leads nowhere', () => serve(vast(wrapper('w', 'blob:nothing'))), 301, ['w-301']],
  [
    'too many wrappers',
    () => serve(vast(wrapper('v', serve(vast(wrapper('w', serve(vast(video('a'))))))))),
    302,
    ['w-302', 'v-302'],
  ],
  [
    'a forbidden wrapper',
    () => serve(vast(wrapper('v', serve(vast(wrapper('w', ''), wrapper('x', 'y'))), 'followAdditionalWrappers="0"'))),
    300,
    ['w-200', 'x-300', 'v-300'],
  ],
])('%s', async ([name, tag, code, expectedPings = []]) => {
  if (name === 'too many wrappers') adsSdkSettings.maxWrapperLevels = 1;
  expect(await load(tag())).toBe(code);
  expect(pings).toEqual(expectedPings);
});

test('a broken ad costs only itself', async () => {
  expect(await load(serve(vast(wrapper('w', 'blob:nothing'), video('a'))))).toBe(0);
  expect(ads.map(({ id }) => id)).toEqual(['a']);
  expect(pings).toEqual(['w-301']);
});

test('no time left is no time at all', async () => {
  const request = Object.assign(new AdsRequest(), { adTagUrl: serve(vast(video('a'))) });
  await expect(new AdResponseFetcher(0).fetchAds(request)).rejects.toMatchObject({ code: 301 });
});

test('neither a listener that fails nor a request that was given up holds back the next', async () => {
  const answered: unknown[] = [];
  loader.listen('adsManagerLoaded', ({ userRequestContext }) => {
    answered.push(userRequestContext);
    throw new Error('Expected');
  });
  const request = Object.assign(new AdsRequest(), { adsResponse: vast(video('a')) });
  const silent = Object.assign(new AdsRequest(), { adTagUrl: 'http://ads.example' });
  vi.spyOn(XMLHttpRequest.prototype, 'send').mockReturnValue();
  const giveUp = loader.requestPlayerAds(silent, 'silent');
  loader.requestPlayerAds(request, 'first');
  loader.requestPlayerAds(request, 'second');
  giveUp();
  await vi.waitFor(() => expect(answered).toEqual(['first', 'second']));
});
