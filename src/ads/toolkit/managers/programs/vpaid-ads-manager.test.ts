/*
 * Runs a VPAID ads manager from a parsed VAST text to its end, while the test plays the part of
 * the survey's page. `openSurvey` builds and initializes the manager and collects in `received`
 * what it posts to the frame; `tell` answers as the page would. What listeners hear goes to
 * `events` and tracking requests go to `pings`, both in order, so the tests can compare whole
 * sequences. Tests about time limits switch to fake timers before the timer they check is created.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AdsRenderingSettings, adsSdkSettings } from '../../core/settings';
import { AdDisplayContainer } from '../../display/ad-display-container';
import { parseVastAds } from '../../parsing/vast-parser';
import { createAdsManager } from '../create-ads-manager';
import { FakeAdPlayer } from '../video/fake-ad-player';
import type { VpaidAdsManager } from './vpaid-ads-manager';

const SURVEY_URL = 'https://static.adserving.norbix.com/instream/html5/survey/survey.html?st=old';
const trackedEvents = ['creativeView', 'start', 'complete', 'skip', 'mute', 'unmute', 'survey_question_displayed'];

const survey = `<VAST version="3.0"><Ad id="a"><InLine>
  <AdSystem>402</AdSystem><AdTitle>a</AdTitle>
  <Error>http://ads.test/error[ERRORCODE]</Error><Impression>http://ads.test/impression</Impression>
  <Creatives><Creative><Linear><Duration>00:00:20</Duration>
    <TrackingEvents>${trackedEvents.map((name) => `<Tracking event="${name}">http://ads.test/${name}</Tracking>`)}</TrackingEvents>
    <AdParameters><![CDATA[<survey><question>Tea?</question></survey>]]></AdParameters>
    <MediaFiles><MediaFile delivery="progressive" type="application/javascript" apiFramework="VPAID" width="1" height="1">
      <![CDATA[${SURVEY_URL}]]></MediaFile></MediaFiles>
  </Linear></Creative></Creatives>
  <Extensions><Extension type="why_this_ad"><UI><config><params>
    <menu data="Why?"/><got_it data="OK"/><generic_message_left data="Go to "/>
    <generic_message_hypertext data="settings"/><generic_message_right data="."/>
  </params></config></UI></Extension></Extensions>
</InLine></Ad></VAST>`;

let player: FakeAdPlayer;
let container: HTMLElement;
let pings: string[];
let events: string[];
let frameUrl: string;
let received: Record<string, unknown>[];
let manager: VpaidAdsManager;

beforeEach(() => {
  // With `vpaidMode` 0 the manager opens the frame itself instead of asking the host page. It
  // reads this setting when it is constructed, so the value must be in place before `openSurvey`.
  Object.assign(adsSdkSettings, { embeddedInPlayer: true, servicePlayerMode: true, vpaidMode: 0 });
  player = new FakeAdPlayer();
  container = document.body.appendChild(document.createElement('div'));
  pings = [];
  events = [];
  received = [];
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation((url) => {
    if (!url.includes('gen_204')) pings.push(url.replace('http://ads.test/', ''));
  });
  // The frame stays empty: the test sends the survey page's messages.
  vi.spyOn(HTMLIFrameElement.prototype, 'src', 'set').mockImplementation((url) => {
    frameUrl = url;
  });
});

afterEach(() => {
  manager.destroy();
  container.remove();
  adsSdkSettings.vpaidMode = 1;
  vi.restoreAllMocks();
  vi.useRealTimers();
});

const getFrame = () => container.querySelector('iframe')!;

function openSurvey(url = SURVEY_URL): void {
  const ads = parseVastAds(new DOMParser().parseFromString(survey.replace(SURVEY_URL, url), 'text/xml'));
  for (const ad of ads) ad.setSelectedCreative(ad.creatives[0]);
  manager = createAdsManager(ads) as VpaidAdsManager;
  const heard = [
    'loaded',
    'contentPauseRequested',
    'start',
    'skip',
    'complete',
    'mute',
    'contentResumeRequested',
  ] as const;
  for (const type of heard) manager.listen(type, () => events.push(type));
  manager.listen('adError', ({ error }) => events.push(error.message));
  const display = new AdDisplayContainer(container, null, player.api, () => '');
  manager.configure(display, Object.assign(new AdsRenderingSettings(), { contentId: 'VIDEO' }));
  // Called before `init`, when there is no frame to post to. The message has to be held back: the
  // first test finds `setAdVolume` right after `initAd`.
  manager.setVolume(0.5);
  manager.init();
  getFrame().contentWindow!.addEventListener('message', ({ data }) => received.push(JSON.parse(data)));
}

/** Sends a message to the manager, as from the survey's page or from another `source`. */
function tell(type: string, members: object = {}, source: Window = getFrame().contentWindow!): void {
  // The session is copied from the first message that the manager posted, so a test must wait
  // until `received` is filled before it calls this.
  const data = JSON.stringify({ ...members, type, session: received[0].session });
  window.dispatchEvent(new MessageEvent('message', { data, source }));
}

