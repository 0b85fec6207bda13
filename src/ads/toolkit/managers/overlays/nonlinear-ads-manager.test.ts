/*
 * Follows overlay ads from VAST markup to the pings their servers would get. `makeAd` writes the
 * markup, `prepareAds` parses it and sets up a manager, and `startAds` also starts it. Pings and
 * manager events are collected in `pings` and `events`, which are emptied before each test. The
 * tests decide through `endLoading` when a picture arrives or fails, and move the time on with
 * fake timers. Several run with both `Test` and `ADLUME` as the ad system, so that the same rules
 * are checked for both.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AdsRenderingSettings, adsSdkSettings } from '../../core/settings';
import { AdDisplayContainer } from '../../display/ad-display-container';
import { parseVastAds } from '../../parsing/vast-parser';
import type { AdsManager } from '../ads-manager';
import { createAdsManager } from '../create-ads-manager';
import { FakeAdPlayer } from '../video/fake-ad-player';
import '../../ui/ad-overlays.css';
import '../../ui/ad-popups.css';

const track = (id: string, event: string) => `<Tracking event="${event}">http://ads.test/${id}/${event}</Tracking>`;

/**
 * The code is put right behind `error` in the error URL, so a ping reads `a/error501`. With an
 * empty `size` the ad doesn't tell its dimensions, and the overlay has to be measured.
 */
const makeAd = (id: string, system = 'Test', size = 'width="300" height="50"', type = 'image/png') => `
  <Ad id="${id}"><InLine>
    <AdSystem>${system}</AdSystem><AdTitle>${id}</AdTitle>
    <Error>http://ads.test/${id}/error[ERRORCODE]</Error><Impression>http://ads.test/${id}/impression</Impression>
    <Creatives><Creative><NonLinearAds>
      <NonLinear ${size}>
        <StaticResource creativeType="${type}">data:image/gif;base64,R0lGODlhAQABAAAAACw=</StaticResource>
        <NonLinearClickThrough>http://advertiser.test/</NonLinearClickThrough>
        <NonLinearClickTracking>http://ads.test/${id}/click</NonLinearClickTracking>
      </NonLinear>
      <TrackingEvents>${track(id, 'start') + track(id, 'creativeView') + track(id, 'close')}</TrackingEvents>
    </NonLinearAds></Creative></Creatives>
    <Extensions>
      <Extension type="Adlume"><ConversionUrl>http://ads.test/${id}/conversion</ConversionUrl></Extension>
      <Extension type="TextAd"><Line1>Tea ${id}</Line1><Line2>Fresh</Line2></Extension>
    </Extensions>
  </InLine></Ad>`;

let page: HTMLElement;
let pings: string[];
let events: string[];
let manager: AdsManager;

beforeEach(() => {
  Object.assign(adsSdkSettings, { embeddedInPlayer: true, servicePlayerMode: true });
  vi.useFakeTimers();
  page = document.body.appendChild(document.createElement('div'));
  // Two players are on the page and the ads lie in the second, so a popup that opened over the
  // first one found would be noticed. The slot of 640 by 300 pixels decides which ads fit.
  page.innerHTML = `<div class="html5-video-player"></div><div class="html5-video-player">
    <div id="ads" style="position:relative;width:640px;height:300px"></div></div>`;
  pings = [];
  events = [];
  // The real setter is fetched before the spy takes its place, because pictures with `data:` URLs
  // still have to reach the image.
  const { set } = Object.getOwnPropertyDescriptor(HTMLImageElement.prototype, 'src')!;
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation(function (this: HTMLImageElement, url) {
    // Other URLs are recorded and not requested. Those with `gen_204` are dropped, so log pings
    // don't get into the expected lists.
    if (url.startsWith('data:')) set!.call(this, url);
    else if (!url.includes('gen_204')) pings.push(url.replace('http://ads.test/', ''));
  });
});

