import { expect, test } from 'vitest';
import { insertScriptElement } from './page-files';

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