test('a survey is loaded, answered and counted, and listens only to its own page', async () => {
  openSurvey();
  expect(frameUrl).toBe(`${SURVEY_URL.replace('.html?st=old', '_en.html?st=old%20zv')}&v=VIDEO`);
  manager.start();
  await vi.waitFor(() => expect(received).toHaveLength(4));
  expect(received[1]).toMatchObject({ type: 'initAd', viewMode: 'normal', adUrl: SURVEY_URL, volume: 0.5 });
  expect(received[1].creativeData).toBe(
    '<survey><question ad_settings_text_prefix="Go to " ad_settings_text_link="settings" ad_settings_text_suffix=".">Tea?</question></survey>',
  );
  expect(received[2]).toMatchObject({ type: 'setAdVolume', value: 0.5 });

  // This comes from the wrong window and must have no effect. If it were accepted, `skip` would
  // appear in `events` and the manager would stop before the survey begins.
  tell('AdSkipped', {}, window);
  tell('AdLoaded');
  await vi.waitFor(() => expect(received.map(({ type }) => type)).toContain('startAd'));
  for (const type of ['AdStarted', 'AdImpression', 'AdVideoStart']) tell(type);
  // The volume was 0.5, so 0 counts as muting and the return to 0.5 as unmuting. `events` shows
  // just `mute`, because `openSurvey` doesn't listen for `unmute`; `pings` shows both.
  tell('AdVolumeChange', { volume: 0 });
  tell('AdVolumeChange', { volume: 0.5 });
  tell('Ping', { url: 'http://ads.test/answer' });
  tell('AdVideoComplete');
  tell('AdStopped');
  // The request to pause comes before `loaded`, because `start` was called before the page sent
  // `AdLoaded`.
  expect(events).toEqual(['contentPauseRequested', 'loaded', 'start', 'mute', 'complete', 'contentResumeRequested']);
  expect(pings).toEqual(['creativeView', 'impression', 'start', 'mute', 'unmute', 'answer', 'complete']);
  expect(getFrame()).toBeNull();
});

test('a script that calls itself a page gets no frame to run in', () => {
  // The address ends in `.html`, so `getFrameUrl` takes it for a page and doesn't wrap it in the
  // address of the loader page.
  openSurvey('javascript:steal()//.html');
  expect(frameUrl).toBe('about:invalid#zv');
});

/** Reports a remaining time each second, then repeats the last one. */
function tellTimes(...times: number[]): void {
  tell('returnDuration', { duration: 5 });
  // Ten extra rounds are just enough. After the first report of the last time, 11 seconds pass,
  // which is 22 polls, and the 21st without progress ends the program. The loop stops early once
  // the frame is gone, since `tell` needs it.
  for (let second = 0; second < times.length + 10 && getFrame(); second++) {
    tell('returnRemainingTime', { remainingTime: times[second] ?? times.at(-1) });
    vi.advanceTimersByTime(1000);
  }
}

// The silent program is given 11 seconds because the limit is passed at 10.5. The times below 0
// end in .5 so that they never hit -2, which would mean that the time is unknown.
test.for<[name: string, isLoaded: boolean, answer: () => void, url?: string]>([
  ['stops before it is loaded', false, () => tell('AdStopped')],
  ['falls silent', true, () => vi.advanceTimersByTime(11_000)],
  ['has no time left and doesn’t end', true, () => tellTimes(5, 4, 3, 2, 1, 0)],
  ['counts on below 0', true, () => tellTimes(...Array.from({ length: 15 }, (_, i) => 1.5 - i))],
  ['stands still and asks nothing', true, () => tellTimes(5, 4), 'https://ads.test/program.html'],
])('a program that %s has failed', async ([, isLoaded, answer, url]) => {
  openSurvey(url);
  manager.start();
  await vi.waitFor(() => expect(received).not.toHaveLength(0));
  // The first message has to arrive on the real clock, but the polling, which `AdLoaded` starts,
  // has to run on the fake one.
  vi.useFakeTimers();
  if (isLoaded) tell('AdLoaded');
  answer();
  expect(pings).toEqual(['error901']);
  expect(events.at(-1)).toBe('contentResumeRequested');
});

test('a survey may wait for its answer', async () => {
  openSurvey();
  manager.start();
  await vi.waitFor(() => expect(received).not.toHaveLength(0));
  vi.useFakeTimers();
  tell('AdLoaded');
  // The same times make an ordinary program fail in the test above. Here the address is that of a
  // survey, so standing still at 4 is allowed.
  tellTimes(5, 4);
  expect(pings).toEqual([]);
});

test('a survey that never loads, or fails, leaves the screen to the content', async () => {
  // `init` starts the timer for loading, so the clock must be replaced before `openSurvey`.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  openSurvey();
  manager.start();
  vi.advanceTimersByTime(10_000);
  expect(pings).toEqual(['error402']);
  vi.useRealTimers();
  // This second manager is never started, so the list below has no second `contentPauseRequested`.
  // Its failure asks for the content to resume all the same.
  openSurvey();
  await vi.waitFor(() => expect(received).not.toHaveLength(0));
  tell('AdError', { message: 'no question' });
  expect(pings).toEqual(['error402', 'error901']);
  expect(events).toEqual([
    'contentPauseRequested',
    expect.stringContaining('timeout of 10 seconds'),
    'contentResumeRequested',
    expect.stringContaining('within the VPAID creative'),
    'contentResumeRequested',
  ]);
});