afterEach(() => {
  // Destroyed first, while its elements and the fake timers it has used still exist.
  manager.destroy();
  page.remove();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * `events` holds just these types, so an exact comparison says nothing about others, such as
 * `log`.
 */
const heardEvents = [
  'contentPauseRequested',
  'contentResumeRequested',
  'impression',
  'start',
  'pause',
  'click',
  'why_this_ad_url',
  'userClose',
  'autoClose',
  'allAdsCompleted',
] as const;

function startAds(...ads: string[]): void {
  prepareAds(...ads);
  manager.start();
}

function prepareAds(...ads: string[]): void {
  const document = new DOMParser().parseFromString(`<VAST version="3.0">${ads.join('')}</VAST>`, 'text/xml');
  const parsed = parseVastAds(document);
  for (const ad of parsed) ad.setSelectedCreative(ad.creatives[0]);
  manager = createAdsManager(parsed);
  const display = new AdDisplayContainer(find('#ads'), null, new FakeAdPlayer().api, () => '');
  // Listening begins before `configure`, so events sent during the setup are recorded too.
  for (const type of heardEvents) manager.listen(type, () => events.push(type));
  manager.configure(display, Object.assign(new AdsRenderingSettings(), { showOverlayButtons: true }));
  manager.init();
}

const find = (selector: string) => page.querySelector<HTMLElement>(selector)!;

const endLoading = (type: 'load' | 'error') => find('#ads .image-container img').dispatchEvent(new Event(type));

test('an overlay is counted, followed, explained over its own player, and closed', () => {
  startAds(makeAd('a'));
  endLoading('load');
  const link = find('#ads .image-container a');
  // Keeps the browser from leaving the test page; the handlers that count the click still run.
  link.addEventListener('click', (event) => event.preventDefault());
  link.click();
  find('.ad-info-padding').click();
  expect(find('.html5-video-player:last-child > .videoAdUiPopupBackground')).toBeTruthy();
  find('.videoAdUiWhyThisAdCloseButton').click();
  find('.close-padding').click();
  expect(events).toEqual(['impression', 'start', 'click', 'why_this_ad_url', 'userClose']);
  expect(pings).toEqual(['a/impression', 'a/creativeView', 'a/start', 'a/click', 'a/close']);
  expect(find('#ads').childElementCount).toBe(0);
});

test.each(['Test', 'ADLUME'])(
  'an impression that the owner of an ad from %s has reported is not reported again',
  (system) => {
    prepareAds(makeAd('a', system).replace('/impression', '/impression-[AD_ID]'));
    manager.drawNothing();
    // This reports the impression ahead of the start, with `[AD_ID]` replaced by `a`. The start
    // must then still dispatch the event but not ping again.
    manager.pingAdUrls();
    manager.start();
    expect(events).toContain('impression');
    expect(pings.filter((ping) => ping.includes('impression'))).toEqual(['a/impression-a']);
  },
);

/** Makes an ad of unknown size that consists of markup. */
const makeMarkupAd = (markup: string) =>
  makeAd('a', 'Test', '').replace(
    /<StaticResource.*StaticResource>/,
    `<HTMLResource><![CDATA[${markup}]]></HTMLResource>`,
  );

// 650 pixels are too wide for the slot of 640, and 350 are too high for its 300. The size of the
// markup is known only after it has been laid out.
test.each([
  ['Test', makeAd('a', 'Test', 'width="650" height="50"')],
  ['ADLUME', makeAd('a', 'ADLUME', 'width="650" height="50"')],
  ['unknown size', makeMarkupAd('<p style="position:absolute;height:350px">x</p>')],
])('an overlay of %s without room is taken away, and its server hears why', (_, ad) => {
  expect(() => startAds(ad)).toThrow('fits the ad slot');
  expect(pings).toEqual(['a/error501']);
  expect(find('#ads').childElementCount).toBe(0);
});

test.each([
  ['beside a short text', '<div style="width:100%">Tea</div>', false],
  ['on a wider ad', '<div style="width:300px">Tea</div>', true],
])('the buttons stand %s', (_, markup, isOnAd) => {
  startAds(makeMarkupAd(markup));
  const ad = find('.adDisplay > :first-child').getBoundingClientRect();
  // The buttons are on the ad if their left edge lies before the ad's right edge.
  expect(find('.overlays-action-tray').getBoundingClientRect().left < ad.right).toBe(isOnAd);
});

test.each(['Test', 'ADLUME'])('of an overlay of %s without content nothing is drawn or counted', (system) => {
  // `undefined` keeps the default size, which fits, so the resource type alone causes the failure.
  expect(() => startAds(makeAd('a', system, undefined, 'text/javascript'))).toThrow('No assets');
  expect(pings).toEqual(['a/error200']);
  expect(events).toEqual([]);
  expect(find('#ads').childElementCount).toBe(0);
});

test('one that stands for what is shown beside the player counts, but nothing lies on the video', () => {
  prepareAds(makeAd('a', 'Test', 'width="650" height="50"'));
  // An ad of this width is refused for lack of room in an earlier test. With nothing drawn, its
  // size doesn't matter.
  manager.drawNothing();
  manager.start();
  expect(events).toEqual(['impression', 'start']);
  expect(find('#ads').childElementCount).toBe(0);
});

test.each(['Test', 'ADLUME'])(
  'an overlay of %s counts once its picture is there, if there is room for it',
  (system) => {
    // Each row gives the picture's event, its height in pixels and the expected pings: 50 fits
    // into the slot, 350 doesn't, and a failed picture is reported with code 200.
    for (const [type, height, ...told] of [
      ['load', 50, 'a/impression', 'a/creativeView', 'a/start'],
      ['load', 350, 'a/error501'],
      ['error', 0, 'a/error200'],
    ] as const) {
      startAds(makeAd('a', system, ''));
      expect(pings).toEqual([]);
      find('#ads img').style.height = `${height}px`;
      endLoading(type);
      expect(find('#ads').childElementCount).toBe(height === 50 ? 1 : 0);
      // `splice(0)` also empties the list, so the next row starts without old pings.
      expect(pings.splice(0)).toEqual(told);
      manager.destroy();
    }
  },
);

test.each(['Test', 'ADLUME'])('nobody hears of an overlay of %s that was closed before its picture came', (system) => {
  startAds(makeAd('a', system));
  const picture = find('#ads img');
  find('.close-padding').click();
  // A schedule calls this when the overlay's time is over.
  manager.reportLatePictures();
  // The picture arrives after the overlay has gone, which must not count as an impression.
  picture.dispatchEvent(new Event('load'));
  expect([events, pings]).toEqual([['userClose'], []]);
});

test.each([
  ['Test', undefined],
  ['ADLUME', 'width="300" height="100"'],
])('a picture of %s that never gets an answer is reported when its overlay ends', (system, size) => {
  startAds(makeAd('a', system, size));
  // The picture gets neither `load` nor `error`; the passing of time alone ends the overlay.
  vi.advanceTimersByTime(60_000);
  expect([find('#ads').childElementCount, pings]).toEqual([0, ['a/error200']]);
});

test('of pictures that take turns, each counts when it is seen, and a missing one doesn’t end the others', () => {
  startAds(...['a', 'b', 'c'].map((id) => makeAd(id, 'ADLUME')));
  // Each round answers one picture and then lets 15 seconds pass, enough for the next ad to take
  // its turn. `b` fails in its round, and `c` still counts in the third.
  const told = (['load', 'error', 'load'] as const).map((type) => {
    endLoading(type);
    vi.advanceTimersByTime(15_000);
    return pings.splice(0).join(' ');
  });
  expect(told).toEqual(['a/impression a/creativeView a/start', 'b/error200', 'c/impression c/creativeView c/start']);
});

test.each([
  ['before it starts', true],
  ['before its picture comes', false],
])('an overlay that is covered %s isn’t shown or counted', (_, isEarly) => {
  let isCovered = isEarly;
  prepareAds(makeAd('a'));
  // The callback reads the variable at each call, so the test can cover the content after the
  // start.
  manager.setRenderingSettings({ isContentCovered: () => isCovered });
  // Covered at the start, the ad makes `start` throw. Covered later, it is taken away when its
  // picture loads, and its server gets code 500 in both cases.
  if (isEarly) expect(() => manager.start()).toThrow('hidden');
  else manager.start();
  isCovered = true;
  if (!isEarly) endLoading('load');
  expect([find('#ads').childElementCount, events, pings]).toEqual([0, [], ['a/error500']]);
});

test('an overlay of markup is measured as soon as its player appears, and again with each picture', async () => {
  // While the page is hidden nothing in it has a layout, so the overlay can't be measured at the
  // start.
  page.hidden = true;
  const cross = '<i style="position:absolute;right:0;height:9px">x</i>';
  startAds(makeMarkupAd(`${cross}<a style="position:absolute;bottom:0"><img style="display:block"></a>`));
  page.hidden = false;
  const overlay = find('.adDisplay > :first-child');
  // 9 is the height of the `<i>` element, as the picture has no size yet. Once that is 50 pixels
  // high and reports `load`, the overlay must grow to 50.
  await vi.waitFor(() => expect(overlay.offsetHeight).toBe(9));
  const picture = find('.adDisplay img');
  Object.assign(picture, { width: 300, height: 50 });
  picture.dispatchEvent(new Event('load'));
  expect(overlay.offsetHeight).toBe(50);
});

test('of several texts the player shows the first, which fades but stays; a click counts for that ad only', () => {
  startAds(...['a', 'b', 'c'].map((id) => makeAd(id, 'ADLUME', '', 'text')));
  // One minute is longer than the `firstHideDelay` of 45,000, so the text has faded by now.
  vi.advanceTimersByTime(60_000);
  expect(find('#ads').textContent).toMatch(/^Tea a.*Ads by Norbix$/);
  expect(find('.vak-container-dimmed')).toBeTruthy();
  const link = find('.text-title');
  link.addEventListener('click', (event) => event.preventDefault());
  // The event must be cancelable, or `preventDefault` would have no effect and the link would be
  // followed.
  link.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }));
  // The conversion ping goes out before the click tracking, so these are the last two, in this
  // order.
  const [report, ...others] = pings.slice(-2);
  expect(decodeURIComponent(report)).toMatch(
    /^a\/conversion\?label=elementclick&value=0;aw=\d+;ah=63;nx=-?\d+;ny=-?\d+/,
  );
  expect(others).toEqual(['a/click']);
  expect(events).toEqual(['impression', 'start', 'click']);
});

test('a large overlay stops the content until it goes', () => {
  prepareAds(makeAd('a', 'ADLUME', 'width="300" height="100"'));
  // The same setting keeps a normal overlay from being shown. A large one pauses the content and
  // is shown all the same.
  manager.setRenderingSettings({ isContentCovered: () => true });
  manager.start();
  endLoading('load');
  expect(events).toEqual(['contentPauseRequested', 'impression', 'start']);
  // Nobody clicks here: the countdown runs out. The event is still `userClose`, because the end of
  // the countdown takes the same path as the close button.
  vi.advanceTimersByTime(15_400);
  expect(events.slice(3)).toEqual(['userClose', 'contentResumeRequested', 'allAdsCompleted']);
  expect(pings).toContain('a/close');
});
