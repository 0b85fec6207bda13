/*
 * Runs the loader and the response fetcher on small XML answers, mostly served from blob
 * addresses, so that requests, parsing and wrapper handling really take place. A fresh loader for
 * each test hands its ads to a stub manager, which puts them in `ads`, while a spy on image
 * addresses gathers tracking calls in `pings`. `load` turns the loader's events into one number,
 * after which a test can inspect both variables. Some tests skip the loader and use the fetcher
 * directly, to control its time limit or to work with the list it returns.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AdErrorEvent } from '../core/ad-errors';
import { adsSdkSettings, setAdsSdkFlags } from '../core/settings';
import type { AdsManager } from '../managers/ads-manager';
import type { CuePointSchedule } from '../model/ad-break-schedule';
import { AdsRequest } from '../model/ads-request';
import type { VastAd } from '../model/vast-ad';
import type { AdList } from './ad-list';
import { AdResponseFetcher } from './ad-response-fetcher';
import { type AdBreakAnswerEvent, PlayerAdsLoader } from './ads-loader';
import { findWaterfallWithAdsLeft, markAdFailed } from './waterfall-list';

let pings: string[];
let loader: PlayerAdsLoader;
/** The ads of the last response. */
let ads: readonly VastAd[];

beforeEach(() => {
  pings = [];
  // Replacing the setter keeps images from loading, so invented addresses such as "a-100" can
  // serve as pings. Addresses with "gen_204" are left out, so that expectations need not mention
  // them.
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation((url) => {
    if (!url.includes('gen_204')) pings.push(url);
  });
  // With the monitor off, the fetcher uses an empty engagement text at once instead of waiting for
  // a callback.
  Object.assign(adsSdkSettings, { servicePlayerMode: true, activityMonitorEnabled: false });
  const createAdsManager = (answered: readonly VastAd[]) => {
    ads = answered;
    return {} as AdsManager;
  };
  loader = new PlayerAdsLoader({ createAdsManager }, undefined, {});
});

// The settings object is shared by the tests, so the wrapper limit that one of them lowers has to
// be put back here.
afterEach(() => {
  loader.dispose();
  adsSdkSettings.maxWrapperLevels = 4;
  vi.restoreAllMocks();
});

/** Returns an address with this response. */
const serve = (text: string) => URL.createObjectURL(new Blob([text]));
/**
 * Without arguments this gives a well-formed response that contains no ads.
 */
const vast = (...ads: string[]) => `<VAST version="3.0">${ads.join('')}</VAST>`;

const playable = '<Linear skipoffset="00:00:10"><MediaFiles><MediaFile>a.mp4</MediaFile></MediaFiles></Linear>';
/**
 * The id doubles as impression address and as the start of the error address, so a ping tells
 * which ad sent it and why: "a-100" is error 100 of ad "a". Pass an empty `linear` for an ad with
 * nothing to play.
 */
const video = (id: string, attributes = '', linear = playable) =>
  `<Ad id="${id}" ${attributes}><InLine><AdSystem>tresk</AdSystem><Error>${id}-[ERRORCODE]</Error>
  <Impression>${id}</Impression><Creatives><Creative>${linear}</Creative></Creatives></InLine></Ad>`;

/**
 * Here `attributes` go on the Wrapper element, not on Ad as in `video`. The id also serves as the
 * address for the "start" event, which `video` lacks.
 */
const wrapper = (id: string, tag: string, attributes = '') =>
  `<Ad id="${id}"><Wrapper ${attributes}><AdSystem>${id}</AdSystem><Error>${id}-[ERRORCODE]</Error><Impression>${id}</Impression>
  <VASTAdTagURI>${tag}</VASTAdTagURI><Creatives><Creative><Linear><TrackingEvents><Tracking event="start">${id}</Tracking>
  </TrackingEvents></Linear></Creative></Creatives></Wrapper></Ad>`;

