/*
 * Plays whole ad breaks through the video ads manager with a fake player and checks what comes
 * out: tracking pings, events, cued media and what is left in the page. `makeAd` writes VAST
 * markup, `parseAds` turns it into ads, and `start` configures and starts a manager on them. The
 * tests then move the player from state to state with `reach`, `playTo` and `tell`. Fake timers
 * stand still unless a test advances them, so each asynchronous step of the manager needs an
 * explicit push. The variables set up in `beforeEach` are shared by all helpers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { EventDispatcher } from '../../../../base/events/event-dispatcher';
import { AdsRenderingSettings, adsSdkSettings } from '../../core/settings';
import { createResourceCreative } from '../../creatives/resource-choice';
import { AdDisplayContainer } from '../../display/ad-display-container';
import type { EndcapDisplay } from '../../display/endcap-display';
import type { VastAd } from '../../model/vast-ad';
import { parseVastAds } from '../../parsing/vast-parser';
import type { AdsManager } from '../ads-manager';
import type { AdsManagerEvents } from '../ads-manager-events';
import { createAdsManager } from '../create-ads-manager';
import { FakeAdPlayer } from './fake-ad-player';
import { VideoAdsManager } from './video-ads-manager';

/**
 * Each name becomes a tracking address that ends in that name, so a ping can be compared as
 * `a/start`.
 */
const AD_EVENTS =
  'creativeView start firstQuartile midpoint thirdQuartile complete mute unmute pause resume skip instreamAdComplete';

/**
 * The ad lasts 20 seconds, which puts the quartiles at 5, 10 and 15 seconds and the 95% mark at
 * 19. Without `skipOffset` the attribute is left out, and the ad can't be skipped. The space in
 * the media address shows whether it gets encoded.
 */
