/*
 * Tests the tracking side of the ads SDK: the helpers that build and send addresses, the registry
 * of experiments, and the two monitors that report ad events. The helpers are called directly,
 * while spies on browser functions catch what would leave the page. ActivityMonitor talks to the
 * page through a fake channel, which records messages and plays back answers.
 * DirectActivityMonitor calls a measurement object in the same page instead. Both depend on the
 * shared settings that are assigned before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Event, EventDispatcher } from '../../../base/events/event-dispatcher';
import { AdsExperimentRegistry } from '../core/experiments';
import { adsSdkSettings } from '../core/settings';
import { ActivityMonitor } from './activity-monitor';
import { type ActivityChannel, DirectActivityMonitor, type ViewabilityMeasurement } from './direct-monitor';
import { sendPlain } from './pinger';
import { addGedParameter, isUsableHttpUrl, openUrlInNewWindow, prepareTrackingUrl } from './tracking-urls';

beforeEach(() => {
  // The settings are one object shared by the tests, so these three fields are assigned again each
  // time. Other fields keep what a test leaves in them.
  Object.assign(adsSdkSettings, { embeddedInPlayer: true, servicePlayerMode: true, activityMonitorEnabled: true });
});
afterEach(() => {
  // Restored here rather than in the test that fakes the timers, so that a failed expectation
  // there can't leave later tests with a stopped clock.
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('the page is described as far as the address has room', () => {
  // The 2000 filler characters leave little room for what replaces the macro.
  const url = `https://a.example/?s=[URL_SIGNALS]&a=${'a'.repeat(2000)}`;
  const pageSignals = ['b'.repeat(50), 'c d'];
  // The signal of 50 characters doesn't fit and is passed over, but the next one does. Its space
  // is encoded, so "c d" becomes "c%20d".
  expect(prepareTrackingUrl(url, {}, { pageSignals })).toContain('?s=c%20d&');
  // If no signal fits, the address comes back unchanged, with the macro still in it.
  expect(prepareTrackingUrl(url, {}, { pageSignals: pageSignals.slice(0, 1) })).toBe(url);
});

test('which addresses can be pages, and which hosts hear how the page treats its ads', () => {
  const urls = ['https://a.example/x', 'http://10.0.0.1/', 'ftp://a.example', 'http://localhost/', ''];
  // An https address with a host name passes. The numeric host, the ftp scheme, localhost and the
  // empty text are refused.
  expect(urls.map(isUsableHttpUrl)).toEqual([true, false, false, false, false]);
  expect(addGedParameter('https://x.g.adserving.norbix.com/?a=1', 'e')).toBe(
    'https://x.g.adserving.norbix.com/?a=1&ged=e',
  );
  expect(addGedParameter('https://a.example/', 'e')).toBe('https://a.example/');
});

test('an ad that leads nowhere, or to a script, opens no window', () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  for (const url of ['', ' ', 'javascript:alert(1)', 'https://a.example/']) openUrlInNewWindow(url);
  // Of the four addresses, just the last reaches window.open. The empty one, the blank one and the
  // script are dropped before the call.
  expect(open.mock.calls).toEqual([['https://a.example/', '_blank', 'noopener']]);
});

test('a refused beacon becomes an image', () => {
  // Replacing the setter on the prototype catches images that the code creates itself, and keeps
  // them from loading.
  const setSource = vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockReturnValue();
  // The first beacon is accepted and later ones are refused, so "/a" is done after one step while
  // "/b" must fall back to an image.
  const beacon = vi.spyOn(navigator, 'sendBeacon').mockReturnValueOnce(true).mockReturnValue(false);
  for (const url of ['/a', '/b']) sendPlain(url, { probesImages: false, usesBeacon: true });
  expect(beacon).toHaveBeenCalledTimes(2);
  expect(setSource.mock.calls).toEqual([['/b']]);
});

test('forced experiments count until they are cleared', () => {
  vi.spyOn(Math, 'random').mockReturnValue(0.999);
  const registry = new AdsExperimentRegistry();
  registry.forceExperiments('41351089,x,0,324123001');
  // The entries "x" and "0" are dropped. The two remaining ids come out in a different order from
  // the one in which they were given.
  expect(registry.getActiveAdsExperimentIds()).toBe('324123001,41351089');
  registry.clearForcedExperiments();
  expect(registry.getActiveAdsExperimentIds()).toBe('');
});

/**
 * Stands in for the connection to the page: `sent` collects what the monitor asks, and `answer`
 * raises the event through which the monitor hears a reply.
 */