/** Returns the error's code, or 0 if there are ads. */
function load(adTagUrl: string): Promise<number> {
  // A promise settles once, so events of a later call can't change an earlier result, and a test
  // may call this repeatedly.
  return new Promise((resolve) => {
    loader.listen('adsManagerLoaded', () => resolve(0));
    loader.listen('adError', ({ error }: AdErrorEvent) => resolve(error.code));
    loader.requestPlayerAds(Object.assign(new AdsRequest(), { adTagUrl }));
  });
}

test('an ad behind two wrappers', async () => {
  // Responses are built from the inside out, because a blob's address must exist before a wrapper
  // can name it.
  const inner = serve(vast(video('ad')));
  const code = await load(serve(vast(wrapper('outer', serve(vast(wrapper('inner', inner)))))));
  expect(code).toBe(0);
  const [ad] = ads;
  expect(ad.getAdIdChain()).toEqual(['outer', 'inner', 'ad']);
  expect(ad.getImpressionUrlsOfChain()).toEqual(['outer', 'inner', 'ad']);
  const started = ad.selectedCreative!.getChainTrackingEntries('start');
  expect(started.map(({ url }) => url)).toEqual(['outer', 'inner']);
  expect(ad.getAdFormat()).toBe('1_2_1');
  // In the service's player, ads can be skipped after 5 seconds, unless a flag allows their own offset.
  expect(ad.getSkipOffsetSeconds(30)).toBe(5);
  // The flags change after the ad was loaded, yet the same ad then gives its own 10 seconds. The
  // offset must therefore be worked out when asked for, not stored while parsing.
  setAdsSdkFlags({
    isEnabled: (name) => name === 'enable_skip_button_offset_mutation',
    getNumber: () => 0,
    getString: () => '',
  });
  expect(ad.getSkipOffsetSeconds(30)).toBe(10);
  // Loading alone must not count as an impression, for the wrappers either.
  expect(pings).toEqual([]);
});

test('ads that belong together play in their order; a wrapper may let only one through', async () => {
  // "b" stands before "a" to show that `sequence` decides the order, not the position in the XML.
  // The ad without a sequence is left out of the group, but is the one chosen when a wrapper
  // allows a single ad.
  const pod = vast(video('alone'), video('b', 'sequence="2"'), video('a', 'sequence="1"'));
  await load(serve(pod));
  expect(ads.map(({ id }) => id)).toEqual(['a', 'b']);
  await load(serve(vast(wrapper('w', serve(pod), 'allowMultipleAds="false"'))));
  expect(ads.map(({ id }) => id)).toEqual(['alone']);
});

