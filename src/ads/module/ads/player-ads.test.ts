/*
 * Drives ads through their life without real playback: the tests dispatch manager events or set
 * the state of player 2 by hand, then compare what the ad reports. `beforeEach` builds a new
 * application, module and manager with one linear ad for each test. `show` collects log codes,
 * ends and settlings in one list, so the tests check their order as well as their number. Timers
 * are fake, and waits pass only when a test advances them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AdPlayerApi } from '../../../player/api/ad-api';
import { PlayerModuleApi } from '../../../player/api/module-api';
import { FakeApplication } from '../../../player/app/fake-application';
import { PlayerState, StateFlag } from '../../../player/state/player-state';
import { VideoData } from '../../../videodata/video-data';
import { AdBreakKind, AdBreakPosition } from '../../ad-break-position';
import { AdErrorEvent, adErrors, createAdPlayError } from '../../toolkit/core/ad-errors';
import { AdsManager } from '../../toolkit/managers/ads-manager';
import { AdCard } from '../../toolkit/model/ad-cards';
import { LinearCreative } from '../../toolkit/model/creatives';
import { CompanionCreative } from '../../toolkit/model/resource-creatives';
import { VastAd } from '../../toolkit/model/vast-ad';
import { createExtension } from '../../toolkit/model/vast-extensions';
import { AdLogEvent } from '../ad-log';
import { AdModule } from '../ad-module';
import { AdBreak } from '../breaks/ad-break';
import { InstreamVideoAd } from './instream-video-ad';
import { OverlayAd } from './overlay-ads';
import { PageMpuAd } from './page-mpu-ad';
import type { PlayerAd } from './player-ad';
import { ProductShelfAd } from './product-shelf-ad';

class FakeManager extends AdsManager {
  /**
   * With this kind, an `OverlayAd` doesn't count as seen on `show`, but only once a 'start' event
   * comes.
   */
  override readonly kind = 'video';
  /**
   * Does nothing, so that no ad starts by itself and each test decides when 'start' is dispatched.
   */
  override start = vi.fn();
  override muteAdClicked = vi.fn();
}

let application: FakeApplication;
let module: AdModule;
let manager: FakeManager;
let ad: PlayerAd | undefined;

