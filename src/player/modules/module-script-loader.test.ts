/*
 * Counts how often the loader inserts a module script that never finishes, with fake timers and a
 * faked load time for the core.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ModuleScriptLoader } from './module-script-loader';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test.each([
  ['a fast network', 500, 2],
  ['a network on which the core took 10 s', 10_000, 1],
])('a script that is still loading after 15 s: on %s', (_, duration, requests) => {
  // Without `responseStart`, the loader takes `duration` as the core's time: four times 10 s is 40
  // s, so no second request falls within the 15 s.
  const loads = [{ name: 'https://static.example/player/core-player.js', duration }];
  vi.spyOn(performance, 'getEntriesByType').mockReturnValue(loads as PerformanceEntryList);
  const sources: string[] = [];
  vi.spyOn(document.head, 'insertBefore').mockImplementation((node) => {
    const script = node as unknown as HTMLScriptElement;
    sources.push(script.src);
    // A script without an address never loads.
    script.removeAttribute('src');
    return document.head.appendChild(node);
  });
  const loader = new ModuleScriptLoader('/player/', '', () => {});
  loader.loadModuleScript('ad');
  vi.advanceTimersByTime(15_000);
  expect(sources.length).toBe(requests);
  // Removes the loader's listeners from `document`, which outlives this test case.
  loader.dispose();
});
