import { afterEach, expect, test, vi } from 'vitest';
import { getLargeFilePatience, insertScriptElement } from './page-files';
import { LARGE_FILE_PATIENCE } from './patience';

afterEach(() => vi.restoreAllMocks());

test('a lost script is asked for again as soon as the browser is back online, until it is there', () => {
  const getScripts = () =>
    document.head.querySelectorAll<HTMLScriptElement>('script[src^="data:text/javascript,lost"]');
  const comeOnline = () => window.dispatchEvent(new Event('online'));
  insertScriptElement('data:text/javascript,lost=1');
  comeOnline();
  expect(getScripts()).toHaveLength(1);
  getScripts()[0].dispatchEvent(new Event('error'));
  comeOnline();
  expect(getScripts()).toHaveLength(2);
  getScripts()[0].dispatchEvent(new Event('load'));
  comeOnline();
  expect(getScripts()).toHaveLength(2);
});

test.each([
  { what: 'a slow page', responseStart: 1_700_000_000_000, patience: 40_000 },
  { what: 'a browser that tells no times', responseStart: 0, patience: LARGE_FILE_PATIENCE },
])('large files have time: $what', ({ responseStart, patience }) => {
  vi.spyOn(performance, 'timing', 'get').mockReturnValue({ responseStart } as PerformanceTiming);
  expect(getLargeFilePatience(1_700_000_005_000)).toBe(patience);
});