beforeEach(() => {
  vi.useFakeTimers();
  application = new FakeApplication({});
  // The content needs a video ID, because `ProductShelfAd.show` returns early without one.
  application.players.mainPlayer.videoData = new VideoData({ video_id: 'video' });
  module = new AdModule(application, new PlayerModuleApi(application, 1));
  module.create();
  const vastAd = new VastAd();
  vastAd.setSelectedCreative(new LinearCreative());
  manager = new FakeManager([vastAd]);
  manager.configure(module.displayContainer);
});
afterEach(() => {
  // The ad goes first, since releasing it still uses the module, as when an overlay unsubscribes
  // from it.
  ad?.dispose();
  module.dispose();
  application.dispose();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/** Shows the ad. The returned list fills with everything that the ad reports. */
function show(shown: PlayerAd): (number | string)[] {
  ad = shown;
  const told: (number | string)[] = [];
  // Subscribes before `show`, because some ads report during that call: an overlay settles there
  // and a shelf logs its impression.
  ad.subscribe('AD_LOGGING_EVENT', (code) => told.push(code));
  ad.subscribe('adEnd', () => told.push('end'));
  ad.subscribe('adSettled', () => told.push('settled'));
  ad.show();
  return told;
}

test('an ad starts and ends once, however often the viewer pauses', () => {
  const told = show(new InstreamVideoAd(module, 1, manager, 1));
  for (const event of ['start', 'pause', 'start', 'skip', 'complete'] as const) manager.dispatchAdEvent(event);
  // The second 'start' adds no entry, and neither does the 'complete' that follows the skip.
  expect(told).toEqual([AdLogEvent.Started, AdLogEvent.Skipped, 'end']);
  expect(['onAdStart', 'onAdEnd'].map((name) => application.takeRaised(name).length)).toEqual([1, 1]);
});

// The table is built before `beforeEach` has run, so its entries are functions that read `module`
// and `manager` only when called.
test.for<[how: string, comeBack: () => void]>([
  ['play the ad', () => module.publish('control_play')],
  ['skip it', () => manager.dispatchAdEvent('skip')],
])('the video waits for who follows an ad, until they come back and %s', ([, comeBack]) => {
  const adBreak = new AdBreak(module, 0, new AdBreakPosition(AdBreakKind.Midroll, 4), []);
  adBreak.setAdBreakAd(new InstreamVideoAd(module, 1, manager, 1));
  adBreak.show();
  manager.dispatchAdEvent('start');
  manager.dispatchAdEvent('click');
  // The click has taken the viewer away from the video, so the end of the break must not resume it
  // yet.
  expect(adBreak.resumeContentAfter).toBe(false);
  comeBack();
  expect(adBreak.resumeContentAfter).toBe(true);
  adBreak.dispose();
});

// Only an ad that ran to its end keeps the pause for the content. Skipping, or completing while
// the player is still unstarted, clears it.
test.for<[how: string, event: 'complete' | 'skip', flags: number, isPaused: boolean]>([
  ['comes to its end', 'complete', StateFlag.Ended, true],
  ['is skipped', 'skip', StateFlag.Paused, false],
  ['is a program that gets its answer', 'complete', StateFlag.Unstarted, false],
])('whether a pause outlasts an ad that then %s', ([, event, flags, isPaused]) => {
  show(new InstreamVideoAd(module, 1, manager, 1));
  manager.dispatchAdEvent('start');
  manager.dispatchAdEvent('pause');
  // The state is set before the event, because the outcome for 'complete' depends on it: `Ended`
  // keeps the pause, `Unstarted` doesn't.
  application.players.getOrCreatePlayer(2).states.setPlayerState(new PlayerState(flags));
  manager.dispatchAdEvent(event);
  expect(module.isPaused).toBe(isPaused);
});

test('a pause outlasts a large picture that appears during it', () => {
  show(new InstreamVideoAd(module, 1, manager, 1));
  const vastAd = manager.getCurrentAd();
  vastAd.adSystem = 'ADLUME';
  vastAd.nonLinearSize = { width: 300, height: 100 };
  vastAd.setSelectedCreative(new CompanionCreative('', { width: 300, height: 100 }, 'Html', undefined, ''));
  // Set directly rather than by a 'pause' event, so that the test covers just what the ad's
  // 'start' does to an existing pause.
  module.isPaused = true;
  manager.dispatchAdEvent('start');
  expect(module.isPaused).toBe(true);
});

test('an ad that waits for the viewer shows as paused until they let it begin', () => {
  const api = new AdPlayerApi(application, 2);
  const { states } = application.players.getOrCreatePlayer(2);
  api.pauseVideo();
  // Pausing before the start must already move the player out of its not-started state, or it
  // couldn't show as paused.
  expect(states.state.isNotStarted()).toBe(false);
  api.playVideo();
  expect(states.state.hasStateFlag(StateFlag.Paused)).toBe(false);
  api.dispose();
});

test('an ad whose file never came has neither a length nor an end', () => {
  // Replaces the setter of `src`, so that pings sent as images load nothing and their addresses
  // can be read from the mock's calls.
  const sent = vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation(() => {});
  Object.assign(manager.getCurrentAd(), { id: 'a', extensions: { viral: createExtension({ queryId: 'query' }) } });
  ad = new InstreamVideoAd(module, 1, manager, 1);
  // Passes the entries on to the real logger, because this test checks the address that is sent
  // and not just the code.
  ad.subscribe('AD_LOGGING_EVENT', (code, fields) => module.logger.logAdEvent(code, fields));
  ad.show();
  manager.dispatchEvent(new AdErrorEvent(createAdPlayError(adErrors.mediaFailed)));
  const [url] = sent.mock.calls.map(([url]) => new URL(url)).filter(({ pathname }) => pathname.endsWith('stats/ads'));
  // `get` returns null for an absent parameter, so the middle value proves that `ad_len` was left
  // out rather than sent as 0.
  expect(['event', 'ad_len', 'aqi'].map((name) => url.searchParams.get(name))).toEqual(['5', null, 'query']);
  expect(application.takeRaised('onAdEnd')).toEqual([]);
});

test('an ad that has ended before its break gives it back', () => {
  const shown = new InstreamVideoAd(module, 1, manager, 1);
  const onError = vi.fn();
  // The list from `show` doesn't record 'adError', so this test listens for it separately.
  shown.subscribe('adError', onError);
  // Destroyed before `show`, so the ad meets a manager that is already over and has to report that
  // as an error.
  manager.destroy();
  show(shown);
  expect(onError).toHaveBeenCalledOnce();
});

test('one that breaks or keeps the viewer waiting fails once, and the next one has its own time', () => {
  const told = show(new InstreamVideoAd(module, 1, manager, 1));
  const { states } = application.players.getOrCreatePlayer(2);
  const buffer = (seconds: number) => {
    states.setPlayerState(new PlayerState(StateFlag.Buffering));
    vi.advanceTimersByTime(1000 * seconds);
    states.setPlayerState(new PlayerState(StateFlag.Playing));
  };
  // Stands in for the move to the next ad: instead of failing, the manager reports 'loaded', and
  // the same `InstreamVideoAd` goes on.
  const fail = vi.spyOn(manager, 'failCurrentAd').mockImplementation(() => manager.dispatchAdEvent('loaded'));
  const failWithError = () =>
    states.setPlayerState(new PlayerState(StateFlag.Error, { errorCode: 'fmt' } as PlayerState['errorInfo']));
  buffer(10);
  // Buffering during a pause doesn't count.
  states.setPlayerState(new PlayerState(StateFlag.Buffering | StateFlag.Paused));
  vi.advanceTimersByTime(60_000);
  failWithError();
  buffer(10);
  // Two buffers of 10 seconds, 60 seconds of paused buffering and a player error have led to just
  // one failure, with code 400.
  expect(fail.mock.calls.map(([{ code }]) => code)).toEqual([400]);
  manager.dispatchAdEvent('start');
  // From here on the real `failCurrentAd` runs, so the last wait produces the error entry and the
  // end expected below.
  fail.mockRestore();
  buffer(10);
  expect(told).toEqual([AdLogEvent.Started, AdLogEvent.Error, 'end']);
  expect(application.takeRaised('onAdEnd')).toHaveLength(1);
});

test('an ad whose manager ends without a word is over, and a viewer leaves it only once', () => {
  const told = show(new InstreamVideoAd(module, 1, manager, 1));
  manager.dispatchAdEvent('start');
  ad!.abandon();
  ad!.abandon();
  // No 'complete' or 'skip' came before, so this event alone has to end the ad.
  manager.dispatchAdEvent('allAdsCompleted');
  // The second `abandon` leaves no entry.
  expect(told).toEqual([AdLogEvent.Started, AdLogEvent.Abandoned, 'end']);
  expect(application.takeRaised('onAdEnd')).toHaveLength(1);
});

test('muting counts as one click, whoever tells of it', () => {
  show(new InstreamVideoAd(module, 1, manager, 1));
  const adPlayer = application.players.getOrCreatePlayer(2);
  // The ad's info is raised when its video data arrives, so the test publishes that change itself.
  adPlayer.publish('internalvideodatachange', 'newdata', adPlayer, new VideoData({ video_id: 'ad' }));
  const [[info]] = application.takeRaised('onAdInfoChange') as [[{ muteAdClicked(): void; muteAd(): void }]];
  expect(info).toMatchObject({ videoId: 'ad', isSkippable: false, adSystem: 1 });
  info.muteAdClicked();
  // Belongs to the click just reported by `muteAdClicked`, so the count stays at 1. The next
  // `muteAd` has no such report before it and makes it 2.
  info.muteAd();
  expect(manager.muteAdClicked).toHaveBeenCalledOnce();
  info.muteAd();
  expect(manager.muteAdClicked).toHaveBeenCalledTimes(2);
});

test('an overlay leaves its break at once and nothing behind', () => {
  const { adContainer } = module.adsContainer;
  const root = application.rootView.element;
  const told = show(new OverlayAd(module, 1, manager));
  for (const event of ['impression', 'start', 'start'] as const) manager.dispatchAdEvent(event);
  expect(root.className).toContain('zvp-ad-overlay-open');
  manager.dispatchAdEvent('userClose');
  expect(root.className).not.toContain('zvp-ad-overlay-open');
  // The overlay sets the height to '0', which the style returns as '0px'.
  expect(adContainer.style.height).toBe('0px');
  // 'settled' comes first because `show` publishes it before any event arrives. Two 'start' events
  // give one `Shown`, and `Closed` is logged only because the ad had been seen.
  expect(told).toEqual(['settled', AdLogEvent.Shown, AdLogEvent.Closed]);
  ad!.dispose();
  // Disposing also resets the height that closing had set, so the next ad in this container isn't
  // squeezed to nothing.
  expect([adContainer.style.height, adContainer.className, root.className]).toEqual(['', 'ad-container', 'ad-created']);
});

test.for([
  ['ends', 'allAdsCompleted'],
  ['fails', new AdErrorEvent(createAdPlayError(adErrors.vpaidFailed))],
] as const)('an overlay that %s by itself leaves nothing behind either', ([, event]) => {
  show(new OverlayAd(module, 1, manager));
  // Opens the overlay first, so that there are classes to remove. Since the ad isn't part of a
  // schedule, both events clear the screen before `dispose`.
  manager.dispatchAdEvent('impression');
  manager.dispatchEvent(event);
  expect(application.rootView.element.className).toBe('ad-created');
});

test.for([false, true])('no address of a product runs a script, whoever draws the shelf', (isDrawnByPage) => {
  const script = 'javascript:alert(1)';
  const offer = {
    rating: 4.5,
    action: [{ target: script }],
    event: [{ type: 7, base_url: '/ping?by=[TRIGGER_TYPE]' }],
  };
  const card = new AdCard({
    placement: { show_in_promotion_shelf: true },
    product_card: { headline: '{{x}}<b>', image: { image_url: script }, offer: [offer] },
  });
  // The empty card lacks the shelf flag and is filtered out, so only the first one is drawn.
  manager.getCurrentAd().adCards = [card, new AdCard({})];
  vi.spyOn(module, 'isVantorWatchPlayer').mockReturnValue(isDrawnByPage);
  const promotionShelfShow = vi.fn<(shelf: HTMLElement) => void>();
  // Must be in place before `show`, which looks the function up at once and would otherwise wait
  // for the page's topic.
  vi.stubGlobal('zv', { www: { watch: { ads: { promotionShelfShow } } } });
  const told = show(new ProductShelfAd(module, manager));
  vi.unstubAllGlobals();
  // The default keeps the destructuring from throwing when the player draws the shelf and no event
  // was raised.
  const [[shelf] = []] = application.takeRaised('onPlaShelfInfoCardsReady');
  const drawn = isDrawnByPage ? JSON.stringify(shelf) : promotionShelfShow.mock.calls[0][0].outerHTML;
  // A rating of 4.5 out of 5 stars becomes a width of 90%.
  expect(drawn).toContain(isDrawnByPage ? '"rating":4.5' : 'width: 90%;');
  // The braces stay as text in both forms. The tag is escaped in HTML, but stays raw in the data
  // for the page.
  expect(drawn).toContain(isDrawnByPage ? '{{x}}<b>' : '{{x}}&lt;b&gt;');
  expect(drawn).not.toContain('javascript');
  expect(told).toEqual([AdLogEvent.Shown]);
});

// The slot is looked at once a second, and four good looks make it seen. 'vvv-v' gets its fourth
// at 5 seconds, while 'vvv--' has only three by then and counts as no ad.
test.for<[looks: string, event: number, seconds: number]>([
  ['vvvv', AdLogEvent.Shown, 4],
  ['vvv-v', AdLogEvent.Shown, 5],
  ['vvv--', AdLogEvent.NoAd, 5],
])('the slot beside the player is seen at %s', async ([looks, event, seconds]) => {
  let count = 0;
  vi.stubGlobal('zv', { www: { watch: { ads: { loadOrmet() {}, isOrmetAdVisible: () => looks[count++] === 'v' } } } });
  const told = show(new PageMpuAd(module));
  // Advances asynchronously, because the result reaches the ad through a promise. One millisecond
  // before the deciding look nothing may be reported.
  await vi.advanceTimersByTimeAsync(1000 * seconds - 1);
  expect(told).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(told).toEqual([event, 'settled']);
  vi.unstubAllGlobals();
});
