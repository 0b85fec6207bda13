/*
 * Checks that missing core parts are requested again within nine seconds although the page's
 * timing reports a start twenty seconds ago.
 */
import { expect, test, vi } from 'vitest';
import { loadCore } from './core-loader';

test('a core that gets lost is asked for again in time, however late the player started', () => {
  vi.useFakeTimers();
  const now = Date.now();
  const timing = { responseStart: now - 20_000, domInteractive: now - 19_900 } as PerformanceTiming;
  vi.spyOn(performance, 'timing', 'get').mockReturnValue(timing);
  loadCore('/source/base.js', () => {});
  vi.advanceTimersByTime(9000);
  const scripts = Array.from(document.querySelectorAll<HTMLScriptElement>('script[src*="/source/core-"]'));
  // Comes before the assertion, so a failure leaves no scripts behind in the document.
  for (const script of scripts) script.remove();
  expect(scripts.filter(({ src }) => src.includes('retry=1'))).toHaveLength(3);
  vi.useRealTimers();
  vi.restoreAllMocks();
});
