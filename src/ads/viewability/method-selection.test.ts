/*
 * Runs whole ad events through the handler and reads the method and the visible share back from
 * the report's query string. Each test sets its state, flags or globals before its first event,
 * because the method is selected once per handler. A new handler for each test therefore starts
 * undecided.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type AdsToolkit, ToolkitEventHandler } from './toolkit-event-handler';

const toolkit: AdsToolkit = { isTvOrConsole: false, findVideoState: () => undefined, onImpression: () => {} };
let handler: ToolkitEventHandler;
let element: HTMLElement;

beforeEach(() => {
  // Half of the box lies left of the window, hence the 0.5 expected below.
  document.body.innerHTML = '<div style="position: fixed; left: -50px; top: 0; width: 100px; height: 90px"></div>';
  element = document.body.firstElementChild as HTMLElement;
  handler = new ToolkitEventHandler(toolkit);
});
afterEach(() => {
  handler.measurement.tracker.reset();
  vi.unstubAllGlobals();
});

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
  // An observer answers asynchronously, so the event is sent again until the value arrives. These
  // repeats must not track a second ad.
  await expect.poll(() => sendEvent('progress').get('c')).toBe('0.5');
  expect(tracker.allTracked()).toHaveLength(1);
});

test('a frame of the ad network tells what the page around shows', () => {
  const { state } = handler.measurement;
  Object.assign(state, { isInIframe: true, isFrameDataMode: true, frameIdentity: { number: 0, text: 'ad-7' } });
  state.flags.setFlagValue('osd', 1);
  vi.stubGlobal('norbix_osd_static_frame', { postMessage: () => {} });
  expect(sendEvent('start').get('avms')).toBe('osd');
  for (const lines of ['0=norb_acknowledge_monitoring\n36=true', '0=norb_update_data\n9=0-0-90-25']) {
    window.dispatchEvent(new MessageEvent('message', { data: `${lines}\n12=ad-7` }));
  }
  // The value has to come from the messages, as the box's own position would give 0.5.
  expect(sendEvent('progress').get('c')).toBe('0.25');
});

test('where no method works, ads are told as unmeasurable', () => {
  vi.stubGlobal('IntersectionObserver', undefined);
  // A global stubbed as undefined still passes an "in" check, so the property itself has to go.
  Reflect.deleteProperty(window, 'IntersectionObserver');
  handler.measurement.state.isInIframe = true;
  expect(sendEvent('start').get('if')).toBe('0');
  expect(sendEvent('midpoint').get('if')).toBe('0');
});

test('a native app is asked for what it shows', () => {
  // Each request takes one answer: the first has no bounds and gives 0, the second shows 10 × 4 of
  // 10 × 10, so 0.4.
  const answers = [
    {},
    { opt_nativeViewBounds: { width: 10, height: 10 }, opt_nativeViewVisibleBounds: { width: 10, height: 4 } },
  ];
  vi.stubGlobal('vak', {
    bridge: { getNativeViewability: (_: string, onAnswer: (data: object) => void) => onAnswer(answers.shift()!) },
  });
  handler.measurement.state.method = 'nis';
  const start = sendEvent('start', { opt_adElement: undefined });
  expect([start.get('sdk'), start.get('nnut'), start.get('c')]).toEqual(['n', '1', '0']);
  expect(sendEvent('firstquartile').get('c')).toBe('0.4');
});