// `tag` is a function so that blobs and spies are created inside the running test, after
// `beforeEach`. The broken address ends in an incomplete escape, on which `decodeURI` throws. The
// root "toString" exists on every plain object's prototype, so it is refused only because parsers
// are looked up among own properties. Pings are listed from the innermost ad outwards; the place
// that is empty on purpose reports its impression, not an error.
test.for<[name: string, tag: () => string, code: number, pings?: string[]]>([
  ['no such answer', () => 'blob:nothing', 1012],
  ['a broken address', () => 'http://ads.example/%E0%A4%A', 1013],
  ['no XML', () => serve('<VAST version="3.0"><Ad>'), 1010],
  ['another document', () => serve('<toString/>'), 1010],
  ['nothing to play', () => serve(vast(video('a', '', ''))), 100, ['a-100']],
  ['a wrapper around nothing', () => serve(vast(wrapper('w', serve(vast())))), 303, ['w-303']],
  [
    'a wrapper around a place that is empty on purpose',
    () => serve(vast(wrapper('w', serve(vast(video('a', '', '<Linear><AdParameters>rm=1</AdParameters></Linear>')))))),
    200,
    ['a'],
  ],
  ['a wrapper that leads nowhere', () => serve(vast(wrapper('w', 'blob:nothing'))), 301, ['w-301']],
  [
    'an ad that leads to itself',
    () => {
      // The ad must contain its own address, which a blob can't, as its address is unknown until
      // its text is fixed. So a fixed address is used, and `open` swaps it for a new blob with the
      // same text. With a limit of 4 levels, the first answer and four more are read, hence five
      // pings.
      const tag = 'https://ads.example/same';
      const extension = `<Extension type="Adlume"><CustomTracking><Tracking event="vast2tracking">${tag}</Tracking></CustomTracking></Extension>`;
      const text = vast(video('a', '', '').replace('<Creatives>', `<Extensions>${extension}</Extensions><Creatives>`));
      // The real method is taken before the spy replaces it; otherwise the mock would call itself
      // without end.
      const { open } = XMLHttpRequest.prototype;
      vi.spyOn(XMLHttpRequest.prototype, 'open').mockImplementation(function (
        this: XMLHttpRequest,
        method: string,
        url,
      ) {
        open.call(this, method, url === tag ? serve(text) : url, true);
      });
      return tag;
    },
    302,
    ['a-302', 'a-302', 'a-302', 'a-302', 'a-302'],
  ],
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
    ['w-200', 'v-300'],
  ],
])('%s', async ([name, tag, code, expectedPings = []]) => {
  // Must be set before loading. With a limit of 1, the answer behind "v" is still fetched, but the
  // one behind "w" is a level too deep, so both wrappers report 302.
  if (name === 'too many wrappers') adsSdkSettings.maxWrapperLevels = 1;
  expect(await load(tag())).toBe(code);
  expect(pings).toEqual(expectedPings);
});

test('a broken ad costs only itself', async () => {
  expect(await load(serve(vast(wrapper('w', 'blob:nothing'), video('a'))))).toBe(0);
  expect(ads.map(({ id }) => id)).toEqual(['a']);
  // The failed wrapper still reports its own error, although the loader as a whole succeeds.
  expect(pings).toEqual(['w-301']);
});

test("an ad's cards stand in for the companion that it lacks", async () => {
  const cards = '<Extensions><Extension type="infocards"><card type="TYPE_PRODUCT"/></Extension></Extensions>';
  expect(await load(serve(vast(video('a').replace('<Creatives>', `${cards}<Creatives>`))))).toBe(0);
  // `video` has no companions, so this entry can only have come from the card.
  expect(ads[0].companionEntries).toMatchObject([{ builtByToolkit: true }]);
});

/**
 * Ends with the opening Creatives tag, because callers replace that tag with this text. An index
 * of 0 or more on the first standalone ad makes the fetcher return a waterfall.
 */
const place = (index: number) =>
  `<Extensions><Extension type="waterfall" fallback_index="${index}"/></Extensions><Creatives>`;

test('a waterfall offers its next ad only after a failed one, also from behind a wrapper', async () => {
  const answer = vast(video('a').replace('<Creatives>', place(0)), video('b').replace('<Creatives>', place(1)));
  // The wrapper carries its answer inside itself, so its address, which would fail, must not be
  // requested.
  const prefetched = `<Extension type="PrefetchedAd"><AdXml>${answer}</AdXml></Extension>`;
  const extensions = `<Extensions>${prefetched}</Extensions><Creatives>`;
  expect(await load(serve(vast(wrapper('w', 'blob:never-asked').replace('<Creatives>', extensions))))).toBe(0);
  expect(ads.map(({ id }) => id)).toEqual(['a']);
  const waterfall = findWaterfallWithAdsLeft(ads[0])!;
  expect(waterfall.hasNextAd()).toBe(false);
  markAdFailed(ads[0]);
  expect(await waterfall.nextAd()).toMatchObject({ id: 'b' });
  // "b" was the last ad, so nothing is left to fall back on.
  expect(findWaterfallWithAdsLeft(ads[0])).toBeUndefined();
});

