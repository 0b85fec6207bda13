/*
 * Plays the ad network's frame for an OsdFrameMonitor: a fake global collects what the monitor
 * posts, and `answer` dispatches messages to this window as that frame would. The monitor's
 * listeners record states and samples. Fake timers replace waiting, and each test has a monitor of
 * its own instead of the shared one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ViewabilityState } from '../viewability-state';
import type { PageSample } from './measurement-environments';
import { OsdFrameMonitor, parseFrameMessage } from './static-frame-monitor';

type NetworkWindow = Window & { norbix_osd_static_frame?: { postMessage(text: string): void } };

let monitor: OsdFrameMonitor;
/** Messages that the frame higher up in the page has received. */
let heard: string[];
let samples: PageSample[];
let states: number[];

beforeEach(() => {
  vi.useFakeTimers();
  const state = new ViewabilityState();
  state.isInIframe = true;
  state.frameIdentity = { number: 7, text: '' };
  heard = [];
  samples = [];
  states = [];
  (window as NetworkWindow).norbix_osd_static_frame = { postMessage: (text) => heard.push(text) };
  monitor = new OsdFrameMonitor(state);
  monitor.listeners.add({
    onEnvironmentStateChange: () => states.push(monitor.getState()),
    onEnvironmentData: (sample) => samples.push(sample),
  });
});

afterEach(() => {
  monitor.dispose();
  delete (window as NetworkWindow).norbix_osd_static_frame;
  vi.useRealTimers();
});

const answer = (...lines: string[]) =>
  window.dispatchEvent(
    new MessageEvent('message', { data: lines.join('\n'), source: window, origin: location.origin }),
  );

test('the frame above is asked until it answers, and tells what the page shows', () => {
  monitor.initialize();
  vi.advanceTimersByTime(1000);
  // Requests go out at 500 and 1000 milliseconds.
  expect(heard).toHaveLength(2);
  expect(parseFrameMessage(heard[0])).toMatchObject({ 0: 'norb_request_monitoring', 4: 7, 6: 4, 16: false });

  // Number 8 isn't this frame's 7, so nothing changes.
  answer('0=norb_acknowledge_monitoring', '4=8', '36=true');
  expect(states).toEqual([]);
  answer('0=norb_acknowledge_monitoring', '4=7', '36=true', '32=osd2');
  expect([states, monitor.getMethodName()]).toEqual([[2], 'osd2']);
  // The answer has stopped the timer, so ten more seconds add no request.
  vi.advanceTimersByTime(10_000);
  expect(heard).toHaveLength(2);

  answer('0=norb_update_data', '4=7', '30=800', '31=600', '9=10-20-110-220');
  // Three numbers make no viewport. The message still yields a sample, with the viewport and the
  // size of the one before.
  answer('0=norb_update_data', '4=7', '9=1-2-3');
  for (const { viewport, viewportSize } of samples) {
    expect(viewport).toEqual({ top: 10, left: 20, bottom: 110, right: 220 });
    expect(viewportSize).toEqual({ width: 800, height: 600 });
  }
  expect(samples).toHaveLength(2);
});

test.each([
  ['nobody answers', 'no', 7],
  ['the frame has no identity', 'ib', 0],
])('%s: it fails once, with a reason', (_, reason, number) => {
  const state = new ViewabilityState();
  state.frameIdentity = { number, text: '' };
  monitor = new OsdFrameMonitor(state);
  monitor.listeners.add({ onEnvironmentStateChange: () => states.push(monitor.getState()) });
  monitor.initialize();
  // Ten requests go unanswered and the eleventh tick, after 5.5 seconds, gives up. Without an
  // identity, `initialize` fails at once and starts no timer.
  vi.advanceTimersByTime(60_000);
  expect([states, monitor.getFailureReason()]).toEqual([[0], reason]);
});
