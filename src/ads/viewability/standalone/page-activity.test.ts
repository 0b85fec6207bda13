/*
 * Checks the counting of page events: the limit, the events that share a counter and the end of
 * counting after `dispose`.
 */
import { expect, test } from 'vitest';
import { PageActivityMonitor, PresenceCounters } from './page-activity';

test('what the viewer does is counted up to a limit', () => {
  const counters = new PresenceCounters();
  const monitor = new PageActivityMonitor(counters);
  // The counter still rises at exactly this number, so of two moves one counts.
  counters.mousemove = 100_000;
  for (const type of ['mousedown', 'mousemove', 'mousemove', 'touchmove']) document.dispatchEvent(new Event(type));
  window.dispatchEvent(new Event('scroll'));
  monitor.dispose();
  document.dispatchEvent(new Event('keydown'));
  expect(counters.getPresenceFields()).toEqual({ ptlt: expect.any(Number), pnc: 1, pnmm: 100_001, pns: 2 });
});
