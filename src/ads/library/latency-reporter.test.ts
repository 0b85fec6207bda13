/*
 * Drives a LatencyReporter with faked time and reads its requests from the addresses given to a
 * replaced Image. `sent` holds the parameters of each request, in order. Each test has to assign
 * `reporter`, because the cleanup disables it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setPageGlobal } from '../../base/page/page-globals';
import { LatencyReporter } from './latency-reporter';
import type { TimingEvent } from './performance-timer';

let sent: URLSearchParams[];
let reporter: LatencyReporter;

const makeReporter = (options: { startsDisabled?: boolean; maximumSends?: number; events?: TimingEvent[] } = {}) =>
  new LatencyReporter({
    samplingRate: 1,
    scheme: 'https:',
    host: 'times.example',
    path: '/csi?v=2&s=',
    service: 'test',
    window,
    ...options,
  });

/**
 * In base 36, the start 1234.4 becomes 1234 or "ya" (34 * 36 + 10), and the duration 56.6 becomes
 * 57 or "1l" (36 + 21).
 */
const makeEvent = (label: string, fields: Partial<TimingEvent> = {}): TimingEvent => ({
  label,
  type: 'ad',
  value: 1234.4,
  duration: 56.6,
  ...fields,
});

beforeEach(() => {
  vi.useFakeTimers();
  sent = [];
  vi.stubGlobal(
    'Image',
    class {
      set src(url: string) {
        sent.push(new URL(url).searchParams);
      }
    },
  );
});

afterEach(() => {
  // Also removes the reporter's listeners from the window, which the tests share.
  reporter.disable();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('the times go out together, by their types, with what the page adds', () => {
  reporter = makeReporter({ events: [makeEvent('early', { slotId: '2', duration: 0 })] });
  reporter.setFixedParameter('c', 7);
  reporter.recordTiming(makeEvent('req'));
  reporter.recordTiming(makeEvent('mark', { type: 4, value: 35, duration: 0 }));
  setPageGlobal('norbix_timing_params', { c: 8, empty: '', zero: 0 });
  vi.advanceTimersByTime(5000);
  // `puid` depends on the clock and `dmc` on the device, so neither can be compared with a fixed
  // value.
  const { puid, dmc, ...params } = Object.fromEntries(sent[0]);
  // The reporter's own `c` comes before the page's and wins. Empty values are left out, but 0 is
  // sent.
  expect(params).toEqual({
    v: '2',
    s: 'test',
    c: '7',
    'met.ad': 'early_2.ya~req.ya_1l',
    'met.4': 'mark.z',
    zero: '0',
  });
  expect(puid).toMatch(/^1~/);
  reporter.flushLatencyBeacon();
  expect(sent.length).toBe(1);
});

test('an address never gets too long, and nothing is lost before sending is allowed', () => {
  reporter = makeReporter({ startsDisabled: true, maximumSends: 2 });
  reporter.recordTiming(makeEvent('a'.repeat(4000)));
  reporter.flushLatencyBeacon();
  expect(sent).toEqual([]);
  // This sends nothing by itself. The first text goes out when the second would push the address
  // over 8000 characters.
  reporter.allowSending();
  reporter.recordTiming(makeEvent('b'.repeat(5000)));
  expect(sent.map((params) => params.get('met.ad')?.[0])).toEqual(['a']);
  reporter.recordTiming(makeEvent('c'.repeat(1000)));
  // Each label gains 6 characters (".ya_1l"). The second request joins two texts with "~": 5006 +
  // 1 + 1006 = 6013, enough to send at once.
  expect(sent.map((params) => params.get('met.ad')?.length)).toEqual([4006, 6013]);
  reporter.recordTiming(makeEvent('d'.repeat(7000)));
  expect(sent.length).toBe(2);
});
