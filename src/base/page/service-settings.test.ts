/*
 * Each row holds an address, its upgraded form and whether the original counts as secure. The rows
 * expect a production build: with a local http service, localhost would keep its scheme.
 */
import { expect, test } from 'vitest';
import { isSecureUrl, upgradeToHttps } from './service-settings';

test.each([
  ['http://localhost:8081/a', 'https://localhost:8081/a', false],
  ['HTTP://ads.example/?u=http://b', 'https://ads.example/?u=http://b', false],
  ['https://ads.example/', 'https://ads.example/', true],
  ['//ads.example/', '//ads.example/', false],
  ['data:text/plain,http:', 'data:text/plain,http:', false],
])('%s', (url, upgraded, isSecure) => {
  expect([upgradeToHttps(url), isSecureUrl(url)]).toEqual([upgraded, isSecure]);
});
