/*
 * Runs whole ad modules against a faked ads loader, from the video's arguments to the ad that its
 * first break ends up with. A test sets `answer` and `Manager` first, because `create` starts the
 * module and the fake replies during the request itself. It then checks the tags requested, the
 * break's state and position, or the log. `afterEach` resets this shared state.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { urlShortener } from '../../../base/page/ad-server-settings';
import { PlayerModuleApi } from '../../../player/api/module-api';
import { FakeApplication } from '../../../player/app/fake-application';
import { VideoData } from '../../../videodata/video-data';
import { type AdError, adErrors, createAdPlayError } from '../../toolkit/core/ad-errors';
import { AdsManager } from '../../toolkit/managers/ads-manager';
import { OverlayAdsManager } from '../../toolkit/managers/overlays/contextual-overlay-manager';
import { LinearCreative } from '../../toolkit/model/creatives';
import { VastAd } from '../../toolkit/model/vast-ad';
import { AdsManagerLoadedEvent, PlayerAdsLoader } from '../../toolkit/requests/ads-loader';
import { AdLogError } from '../ad-log';
import { AdModule } from '../ad-module';

class FakeManager extends AdsManager {
  override readonly kind = 'video';
}

/**
 * The empty `onLoaded` holds back the `loaded` event, so the loader keeps this manager as its
 * pending one.
 */
class SlowManager extends FakeManager {
  protected override onLoaded(): void {}
}

let application: FakeApplication;
let module: AdModule;
let answer: VastAd | undefined;
let Manager: new (ads: readonly VastAd[]) => AdsManager = FakeManager;
let manager: AdsManager;

/** Every ad request gets the same answer. */
function create(args: Record<string, unknown>) {
  // Spies on the prototype because the module's own loader instance can't be reached before
  // `create` sends requests.
  const requests = vi.spyOn(PlayerAdsLoader.prototype, 'requestPlayerAds').mockImplementation(function (
    this: unknown,
    _request,
    context,
  ) {
    const loader = this as PlayerAdsLoader;
    if (answer) {
      manager = new Manager([answer]);
      // Passing `context` back matters: a loader ignores events whose `userRequestContext` isn't
      // itself. Without an `answer` nothing is dispatched, and the break stays with its first
      // request.
      loader.dispatchEvent(new AdsManagerLoadedEvent(manager, context));
    }
    // Stands in for the cancel function, which the loader registers as a dispose callback.
    return () => {};
  });
  application = new FakeApplication({});
  application.players.mainPlayer.videoData = new VideoData({ length_seconds: '100', video_id: 'vid', ...args });
  module = new AdModule(application, new PlayerModuleApi(application, 1));
  module.create();
  return { requests, adBreak: module.scheduler!.breaks[0] };
}

