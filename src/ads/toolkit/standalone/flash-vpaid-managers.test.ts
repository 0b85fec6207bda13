/*
 * Checks both Flash managers from the outside: a test builds an ad from VAST XML, lets fake time
 * pass, and compares an ordered record of movie calls, manager events and error codes. The first
 * test plays the part of the host page and answers with messages, while in the second the embedded
 * movie never reports anything. prepare connects a manager to the shared record, and getCalls
 * empties it, so that a later check sees only what is new.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { parseXmlDocument } from '../../../base/dom/xml-documents';
import type { AdErrorEvent } from '../core/ad-errors';
import { adsSdkSettings } from '../core/settings';
import { AdDisplayContainer } from '../display/ad-display-container';
import { FakeAdPlayer } from '../managers/video/fake-ad-player';
import { parseVastAds } from '../parsing/vast-parser';
import { FlashVpaidAdsManager, SwfVpaidAdsManager } from './flash-vpaid-managers';

const MOVIE = 'https://ads.example/ad.swf';
let container: HTMLElement;
let display: AdDisplayContainer;
/** Calls of the movie's methods, and events of the manager. */
let heard: unknown[];

beforeEach(() => {
  vi.useFakeTimers();
  // Replaces the setter with one that does nothing, so that setting an image's src requests
  // nothing.
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation(() => {});
  // Mode 2 makes FlashVpaidAdsManager leave the movie to the host page. The manager reads the mode
  // when it is constructed, so this must come before prepare.
  Object.assign(adsSdkSettings, { embeddedInPlayer: true, servicePlayerMode: true, vpaidMode: 2 });
  container = document.body.appendChild(document.createElement('div'));
  display = new AdDisplayContainer(container, null, new FakeAdPlayer().api, () => '');
  heard = [];
});
afterEach(() => {
  container.remove();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

function prepare<Manager extends SwfVpaidAdsManager>(
  type: new (...args: [never]) => Manager,
  creative: string,
): Manager {
  const [ad] = parseVastAds(
    parseXmlDocument(
      `<VAST version="3.0"><Ad id="1"><InLine><AdSystem>a</AdSystem><Creatives><Creative>${creative}</Creative></Creatives></InLine></Ad></VAST>`,
    ),
  );
  ad.setSelectedCreative(ad.creatives[0]);
  const manager = new type([ad] as never);
  manager.configure(display);
  for (const name of ['contentPauseRequested', 'contentResumeRequested', 'allAdsCompleted'] as const) {
    manager.listen(name, () => heard.push(name));
  }
  manager.listen('initInsecureFlashVpaid', ({ data }) => heard.push(data.url));
  manager.listen('callFlashVpaidMethod', ({ data }) => heard.push(data.methodName));
  manager.listen('destroyInsecureFlashVpaid', () => heard.push('destroy'));
  manager.listen('adError', ({ error }: AdErrorEvent) => heard.push(error.code));
  return manager;
}

/**
 * Leaves out queries such as getAdDuration, which the clock and the timers repeat, and changes of
 * the volume.
 */
const getCalls = () => heard.splice(0).filter((name) => !/^getAd|^setAdVolume/.test(String(name)));

test('the page around the toolkit runs the movie, and an overlay that never ends is stopped', () => {
  const overlay = `<NonLinearAds><NonLinear width="300" height="60" apiFramework="VPAID">
    <StaticResource creativeType="application/x-shockwave-flash">${MOVIE}</StaticResource></NonLinear></NonLinearAds>`;
  const manager = prepare(FlashVpaidAdsManager, overlay);
  const tell = (eventName: string, data?: object) => manager.onHostFlashVpaidMessage({ eventName, data });
  manager.init();
  manager.start();
  expect(getCalls()).toEqual([MOVIE]);
  tell('flashReady');
  tell('AdLoaded');
  expect(getCalls()).toEqual(['handshakeVersion', 'initAd', 'contentResumeRequested', 'startAd']);
  // Stores the answer that the next message makes the manager read: 12.5 seconds left sets the
  // stop timer to 12,500 ms, in place of the default stay.
  tell('flashVpaidMethodResults', { methodName: 'getAdRemainingTime', result: 12.5 });
  tell('AdRemainingTimeChange');
  vi.advanceTimersByTime(12_499);
  expect(getCalls()).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(getCalls()).toEqual(['stopAd', 'destroy', 'allAdsCompleted']);
});

test('a movie that never comes ends the ad, and leaves nothing in the page', () => {
  const video = `<Linear><MediaFiles><MediaFile type="application/x-shockwave-flash" apiFramework="VPAID">${MOVIE}</MediaFile>
    </MediaFiles></Linear>`;
  const manager = prepare(SwfVpaidAdsManager, video);
  // Counted before init, because loading adds a global callback that must be gone at the end.
  const globals = Object.keys(window).length;
  manager.init();
  expect(container.querySelector('embed')!.getAttribute('flashvars')).toContain(`vpaid=${encodeURIComponent(MOVIE)}&`);
  // The movie reports nothing, so the load timer runs out within this time and the ad ends with
  // error 402.
  vi.advanceTimersByTime(10_000);
  expect(getCalls()).toEqual([402, 'contentResumeRequested', 'allAdsCompleted']);
  expect([container.querySelector('embed'), Object.keys(window).length]).toEqual([null, globals]);
});
