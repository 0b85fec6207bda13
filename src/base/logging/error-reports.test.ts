/*
 * Takes error logging through the stages of a page: no logger yet, a logger while reporting is
 * off, then reporting switched on. A stubbed `XMLHttpRequest` records each request's URL and body.
 * The order of the steps matters, because the report count and the set of reported messages carry
 * over from one step to the next.
 */
import { expect, test, vi } from 'vitest';
import { getConfigValue } from '../page/config-registry';
import { pageWindow } from '../page/page-globals';
import { logError, wrapWithErrorLogging } from './error-log';
import { reportClientError } from './error-reports';

test('errors wait until the page has a logger; then few of them are reported, each message once', () => {
  const requests: { url: URL; body: URLSearchParams }[] = [];
  vi.spyOn(XMLHttpRequest.prototype, 'open').mockImplementation((_method: string, url: string | URL) => {
    requests.push({ url: new URL(url, location.href), body: new URLSearchParams() });
  });
  vi.spyOn(XMLHttpRequest.prototype, 'setRequestHeader').mockImplementation(() => {});
  vi.spyOn(XMLHttpRequest.prototype, 'send').mockImplementation((body) => {
    requests[requests.length - 1].body = new URLSearchParams(String(body));
  });

  const fail = () => {
    throw new Error('handler failed');
  };
  expect(wrapWithErrorLogging(fail)).toBe(fail);
  logError(new Error('early'), 'WARNING');
  expect(getConfigValue<unknown[]>('ERRORS', [])).toHaveLength(1);

  pageWindow.zv = { logging: { errors: { log: reportClientError } } };
  // A message dropped here uses up no report: the switch is checked before anything is counted.
  logError('while switched off');
  expect(requests).toHaveLength(0);
  pageWindow.zverr = true;
  wrapWithErrorLogging(fail)();
  // Has the same message as the call before, so the set of reported messages stops it.
  wrapWithErrorLogging(fail)();
  expect(requests).toHaveLength(1);

  logError(
    { name: 'TypeError', message: 'x'.repeat(1500), lineNumber: 12, columnNumber: 7, params: { a: 1 } },
    'WARNING',
  );
  const { url, body } = requests[1];
  expect(url.pathname).toBe('/error_204');
  expect(Object.fromEntries(url.searchParams)).toMatchObject({
    ...{ a: 'logerror', t: 'jserror', type: 'TypeError', line: '12:7', level: 'WARNING', 'client.name': '1' },
    msg: 'x'.repeat(1000),
  });
  expect(body.get('client.params')).toBe('{"a":1}');

  logError('plain text');
  expect(requests[2].url.searchParams.get('type')).toBe('Unknown error');
  // Three reports have gone out by now, so of these nine distinct messages only `error 0` and
  // `error 1` fit under the limit of five.
  for (let i = 0; i < 9; i++) logError(new Error(`error ${i}`));
  expect(requests).toHaveLength(5);
});
