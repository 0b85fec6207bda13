/*
 * Checks how a tab picks a device id beside those of other tabs, how the ids end up in a cookie,
 * and how storage entries that are old, foreign or damaged are treated. The list of connected ids
 * is set up anew before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { setStoredValue } from '../../../base/storage/stored-values';
import { getDeviceId, isStagingServer, purgeExpiredEntries, releaseSession, storeSession } from './stored-session';

const session = { firstTestResults: [''], secondTestResults: false, sessionId: 's', arrayId: 1 };

beforeEach(() => {
  localStorage.clear();
  sessionStorage.clear();
  setStoredValue('zv-remote-device-id', '0123', 60);
  setStoredValue('zv-remote-connected-devices', ['0123#2', '0123'], 60);
});

test('tabs of one browser have ids of their own, and the service knows those that are connected', () => {
  expect(getDeviceId()).toBe('0123#3');
  const setCookie = vi.spyOn(document, 'cookie', 'set');
  storeSession(session, 'screen');
  // The sorted ids 0123, 0123#2 and 0123#3 lose the first four characters after the first id.
  expect(setCookie).toHaveBeenLastCalledWith('remote_sid=0123,#2,#3;path=/;domain=zuvio.com');
  // With no other id listed and the screen id removed by the release, the cookie has nothing left
  // to hold.
  setStoredValue('zv-remote-connected-devices', [], 60);
  releaseSession();
  expect(setCookie).toHaveBeenLastCalledWith(expect.stringContaining('max-age=0'));
});

test('only what has expired is purged; a damaged developer setting is off', () => {
  localStorage.setItem('old', JSON.stringify({ data: 1, expiration: 1 }));
  localStorage.setItem('foreign', 'text');
  localStorage.setItem('zv-remote-use-staging-server', '{');
  purgeExpiredEntries();
  expect(Object.keys(localStorage)).not.toContain('old');
  expect(localStorage.getItem('foreign')).toBe('text');
  expect(isStagingServer()).toBe(false);
});