const makeAd = (name: string, { type = 'video/mp4', skipOffset = '' } = {}) => `
  <Ad id="${name}"><InLine>
    <AdSystem>Test</AdSystem><AdTitle>${name}</AdTitle>
    <Error>http://ads.test/${name}/error?code=[ERRORCODE]</Error>
    <Impression>http://ads.test/${name}/impression</Impression>
    <Creatives><Creative><Linear ${skipOffset && `skipoffset="${skipOffset}"`}>
      <Duration>00:00:20</Duration>
      <TrackingEvents>
        ${AD_EVENTS.split(' ').map((event) => `<Tracking event="${event}">http://ads.test/${name}/${event}</Tracking>`)}
        <Tracking event="progress" offset="00:00:02">http://ads.test/${name}/progress2</Tracking>
        <Tracking event="progress" offset="95%">http://ads.test/${name}/progress95</Tracking>
      </TrackingEvents>
      <VideoClicks>
        <ClickThrough>http://advertiser.test/</ClickThrough>
        <ClickTracking>http://ads.test/${name}/click</ClickTracking>
      </VideoClicks>
      <MediaFiles>
        <MediaFile delivery="progressive" type="${type}" width="640" height="360">http://ads.test/a b.mp4</MediaFile>
      </MediaFiles>
    </Linear></Creative></Creatives>
  </InLine></Ad>`;

let player: FakeAdPlayer;
let container: HTMLElement;
/**
 * Requested addresses in the order of sending, without the host: `a/impression`, for example.
 */
let pings: string[];
let events: string[];
/**
 * Every test must set this, because `afterEach` destroys whatever manager it holds.
 */
let manager: AdsManager;

beforeEach(() => {
  // These settings are global to the toolkit, and nothing puts them back after a test.
  Object.assign(adsSdkSettings, { embeddedInPlayer: true, servicePlayerMode: true });
  // Must come before a manager is made, so that its timers are the fake ones.
  vi.useFakeTimers();
  player = new FakeAdPlayer();
  container = document.body.appendChild(document.createElement('div'));
  pings = [];
  events = [];
  // Pings are sent by setting the address of an image. Replacing the setter records them and keeps
  // real requests from going out.
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation((url) => {
    // Leaves out requests of the toolkit's log, which only some pages send.
    if (!url.includes('gen_204')) pings.push(url.replace('http://ads.test/', ''));
  });
  vi.spyOn(window, 'open').mockReturnValue(null);
});

// Some tests have already destroyed their manager, so this also relies on a second `destroy` doing
// no harm. It runs before the real timers return.
afterEach(() => {
  manager.destroy();
  container.remove();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

const heardEvents = ['start', 'pause', 'resume', 'click', 'skip', 'complete', 'adError'] as const;

/**
 * Wraps the ads in one VAST document and selects the linear creative of each, so that the manager
 * gets ads that are ready to play.
 */
function parseAds(...ads: string[]): VastAd[] {
  const document = new DOMParser().parseFromString(`<VAST version="3.0">${ads.join('')}</VAST>`, 'text/xml');
  const parsed = parseVastAds(document);
  for (const ad of parsed) ad.setSelectedCreative(ad.getLinearCreative());
  return parsed;
}

function startAds(...ads: string[]): void {
  start(createAdsManager(parseAds(...ads)));
}

/**
 * Listens after `configure` but before `init`, because `loaded` and `adMetadata` would otherwise
 * be missed. The last line advances the clock by a millisecond, since the manager shows an ad in
 * an asynchronous step.
 */
function start(
  created: AdsManager,
  heard: readonly (keyof AdsManagerEvents)[] = heardEvents,
  settings: Partial<AdsRenderingSettings> = {},
): void {
  manager = created;
  const display = new AdDisplayContainer(container, null, player.api, () => 'details');
  manager.configure(display, Object.assign(new AdsRenderingSettings(), settings));
  for (const type of heard) manager.listen(type, () => events.push(type));
  manager.init();
  manager.start();
  vi.advanceTimersByTime(1);
}

const clickOn = (name: string) => container.querySelector<HTMLElement>(`.${name}`)!.click();

test('an ad that plays through tells its server each step once, in order', () => {
  startAds(makeAd('a'), makeAd('b'));
  // Does the same as the player, which disposes the manager at this event.
  manager.listen('complete', () => manager.destroy());
  expect(player.cued).toMatchObject([
    { type: 2, ad_id: 'a', url_encoded_third_party_media: 'url=http%3A%2F%2Fads.test%2Fa%20b.mp4&type=video%2Fmp4' },
  ]);
  // Neither a volume event nor state 3 counts as a start, so no ping may go out before state 1.
  player.tell('onVolumeChange');
  player.reach(3);
  expect(pings).toEqual([]);

  player.reach(1);
  // Passes the progress mark at 2 seconds but stays short of the first quartile at 5.
  player.playTo(2.5);
  player.muted = true;
  player.tell('onVolumeChange');
  player.reach(2);
  player.reach(1);
  // Each time lies one second past a quartile: 5, 10 and 15.
  for (const time of [6, 11, 16]) player.playTo(time);
  // Playback was last seen at 16 seconds, before the 95% mark at 19. That ping is therefore sent
  // at the end, ahead of `complete`.
  player.reach(0, 20);
  const steps = 'impression creativeView start progress2 mute pause resume firstQuartile midpoint thirdQuartile';
  expect(pings).toEqual(
    [...steps.split(' '), 'progress95', 'complete', 'instreamAdComplete'].map((step) => `a/${step}`),
  );
  expect(events).toEqual(['start', 'pause', 'resume', 'complete']);
  expect(container.childElementCount).toBe(0);
  // The manager is already destroyed, so abandoning it must add nothing to the 13 pings: ten steps
  // and the three at the end.
  manager.abandon();
  expect(pings).toHaveLength(13);
  // The last cue names no ad, so the player doesn't keep the finished one.
  expect(player.cued.pop()).toEqual({ type: 2 });
});

test('an ad that fails leaves its place to the next one; the last failure is told', () => {
  startAds(makeAd('type', { type: 'video/strange' }), makeAd('early'), makeAd('slow'), makeAd('late'));
  // Listeners may stop the player at an error.
  manager.listen('adError', () => player.reach(0));
  // The first ad has already failed while its file was chosen, so it is never cued. This lets the
  // second one load.
  vi.advanceTimersByTime(1);
  player.reach(-1);
  // Ending without ever having played counts as a failure, not as completion.
  player.reach(0);
  vi.advanceTimersByTime(1);
  // Outlasts the load timeout, which ends the third ad with code 402.
  vi.advanceTimersByTime(10_000);
  vi.advanceTimersByTime(1);
  player.reach(1);
  // If playback breaks off, the player reports the state -1 before it ends.
  player.reach(-1, 5);
  player.reach(0);
  expect(player.cued.flatMap(({ ad_id }) => ad_id ?? [])).toEqual(['early', 'slow', 'late']);
  expect(pings.filter((url) => /error|complete/.test(url))).toEqual([
    'type/error?code=403',
    'early/error?code=400',
    'slow/error?code=402',
    'late/error?code=400',
  ]);
  // Only the last failure raises `adError`; the earlier ones raise `log`, which isn't heard here.
  // The listener's `reach(0)` during the error must not count as another failure.
  expect(events).toEqual(['start', 'adError']);
});

test('an ad that the browser keeps from starting waits for the viewer', () => {
  startAds(makeAd('a'));
  player.tell('onDompaused');
  // Far longer than the wait that makes the slow ad fail in the test above, yet no `adError` may
  // come.
  vi.advanceTimersByTime(60_000);
  expect(events).toEqual([]);
  player.reach(1);
  expect(events).toEqual(['start']);
});

test('the viewer visits the advertiser, comes back and skips the ad', () => {
  startAds(makeAd('a', { skipOffset: '00:00:05' }));
  player.reach(1);
  // At 1.2 seconds, 18.8 remain of the ad and 3.8 until it can be skipped, shown as 0:19 and 4.
  player.playTo(1.2);
  expect(container.textContent).toContain('Ad  · 0:19');
  expect(container.textContent).toContain('You can skip to video in 4');
  clickOn('videoAdUiVisitAdvertiserLink');
  expect(window.open).toHaveBeenCalledExactlyOnceWith('http://advertiser.test/', '_blank', 'noopener');

  player.playTo(5.1);
  expect(container.querySelector<HTMLElement>('.videoAdUiSkipContainer')!.style.display).toBe('');
  clickOn('videoAdUiSkipButton');
  player.reach(0);
  expect(events).toEqual(['start', 'click', 'skip']);
  // The first three pings belong to the start. The jump from 1.2 to 5.1 seconds passes two marks
  // at once, and the quartile is reported before the progress mark.
  expect(pings.slice(3)).toEqual(['a/click', 'a/firstQuartile', 'a/progress2', 'a/skip']);
  expect(window.open).toHaveBeenCalledOnce();
});

test('an ad plays without its UI when its settings are nonsense', () => {
  const ad = makeAd('a', { skipOffset: '00:00:05' });
  // The malformed settings may cost the ad its UI, but must not raise `adError` or stop playback.
  start(createAdsManager(parseAds(ad)), heardEvents, { adUxConfig: [[[['no colour']]]] });
  player.reach(1);
  player.reach(0, 20);
  expect(events).toEqual(['start', 'complete']);
  expect(container.childElementCount).toBe(0);
});

test('a list of ads interrupts the video once, and gives it back after the last one', () => {
  const content = ['contentPauseRequested', 'contentResumeRequested', 'allAdsCompleted'] as const;
  const ads = parseAds(makeAd('a'), makeAd('b'));
  start(createAdsManager(ads), ['loaded', 'adMetadata', 'adCanPlay', 'impression', 'complete', ...content]);
  // Destroys the manager in the middle of its own ending. `allAdsCompleted` must still follow, and
  // `contentResumeRequested` must not come twice.
  manager.listen('contentResumeRequested', () => manager.destroy());
  for (const _ of ads) {
    player.reach(1, 0);
    player.reach(0, 20);
    // Lets the asynchronous step run that shows the next ad.
    vi.advanceTimersByTime(1);
  }
  const oneAd = ['adCanPlay', 'impression', 'complete'];
  expect(events).toEqual(
    ['loaded', 'adMetadata', content[0], ...oneAd, 'loaded', ...oneAd, content[1], content[2]].map(String),
  );
  expect(() => manager.resume()).toThrow('not correctly configured');
});

// The three events cover a listener that destroys the manager before the ad is loaded, as it
// starts and during playback. Later player states must then have no effect.
test.each(['contentPauseRequested', 'start', 'midpoint'] as const)('a listener may end everything at "%s"', (event) => {
  manager = createAdsManager(parseAds(makeAd('a')));
  manager.listen(event, () => {
    events.push(event);
    manager.destroy();
  });
  start(manager, []);
  player.reach(1, 0);
  player.playTo(15);
  player.reach(0, 20);
  expect(events).toEqual([event]);
  expect(container.childElementCount).toBe(0);
});

test('an ad that nothing can play costs only itself once another one was seen', () => {
  start(createAdsManager(parseAds(makeAd('a'), makeAd('b', { type: 'video/strange' }))), [
    'complete',
    'log',
    'adError',
  ]);
  player.reach(1, 0);
  player.reach(0, 20);
  // The second ad fails while its file is chosen, so no timer has to run. As an ad was shown
  // before, the failure is told as `log` instead of `adError`.
  expect(events).toEqual(['complete', 'log']);
  expect(pings).toContain('b/error?code=403');
});

class FakeEndcap extends EventDispatcher implements EndcapDisplay {
  start = vi.fn();
  play = vi.fn();
  pause = vi.fn();
  /**
   * A fixed value, so that its share in the manager's current time can be told apart.
   */
  getElapsedTime = () => 3;
}

function parseAdWithSlate(): VastAd {
  const [ad] = parseAds(makeAd('a'));
  const markup = '<p><a href="http://advertiser.test/slate">More</a></p>';
  const creative = createResourceCreative('c', { width: 300, height: 250 }, [
    { resourceType: 'Html', content: markup },
  ]);
  ad.endcapCompanion = { creative, alternatives: [], builtByToolkit: false };
  return ad;
}

// Builds the manager directly in order to pass in the fake endcap. The end of the video alone must
// not raise `complete`.
test('an ad with something after its video is over only then', () => {
  const ad = parseAdWithSlate();
  const endcap = new FakeEndcap();
  const displays = { createEndSlate: () => endcap, createCardEndcap: () => undefined };
  const endcapEvents = [
    'video_card_endcap_impression',
    'video_card_endcap_action',
    'video_card_endcap_dismiss',
  ] as const;
  start(new VideoAdsManager([ad], displays), ['complete', ...endcapEvents]);
  player.reach(1, 0);
  player.reach(0, 20);
  expect(endcap.start).toHaveBeenCalledOnce();
  // 20 seconds of video plus the 3 that the endcap reports.
  expect(manager.getCurrentTime()).toBe(23);

  container.querySelector<HTMLElement>('.endslate a')!.click();
  expect(window.open).toHaveBeenCalledExactlyOnceWith('http://advertiser.test/slate', '_blank', 'noopener');
  expect(endcap.pause).toHaveBeenCalledOnce();
  endcap.dispatchEvent('skip');
  // `complete` comes before the dismissal, the order in which `completeAd` raises them.
  expect(events).toEqual([endcapEvents[0], endcapEvents[1], 'complete', endcapEvents[2]]);
  expect(container.childElementCount).toBe(0);
});

/**
 * Settings are read by position. The tests below pass this list to get a card in front of the ad.
 */
const brandCard = [[], [], [], [], [], ['Brand', 'http://ads.test/brand.png', 'Message', undefined, false]];

test('an ad never starts behind the card of its advertiser', () => {
  start(createAdsManager(parseAds(makeAd('a'))), [], { adUxConfig: [brandCard] });
  // Resuming while the card is up must not start the video behind it.
  manager.resume();
  expect(player.api.playVideo).not.toHaveBeenCalled();
  vi.advanceTimersByTime(2000);
  expect(player.api.playVideo).toHaveBeenCalledOnce();
});

test('whoever ends an ad before its time finds the controls as they were', () => {
  const endcap = new FakeEndcap();
  start(new VideoAdsManager([parseAdWithSlate()], { createEndSlate: () => endcap, createCardEndcap: () => undefined }));
  player.reach(1, 0);
  player.reach(0, 20);
  expect(endcap.start).toHaveBeenCalledOnce();
  manager.destroy();
  expect(player.api.showControls).toHaveBeenCalledOnce();

  // Uses the same fake player, so the call counts continue from the first manager. This one is
  // destroyed while its card is still up.
  start(createAdsManager(parseAds(makeAd('b'))), [], { adUxConfig: [brandCard] });
  expect(player.api.hideControls).toHaveBeenCalledOnce();
  manager.destroy();
  expect(player.api.showControls).toHaveBeenCalledTimes(2);
});

test('an ad that is skipped before it shows leaves its place to the next one', () => {
  manager = createAdsManager(parseAds(makeAd('a', { skipOffset: '00:00:05' }), makeAd('b')));
  manager.configure(new AdDisplayContainer(container, null, player.api, () => 'details'));
  manager.init();
  manager.start();
  // Comes before any timer runs, so the first ad has no playback yet. Its pending step then finds
  // another current ad and does nothing.
  manager.skip();
  vi.advanceTimersByTime(1);
  expect(player.cued.flatMap(({ ad_id }) => ad_id ?? [])).toEqual(['b']);
});
