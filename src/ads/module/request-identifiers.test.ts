/*
 * Runs both identifier getters against a fake lookup in the page's globals, with a fake clock in
 * place of real waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setPageGlobal } from '../../base/page/page-globals';
import { makeRejectedSyncPromise } from '../../base/timing/sync-promise';
import { getKetraIdForRequest, getWafrelIdForRequest } from './request-identifiers';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  for (const name of ['wafrel', 'ketra']) setPageGlobal(`zv.ads.${name}.getId_`, undefined);
  vi.useRealTimers();
});

// The third lookup rejects during the call itself, before a timer is set, which is how the code
// tells an earlier timeout from a failure.
test.for<[name: string, getId: () => unknown, wafrel: string, ketra: string]>([
  ['comes', async () => 'id', 'id', 'id'],
  ['fails', () => Promise.reject(new Error()), 'ERR_BID', 'NO_ADS_ID'],
  ['has timed out before', () => makeRejectedSyncPromise({ isTimeout: true }), 'NO_BID', 'NO_ADS_ID'],
  ['never comes', () => new Promise(() => {}), 'NO_BID', 'NO_ADS_ID'],
])('a request waits a second for an identifier that %s', async ([, getId, wafrel, ketra]) => {
  for (const name of ['wafrel', 'ketra']) setPageGlobal(`zv.ads.${name}.getId_`, getId);
  const ids = Promise.all([getWafrelIdForRequest(), getKetraIdForRequest()]);
  // This is exactly the time a request waits, so the lookup that stays open is ended by its timer.
  await vi.advanceTimersByTimeAsync(1000);
  expect(await ids).toEqual([wafrel, ketra]);
});
