/*
 * Runs whole actions through the public timing functions and checks what leaves the page: the URLs
 * of pings, or the payloads in the event log's queue. Explicit tick times make the expected
 * differences exact. The page's config and timing records aren't reset between tests, so most
 * tests use a namespace of their own, and the one that turns on the event log comes last.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { subscribeOnceToTimingSent } from '../events/typed-topics';
import { getConfigValue, setConfigValues } from '../page/config-registry';
import { pageWindow } from '../page/page-globals';
import { abandonCsiAction, recordCsiTick, resetCsiTiming, setCsiInfo, startCsiAction } from './latency-timing';

const sent: string[] = [];

/**
 * Stands in for the browser's image: setting `src` records the URL instead of requesting it.
 */
class FakeImage {
  set src(url: string) {
    sent.push(url);
  }
}

beforeEach(() => {
  sent.length = 0;
  vi.stubGlobal('Image', FakeImage);
  // This plain object has no sendBeacon, so abandoned reports also go through the fake image.
  vi.stubGlobal('navigator', { userAgent: navigator.userAgent });
});

const readReport = (url: string) => Object.fromEntries(new URL(url, location.href).searchParams);

test('a named action reports once its awaited tick arrives, with all repeated "vc" times', () => {
  const timingSent = vi.fn();
  subscribeOnceToTimingSent(timingSent);
  startCsiAction('video_to_ad', ['apbs'], 1000);
  for (const time of [1010, 1020, 1030]) recordCsiTick('vc', time, 'video_to_ad');
  recordCsiTick('fs', 1005.4, 'video_to_ad');
  setCsiInfo('docid', 'a&b#c+d e', 'video_to_ad');
  expect(sent).toEqual([]);
  recordCsiTick('apbs', 1500, 'video_to_ad');
  // Comes after the report was sent, so it must not cause a second one.
  recordCsiTick('apbs', 1600, 'video_to_ad');
  expect(sent).toHaveLength(1);
  const report = readReport(sent[0]);
  expect(report).toMatchObject({ v: '2', s: 'zuvio', action: 'video_to_ad', docid: 'a&b#c+d e', all_vc: '10,20,30' });
  // The times are relative to 1000 and rounded, so 1005.4 gives 5. For vc, only the latest time is
  // here.
  expect(report.rt).toMatch(/^vc\.30,fs\.5,apbs\.500,aft\.500,ps\.\d+$/);
  expect(timingSent.mock.calls[0][0].args).toEqual([500, 'video_to_ad']);
});

test('the page’s own action also waits for the ticks that the page names', () => {
  setConfigValues({ TIMING_WAIT: ['ol', 'pbs'] });
  // The empty namespace has to be passed, since it would otherwise default to the action's name.
  startCsiAction('embed', ['pbs'], 1000, '');
  recordCsiTick('pbs', 1200);
  expect(sent).toEqual([]);
  recordCsiTick('ol', 1300);
  expect(sent).toHaveLength(1);
  resetCsiTiming();
  expect([getConfigValue('PREVIOUS_ACTION', ''), getConfigValue('TIMING_ACTION', 'kept')]).toEqual(['embed', '']);
});

test('a new or abandoned action reports the unfinished one', () => {
  startCsiAction('prefetch', ['pfp'], 1000, 'prefetch_x');
  abandonCsiAction('c', 'prefetch_x');
  // Does nothing, because the first call has already marked the report as sent.
  abandonCsiAction('c', 'prefetch_x');
  expect(sent).toHaveLength(1);
  const report = readReport(sent[0]);
  expect(report).toMatchObject({ ap: '1', zv_fss: 'c' });
  expect(report.rt).toContain('aft.NaN');
});

test('the browser keeps one mark of each name, however many videos play', () => {
  // Without an explicit time, each tick sets a browser mark, after clearing the one of the same
  // name.
  for (const namespace of ['', '', 'video_to_ad', 'video_to_ad']) recordCsiTick('vta', undefined, namespace);
  const names = performance.getEntriesByType('mark').map(({ name }) => name);
  expect(names.filter((name) => name.startsWith('mark_vta'))).toEqual(['mark_vta', 'mark_vta (video_to_ad)']);
});

test('a video that was ready in a hidden page counts from when the viewer saw it', () => {
  // No tick has this name, so the action never completes and only abandoning it sends the report.
  startCsiAction('watch', ['never'], 1000, 'hidden');
  recordCsiTick('pbr', 1100, 'hidden');
  recordCsiTick('vc', 9000, 'hidden');
  recordCsiTick('pbs', 9040.2, 'hidden');
  setCsiInfo('zv_pvis', 1, 'hidden');
  abandonCsiAction('c', 'hidden');
  const report = readReport(sent[0]);
  expect(report).toMatchObject({ zv_lt: 'hot_bg', aft: '40' });
  expect(report.rt).not.toContain('aft.');
});

test('with the event log no report is sent, and a runaway key falls silent with one error', () => {
  setConfigValues({ EXPERIMENT_FLAGS: { csi_on_gel: true, web_logging_max_batch: 1000 } });
  const queued = () => pageWindow.zvLoggingTransportLogPayloadsQueue_.log_event[''];
  startCsiAction('ad_to_video', ['pbresume']);
  // Starting the action has already queued events, so the checks count from here.
  const before = queued().length;
  for (let i = 0; i < 15; i++) recordCsiTick('pbresume', 2000 + i, 'ad_to_video');
  setCsiInfo('fmt', 18, 'ad_to_video');
  expect(sent).toEqual([]);
  // Of the 15 ticks, the first ten are logged. The info has a key of its own and makes the
  // eleventh entry.
  expect(queued()).toHaveLength(before + 11);
  expect(queued()[before]).toMatchObject({
    eventTimeMs: 2000,
    latencyActionTicked: { tickName: 'pbresume' },
    context: { lastActivityMs: '-1' },
  });
  expect(queued()[before + 10]).toMatchObject({ latencyActionInfo: { playerInfo: { itag: 18 } } });
});