class FakeChannel extends EventDispatcher implements ActivityChannel {
  readonly sent: Record<string, unknown>[] = [];

  send(_name: string, type: string, data: object): void {
    // The type and the data are merged into one flat object, so a test can read `eventId`
    // directly.
    this.sent.push({ type, ...data });
  }

  answer(messageType: string, data: object): void {
    this.dispatchEvent(Object.assign(new Event('activityMonitor'), { messageType, data }));
  }
}

test('each question to the page has one answer, in time or not', () => {
  vi.useFakeTimers();
  const monitor = new ActivityMonitor();
  const channel = new FakeChannel();
  const answers: unknown[] = [];
  // No channel is connected yet, so this report is answered with an empty object, the first entry
  // in `answers`.
  monitor.reportVastEvent('start', '1', (report) => answers.push(report));
  monitor.connect(channel);
  for (const name of ['a', 'b'])
    monitor.reportVastEvent(name, '1', ({ viewability }) => answers.push(name + viewability));
  // The ids tie a reply to its question. With them the test can answer the second question before
  // the first.
  const [a, b] = channel.sent.map(({ eventId }) => eventId);
  channel.answer('viewability', { eventId: b, viewabilityData: { viewability: '!' } });
  vi.advanceTimersByTime(200);
  // By now 200 ms have passed and the first question has been answered with "timeout". This late
  // reply must not call its callback a second time.
  channel.answer('viewability', { eventId: a, viewabilityData: { viewability: 'late' } });
  expect(answers).toEqual([{}, 'b!', 'atimeout']);

  channel.answer('engagementData', { engagementString: 'seen' });
  vi.advanceTimersByTime(1500);
  monitor.fetchAdTagUrl((text) => answers.push(text));
  // The suffix counts the milliseconds since the engagement data came, here 1500. The callback has
  // already run when fetchAdTagUrl returns, so the last entry is its text.
  expect(answers.pop()).toBe('seen_ct1500');
});

test('a measurement hears where the ad is and when it is over; its errors stay its own', () => {
  vi.spyOn(Math, 'random').mockReturnValue(0.999);
  const monitor = new DirectActivityMonitor();
  const measurement = {
    handleVastEvent: vi.fn<ViewabilityMeasurement['handleVastEvent']>(() => ({ viewability: 'v' })),
    computeEngagementString: () => {
      throw new TypeError('m'.repeat(50));
    },
    setExperimentIds: vi.fn(),
    releaseAd: vi.fn(),
  };
  monitor.setMeasurement(measurement);
  // Before `init`, and with no content element set, the report is empty although a measurement is
  // present.
  expect(monitor.handleVastEventDirectly('start', '1')).toEqual({});
  monitor.init();
  adsSdkSettings.contentElement = document.body;
  expect(monitor.handleVastEventDirectly('start', '1')).toEqual({ viewability: 'v' });
  expect(measurement.handleVastEvent.mock.calls[0][2]).toMatchObject({ opt_adElement: document.body });
  // The error becomes part of the text instead of reaching the caller. Its message of 50
  // characters is cut to 40.
  expect(monitor.getEngagementString()).toBe(`sdktle;TypeError;${'m'.repeat(40)}`);
  measurement.handleVastEvent.mockImplementation(() => {
    throw new Error('Expected');
  });
  expect(monitor.handleVastEventDirectly('start', '1')).toEqual({});

  const provider = vi.fn();
  monitor.setVideoMetadataProvider('1', provider);
  monitor.setVideoMetadataProvider('2', provider);
  // Setting a provider for ad 2 ends ad 1: the measurement is told to release it, and its provider
  // is forgotten.
  expect(measurement.releaseAd.mock.calls).toEqual([['1']]);
  expect(monitor.getVideoMetadataProvider('1')).toBeUndefined();
  // The setup before each test doesn't touch this field, so the test clears it itself.
  adsSdkSettings.contentElement = undefined;
});