afterEach(() => {
  module.dispose();
  application.dispose();
  answer = undefined;
  Manager = FakeManager;
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

const rondel = { tpas_ad_type_id: 1, tpas_partner_id: 'p', tpas_video_id: 't' };

// Each row lists the exact tags expected, in order; an empty list means that no request may go
// out. A slot at 30 seconds shows up as `videoad_start_delay=30000` in the network's tag, but as
// `tpos=30` in the partner's.
test.for<[name: string, args: Record<string, unknown>, tags: (string | RegExp)[]]>([
  [
    'contextual network',
    { morv: 1, instream: 1, zelt_ad_tag: 'http://ads.example/a?b=1' },
    ['//ads.example/a?b=1&videoad_start_delay=0'],
  ],
  [
    'contextual network, for an overlay',
    { zelt: 1, sffb: 1, zelt_ad_tag: '//a.example/', zelt_invideo_ad_tag: '//o.example/', ad_slots: '30' },
    ['//o.example/?videoad_start_delay=30000'],
  ],
  ['partner with a tag', { ...rondel, instream: 1, rondel_ad_tag: '//tag.example/' }, ['//tag.example/']],
  [
    'partner without one for this place',
    { ...rondel, instream: 1, mpu: 1, ad_slots: '30', rondel_ad_tag: '//tag.example/' },
    [
      /\/ad\/g\/1\?nw=10613&asnw=p&.*midroll&crtp=zuvio&flag=[^;]*;.*_fw_zv_type=long;slid=midroll1&ptgt=a&slau=midroll%3Bvideo&tpos=30;slid=page_display1.*;slid=dis&/,
    ],
  ],
  ['partner who hasn’t named the video', { ...rondel, tpas_video_id: undefined, instream: 1 }, []],
])('the tag of the %s', ([, args, tags]) => {
  const { requests } = create(args);
  const sent = requests.mock.calls.map(([{ adTagUrl }]) => adTagUrl);
  expect(sent).toEqual(tags.map((tag) => (tag instanceof RegExp ? expect.stringMatching(tag) : tag)));
});

const tapwell = { tpwl: 1, invideo: 1, sffb: 1, ad_tag: '//ads.example/' };
const contextual = { zelt: 1, sffb: 1, zelt_ad_tag: '//a/' };
const outside = { clickThroughUrl: 'https://shop.example/' };

// A row without `format` expects the break to end up with no ad. `second` is where the break
// should finally stand: the network's overlay moves from 0 to 10.
test.for<
  [name: string, args: Record<string, unknown>, isLinear: boolean, creative: object, format?: string, second?: number]
>([
  ['an overlay', tapwell, false, {}, '1_1'],
  ['one from the network, which leaves the start alone', contextual, false, {}, '2_1', 10],
  ['one that only shows companions', tapwell, false, { adParameters: { HideMaster: 'true' } }, '1_3'],
  ['one that only wants to be counted', tapwell, false, { adParameters: { rm: '1' } }],
  ['a video', { ...tapwell, instream: 1 }, true, outside, '1_2'],
  ['a video that leads away from a zenicast', { ...tapwell, instream: 1, zenicast_playback: 1 }, true, outside],
])('what becomes of %s', ([, args, reportedLinearity, creative, format, second = 0]) => {
  // `reportedLinearity` steers the loader's choice between a video ad and an overlay. In the
  // zenicast row, the click-through URL lies outside the service's own pages, so the loader
  // answers "refused" and destroys the manager.
  answer = Object.assign(new VastAd(), { id: 'a', reportedLinearity });
  answer.setSelectedCreative(Object.assign(new LinearCreative(), creative));
  const { adBreak } = create(args);
  expect(adBreak.ad?.getAdFormatCode()).toBe(format);
  expect(adBreak.position.getAdBreakOffset()).toBe(second);
});

function answerWithOverlay(Class: typeof Manager): void {
  Manager = Class;
  answer = Object.assign(new VastAd(), { id: 'a', reportedLinearity: false });
  answer.setSelectedCreative(new LinearCreative());
}

// The page's global function is stubbed, and must be called exactly once for an overlay without
// companions.
test('the page fills the slot beside an overlay of the network that has no companions', () => {
  const showCompanion = vi.fn();
  vi.stubGlobal('norbix_show_companion_ad', showCompanion);
  vi.stubGlobal('zv', { www: { watch: { ads: { getGlobals: () => ['ready'] } } } });
  answerWithOverlay(OverlayAdsManager);
  create(contextual);
  expect(showCompanion).toHaveBeenCalledOnce();
});

// The manager is still pending here, so no ad object owns it yet. Destroying the module has to
// reach it through the loader, which destroys its pending manager when it is released.
test('an ad that isn’t ready yet goes with its video', () => {
  answerWithOverlay(SlowManager);
  create(tapwell);
  expect(manager.isDisposed()).toBe(false);
  module.destroy();
  expect(manager.isDisposed()).toBe(true);
});

/**
 * Reports at once that the content may resume, which is how a schedule says that it has nothing to
 * show.
 */
class IdleSchedule extends AdsManager {
  override readonly kind = 'schedule';
  protected override onLoaded(): void {
    this.dispatchAdEvent('contentResumeRequested');
  }
}

// The loader treats that event as a failure: it destroys the manager and asks the break for its
// next loader. None is left for this config, so the break ends in the state "error".
test('a schedule that has no ad for the start doesn’t hold the video back', () => {
  answerWithOverlay(IdleSchedule);
  const { adBreak } = create(tapwell);
  expect(adBreak.state).toBe('error');
  expect(manager.isDisposed()).toBe(true);
});

// The rows take different paths: the first sends a `log` event before the ad has loaded, the
// second fails a loaded ad whose break isn't shown yet. `manager` is read inside the callbacks
// because it doesn't exist when the table is built.
test.for<[name: string, Class: typeof Manager, fail: (error: AdError) => void]>([
  ['another one may still come', SlowManager, (error) => manager.dispatchAdEvent('log', error)],
  ['its break hasn’t come', FakeManager, (error) => manager.failCurrentAd(error)],
])('an ad that fails while %s is told once', ([, Class, fail]) => {
  answerWithOverlay(Class);
  create(tapwell);
  // Spying starts after `create`, so entries logged during loading don't count.
  const log = vi.spyOn(module.logger, 'logAdError');
  fail(createAdPlayError(adErrors.mediaLoadTimeout));
  expect(log.mock.calls).toEqual([[AdLogError.Failed, expect.objectContaining({ ad_id: 'a', error_code: 402 })]]);
});

// The first run, before the key is set, must send nothing. The second must look up the link: the
// link travels whole in `shortUrl`, so its own `key=other` doesn't become a second `key` parameter
// beside "KEY".
test('an ad on trial may hide behind a short link', async () => {
  const sent: string[] = [];
  vi.spyOn(XMLHttpRequest.prototype, 'open').mockImplementation((_method: string, url: string | URL) => {
    sent.push(String(url));
  });
  vi.spyOn(XMLHttpRequest.prototype, 'send').mockImplementation(() => {});
  const link = `https://${urlShortener.linkHost}/x?a=1&key=other`;
  const args = { forced_ad: 1, force_ad_type: 'instream', force_ad_url: link };
  create(args);
  expect(sent).toEqual([]);
  // The next `create` overwrites `module`, and `afterEach` disposes just the latest one.
  module.dispose();
  urlShortener.key = 'KEY';
  create(args);
  urlShortener.key = '';
  const { searchParams } = new URL(sent[0]);
  expect([searchParams.getAll('key'), searchParams.get('shortUrl')]).toEqual([['KEY'], link]);
});
