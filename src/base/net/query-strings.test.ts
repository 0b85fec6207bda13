/*
 * Checks how query texts are read, built and merged into addresses, and which headers a URL may
 * receive. Most cases are plain calls with an expected result, but the last test writes to the
 * shared configuration, so its steps depend on each other: the other host is asked before the
 * whitelist is set and again afterwards.
 */
import { describe, expect, test } from 'vitest';
import { setConfigValues } from '../page/config-registry';
import { addMissingUrlParams, addUrlParams, buildQueryString, parseQueryString, parseUrlQuery } from './query-strings';
import { buildRequestHeaders, isSameOriginUrl } from './request-headers';

describe('query strings', () => {
  test('parsing keeps repeated, bare and empty keys and drops pieces with two "="', () => {
    // A plain object inherits `toString`. `addParam` looks only at own keys, so the inherited
    // function isn't taken for an earlier value.
    expect(parseQueryString('a=1&b&c=&=x&d=1=2&a=2&toString=+y%20')).toEqual({
      a: ['1', '2'],
      b: '',
      c: '',
      '': 'x',
      toString: ' y ',
    });
    expect(parseUrlQuery('/p#?a=1')).toEqual({});
  });

  test('a broken escape spoils an answer, but not the rest of an address', () => {
    expect(() => parseQueryString('a=%E0%A4%A')).toThrow();
    expect(parseUrlQuery('/p?a=50%+%26%20more&b=%C3%A9%20')).toEqual({ a: '50% & more', b: 'é ' });
  });

  test('building: empty values give the bare key, absent ones nothing', () => {
    const values = { k: '', n: 0, text: '0', list: [1, 2], none: undefined, 'a&b': 'c d' };
    expect(buildQueryString(values)).toBe('k&n&text=0&list=1&list=2&a%26b=c%20d');
  });

  // In the second row, the new `t` takes the place of `t=1`, and the repeated `t=5` is dropped.
  test.each([
    [addMissingUrlParams, '/p?t=1#f', { t: 2, u: 3 }, '/p?t=1&u=3#f'],
    [addUrlParams, '/p?t=1&x&t=5#f', { t: 2 }, '/p?t=2&x#f'],
    [addUrlParams, '//h/p?sig=AB==&bad=%E0', { n: 1 }, '//h/p?sig=AB==&bad=%E0&n=1'],
    [addUrlParams, '/p?', {}, '/p'],
  ])('%o merges into %s', (merge, url, values, merged) => {
    expect(merge(url, values)).toBe(merged);
  });
});

describe('request headers', () => {
  // Browsers read "\" as "/", skip extra slashes and drop tabs, so the last three rows lead to
  // another host although they resemble paths.
  test.each([
    ['/path', true],
    [`//${location.host}/p`, true],
    [`${location.origin}/p`, true],
    [`//${location.hostname}:1/p`, false],
    ['https://user@other.example/p', false],
    ['/\\other.example/p', false],
    ['///other.example/p', false],
    ['\t//other.example/p', false],
  ])('%s has the origin of the page: %s', (url, expected) => {
    expect(isSameOriginUrl(url)).toBe(expected);
  });

  test('other hosts get only the headers that the configuration allows them', () => {
    setConfigValues({ ID_TOKEN: 'secret', PAGE_CL: 7 });
    expect(buildRequestHeaders('https://other.example/')).toEqual({});
    expect(buildRequestHeaders('https:///other.example/')).toEqual({});
    // A partial match, because the UTC offset header is also there and depends on the time zone.
    expect(buildRequestHeaders('/p')).toMatchObject({ 'X-Zuvio-Identity-Token': 'secret', 'X-Zuvio-Page-CL': '7' });
    setConfigValues('CORS_HEADER_WHITELIST', { 'other.example': ['X-Zuvio-Page-CL'] });
    expect(buildRequestHeaders('https://other.example/')).toEqual({ 'X-Zuvio-Page-CL': '7' });
  });
});
