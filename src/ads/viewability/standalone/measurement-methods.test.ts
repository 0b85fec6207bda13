/*
 * Runs a StandaloneEventHandler through the ways an ad can be measured and reads the outcome from
 * the report that each event returns. The tests set up the surroundings first, by `state` or by
 * stubbed globals, because the first event for 'ad1' already starts a measurement. `sendEvent`
 * then sends events and parses the report, in which `avms` holds the method and `c` the visible
 * share. The import of `standalone-measurement` is needed for its side effect: it registers the
 * updates for `aio`, `nis` and `gsv`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AdsToolkit } from '../toolkit-event-handler';
import { StandaloneEventHandler } from './standalone-event-handler';
import './standalone-measurement';

const toolkit: AdsToolkit = { isTvOrConsole: false, findVideoState: () => undefined, onImpression: () => {} };
let handler: StandaloneEventHandler;
let element: HTMLElement;

beforeEach(() => {
  // The box reaches from -50 to 50, so 50 of its 100 pixels show and `c` is 0.5.
  document.body.innerHTML = '<div style="position: fixed; left: -50px; top: 0; width: 100px; height: 90px"></div>';
  element = document.body.firstElementChild as HTMLElement;
  handler = new StandaloneEventHandler(toolkit);
});
afterEach(() => {
  handler.measurement.tracker.reset();
  vi.unstubAllGlobals();
});

/**
 * Options are spread after `opt_adElement`, so a test can pass `undefined` there to send an event
 * without an element.
 */
const sendEvent = (event: string, options = {}) =>
  new URLSearchParams(
    handler.handleAdViewabilityEvent('ad1', { opt_adElement: element, ...options }, event).viewability,
  );

test.each([
  ['in a page of its own', false, undefined, 'geo'],
  ['in a frame of another site', true, undefined, 'nio'],
  ['with an observer for every page', false, 2, 'nio'],
])('%s an ad is measured as it can be', async (_, isInIframe, mode, method) => {
  const { state, tracker } = handler.measurement;
  state.isInIframe = isInIframe;
  if (mode) state.flags.setFlagValue('nio_mode', mode);
  expect(sendEvent('start').get('avms')).toBe(method);
  // An IntersectionObserver delivers its entries asynchronously, so the first reports may lack
  // them. Asking again with the same id updates the one tracked ad, as the length below shows.
  await expect.poll(() => sendEvent('progress').get('c')).toBe('0.5');
  expect(tracker.allTracked()).toHaveLength(1);
});

test('a frame of the ad network tells what the page around shows', () => {
  const { state } = handler.measurement;
  Object.assign(state, { isInIframe: true, isFrameDataMode: true, frameIdentity: { number: 0, text: 'ad-7' } });
  state.flags.setFlagValue('osd', 1);
  vi.stubGlobal('norbix_osd_static_frame', { postMessage: () => {} });
  expect(sendEvent('start').get('avms')).toBe('osd');
  // The first message makes the monitor ready, the second gives top 0, left 0, bottom 90 and right
  // 25. Of the box from -50 to 50, the pixels 0 to 25 remain: 25 / 100 = 0.25. Field 12 has to
  // match the text of `frameIdentity`, or both are ignored.
  for (const lines of ['0=norb_acknowledge_monitoring\n36=true', '0=norb_update_data\n9=0-0-90-25']) {
    window.dispatchEvent(new MessageEvent('message', { data: `${lines}\n12=ad-7` }));
  }
  expect(sendEvent('progress').get('c')).toBe('0.25');
});

test('where no method works, ads are told as unmeasurable', () => {
  vi.stubGlobal('IntersectionObserver', undefined);
  // Stubbing first lets vitest remember the original, which `unstubAllGlobals` brings back.
  // Deleting then makes the name missing, not merely undefined.
  Reflect.deleteProperty(window, 'IntersectionObserver');
  handler.measurement.state.isInIframe = true;
  expect(sendEvent('start').get('if')).toBe('0');
  expect(sendEvent('midpoint').get('if')).toBe('0');
});

test('a native app is asked for what it shows', () => {
  const shown = {
    opt_nativeViewBounds: { width: 10, height: 10 },
    opt_nativeViewVisibleBounds: { width: 10, height: 4 },
  };
  // Each of the four events takes one answer. The first, empty one counts in `nnut`, the next
  // shows 10 × 4 of 10 × 10, so 0.4, and the times 1000 and 3000 give 2000 measured milliseconds.
  const answers = [{}, { ...shown, opt_nativeTime: 1000 }, { ...shown, opt_nativeTime: 3000 }, {}];
  vi.stubGlobal('vak', {
    bridge: { getNativeViewability: (_: string, onAnswer: (data: object) => void) => onAnswer(answers.shift()!) },
  });
  handler.measurement.state.method = 'nis';
  const start = sendEvent('start', { opt_adElement: undefined });
  expect([start.get('sdk'), start.get('nnut'), start.get('c')]).toEqual(['n', '1', '0']);
  expect(sendEvent('firstquartile').get('c')).toBe('0.4');
  // An answer without a time leaves the measured time unchanged.
  for (const event of ['midpoint', 'thirdquartile']) expect(sendEvent(event).get('vpt')).toBe('2000');
});

test('a native app pushes its numbers when it is asked', () => {
  const getViewability = vi.fn();
  vi.stubGlobal('vak', { mobvane: { getViewability } });
  handler.measurement.state.method = 'gsv';
  const options = { opt_adElement: undefined };
  expect(sendEvent('start', options).get('sdk')).toBe('m');
  expect(getViewability).toHaveBeenCalledWith('ad1');
  const bounds = { width: 10, height: 10 };
  const pushed = { ...options, opt_nativeViewBounds: bounds, opt_nativeViewVisibleBounds: bounds };
  // An event with bounds brings the data itself, so the app isn't asked again and one call
  // remains.
  expect(sendEvent('progress', { ...pushed, opt_nativeViewAttached: true }).get('nvat')).toBe('1');
  expect(sendEvent('progress', pushed).get('c')).toBe('1');
  expect(getViewability).toHaveBeenCalledTimes(1);
});

test('the page around the frame of an ad tells what shows of it', () => {
  let tell = (_entries: object[]) => {};
  const stop = vi.fn();
  const observeIntersection = (callback: typeof tell) => {
    tell = callback;
    return stop;
  };
  vi.stubGlobal('norbix_ad_context', { observeIntersection });
  handler.measurement.state.method = 'aio';
  // This event starts the observation, which replaces `tell`. Before it, `tell` would do nothing.
  sendEvent('start');
  const [boundingClientRect, intersectionRect] = [new DOMRect(0, 0, 10, 10), new DOMRect(0, 0, 10, 7)];
  tell([{ time: 5, boundingClientRect, intersectionRect }]);
  const report = sendEvent('progress');
  expect([report.get('avms'), report.get('c')]).toEqual(['aio', '0.7']);
  sendEvent('complete');
  expect(stop).toHaveBeenCalledOnce();
});