test('an ad that fails late is replaced, even by one that must be fetched', async () => {
  const next = wrapper('w', serve(vast(video('b'))));
  const adsResponse = vast(video('a').replace('<Creatives>', place(0)), next.replace('<Creatives>', place(1)));
  const list = (await new AdResponseFetcher(8000).fetch(Object.assign(new AdsRequest(), { adsResponse }))) as AdList;
  const [failed] = await list.collectAllAds();
  // Moves the clock 10 seconds on, past the fetcher's limit of 8, and freezes it there. Unless the
  // limit is restarted for the replacement, `send` finds no time left and throws before it asks
  // for "b".
  vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 10_000);
  markAdFailed(failed);
  expect((await list.collectAllAds()).map(({ id }) => id)).toEqual(['b']);
});

// For 300x60, the overlay 300x250 is too high, and 300x50 beats 250x50. For 0x0, the first one is
// expected although the second is larger.
test.for<[slot: string, sizes: string[], chosen: string]>([
  ['300x60', ['250x50', '300x50', '300x250'], '300x50'],
  ['0x0', ['250x50', '300x50'], '250x50'],
])('of the overlays for %s, the largest that fits', async ([slot, sizes, chosen]) => {
  const overlays = sizes.map((size) => {
    const [width, height] = size.split('x');
    const image = '<StaticResource creativeType="image/png">https://ads.example/a.png</StaticResource>';
    return `<NonLinear id="${size}" width="${width}" height="${height}">${image}</NonLinear>`;
  });
  const [nonLinearSlotWidth, nonLinearSlotHeight] = slot.split('x').map(Number);
  const adsResponse = vast(video('a', '', `<NonLinearAds>${overlays.join('')}</NonLinearAds>`));
  const request = Object.assign(new AdsRequest(), { adsResponse, nonLinearSlotWidth, nonLinearSlotHeight });
  const list = (await new AdResponseFetcher(1000).fetch(request)) as AdList;
  expect((await list.nextAd()).selectedCreative).toMatchObject({ id: chosen });
});

test('while a schedule plays, only its breaks are answered, each with its source', async () => {
  const schedules: unknown[] = [];
  const createScheduleManager = (schedule: CuePointSchedule) => {
    schedules.push([...schedule.breaks.keys()]);
    return {} as AdsManager;
  };
  // The loader from `beforeEach` can't create a manager for schedules, so this test needs its own.
  loader = new PlayerAdsLoader({ createAdsManager: () => ({}) as AdsManager, createScheduleManager }, undefined, {});
  const tag = '<vmap:AdSource><vmap:AdTagURI>https://ads.example/tag</vmap:AdTagURI></vmap:AdSource>';
  const vmap = `<vmap:VMAP xmlns:vmap="http://www.iab.net/videosuite/vmap"><vmap:AdBreak timeOffset="start">${tag}</vmap:AdBreak></vmap:VMAP>`;
  expect(await load(serve(vmap))).toBe(0);
  expect(schedules).toEqual([[0]]);

  loader.acceptsPublicRequests = false;
  const answers: unknown[] = [];
  const keep = ({ ads: answered, error, source }: AdBreakAnswerEvent) =>
    answers.push([source.breakType, error?.code ?? answered.map(({ id }) => id)]);
  loader.listen('adsLoaderSdkAdLoaded', keep);
  loader.listen('adsLoaderSdkAdError', keep);
  // Sends the same request both ways. An answer to the public one would appear as an additional
  // entry, so the exact list below shows that it was ignored. The second call passes a schedule as
  // a break's answer, which must end in error 1005.
  const ask = (breakType: number, adsResponse: string) => {
    const request = Object.assign(new AdsRequest(), { adsResponse });
    loader.requestAds(request);
    loader.requestAdsForBreak(request, { request, breakType, isBumper: false, showBumper: false });
  };
  ask(1, vast(video('a')));
  ask(2, vmap);
  await vi.waitFor(() =>
    expect(answers).toEqual([
      [1, ['a']],
      [2, 1005],
    ]),
  );
});

