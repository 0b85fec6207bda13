/*
 * Checks when a file is requested again and how long a large one may take. The tests fire the
 * events themselves and count the script elements in the head, where the newest try comes first.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { getLargeFilePatience, insertScriptElement } from './page-files';
import { LARGE_FILE_PATIENCE } from './patience';

afterEach(() => vi.restoreAllMocks());

test('a lost script is asked for again as soon as the browser is back online, until it is there', () => {
  const getScripts = () => document.head.querySelectorAll<HTMLScriptElement>('script[src^="/run?lost"]');
  const comeOnline = () => window.dispatchEvent(new Event('online'));
  insertScriptElement('/run?lost=1');
  // Changes nothing yet, because only a failed try listens for this event.
  comeOnline();
  expect(getScripts()).toHaveLength(1);
  getScripts()[0].dispatchEvent(new Event('error'));
  comeOnline();
  expect(getScripts()).toHaveLength(2);
  getScripts()[0].dispatchEvent(new Event('load'));
  comeOnline();
  expect(getScripts()).toHaveLength(2);
});

test('after a failed preload a script is asked for again at once, then with pauses', () => {
  const url = '/run?preloaded=1';
  const link = Object.assign(document.createElement('link'), { rel: 'preload', as: 'script', href: url });
  document.head.append(link);
  insertScriptElement(url);
  const getScripts = () => document.head.querySelectorAll(`script[src^="${url}"]`);
  getScripts()[0].dispatchEvent(new Event('error'));
  expect(getScripts()).toHaveLength(2);
  // This is the second try, so the preload no longer matters. The next one waits 1000
  // milliseconds, twice the first delay.
  getScripts()[0].dispatchEvent(new Event('error'));
  expect(getScripts()).toHaveLength(2);
  // Removing the first try's element also stops the waiting retry, which would otherwise insert a
  // script later.
  for (const element of [link, ...getScripts()]) element.remove();
});

// The page takes 5000 milliseconds in the first row, and 8 times that is 40,000. In the second it
// takes 10, so the script's 3000 count. Without times, the minimum remains.
test.each([
  { what: 'a slow page', responseStart: 1_700_000_000_000, scriptTime: 10, patience: 40_000 },
  { what: 'a slow script of that page', responseStart: 1_700_000_004_990, scriptTime: 3000, patience: 24_000 },
  { what: 'a browser that tells no times', responseStart: 0, patience: LARGE_FILE_PATIENCE },
])('large files have time: $what', ({ responseStart, scriptTime, patience }) => {
  const timing = { responseStart, domInteractive: 1_700_000_005_000 } as PerformanceTiming;
  vi.spyOn(performance, 'timing', 'get').mockReturnValue(timing);
  expect(getLargeFilePatience(scriptTime)).toBe(patience);
});