test('some servers find the whole query in the body', async () => {
  const open = vi.spyOn(XMLHttpRequest.prototype, 'open');
  const send = vi.spyOn(XMLHttpRequest.prototype, 'send').mockReturnValue();
  // The query contains a second question mark, so the body is right only if the address is split
  // at the first.
  const adTagUrl = 'https://secure.adserving.norbix.com/a?url=https://b.example/?c&d=e';
  const giveUp = loader.requestPlayerAds(Object.assign(new AdsRequest(), { adTagUrl, usePost: true }));
  await vi.waitFor(() => expect(send).toHaveBeenCalledWith('url=https://b.example/?c&d=e'));
  expect(open.mock.calls[0].slice(0, 2)).toEqual(['POST', 'https://secure.adserving.norbix.com/a']);
  // The stubbed `send` gets no answer, so the request would otherwise stay open after the test.
  giveUp();
});

test('a request that nobody waits for any more ends, also behind a wrapper, and no server hears of an error', async () => {
  const inner = 'https://ads.example/silent';
  const sent: string[] = [];
  const { open, send } = XMLHttpRequest.prototype;
  vi.spyOn(XMLHttpRequest.prototype, 'open').mockImplementation(function (this: XMLHttpRequest, method: string, url) {
    sent.push(String(url));
    open.call(this, method, url, true);
  });
  vi.spyOn(XMLHttpRequest.prototype, 'send').mockImplementation(function (this: XMLHttpRequest) {
    // Holds back the inner request, so that it is still pending when the test gives up. This
    // relies on `send` following its own `open` directly.
    if (sent[sent.length - 1] !== inner) send.call(this);
  });
  const abort = vi.spyOn(XMLHttpRequest.prototype, 'abort');
  const adTagUrl = serve(vast(wrapper('w', inner)));
  const giveUp = loader.requestPlayerAds(Object.assign(new AdsRequest(), { adTagUrl }));
  await vi.waitFor(() => expect(sent).toEqual([adTagUrl, inner]));
  giveUp();
  await vi.waitFor(() => expect(abort).toHaveBeenCalledOnce());
  expect(await load(serve(vast(video('a'))))).toBe(0);
  // The outer, the inner and the new request make three. A fourth would mean that the cancelled
  // one was tried again without cookies.
  expect(sent).toHaveLength(3);
  expect(pings).toEqual([]);
});

// For XMLHttpRequest, a timeout of 0 means no limit, so the fetcher has to refuse by itself before
// it sends anything.
test('no time left is no time at all', async () => {
  const request = Object.assign(new AdsRequest(), { adTagUrl: serve(vast(video('a'))) });
  await expect(new AdResponseFetcher(0).fetch(request)).rejects.toMatchObject({ code: 301 });
});

test('neither a listener that fails nor a request that was given up holds back the next', async () => {
  const answered: unknown[] = [];
  loader.listen('adsManagerLoaded', ({ userRequestContext }) => {
    answered.push(userRequestContext);
    // Thrown for both answers, so "second" arrives only if the loader survives the failure after
    // "first".
    throw new Error('Expected');
  });
  const request = Object.assign(new AdsRequest(), { adsResponse: vast(video('a')) });
  const silent = Object.assign(new AdsRequest(), { adTagUrl: 'http://ads.example' });
  vi.spyOn(XMLHttpRequest.prototype, 'send').mockReturnValue();
  // The unanswered request goes first and is given up after the other two are waiting. Its context
  // must not turn up in the list.
  const giveUp = loader.requestPlayerAds(silent, 'silent');
  loader.requestPlayerAds(request, 'first');
  loader.requestPlayerAds(request, 'second');
  giveUp();
  await vi.waitFor(() => expect(answered).toEqual(['first', 'second']));
});
