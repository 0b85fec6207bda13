/*
 * Checks how random bytes become nonce characters, with fixed bytes and with a random source that
 * throws.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { makeClientNonce, makeHexNonce } from './nonces';

afterEach(() => vi.restoreAllMocks());

test('the low bits of each random byte choose its character', () => {
  // Of 64 characters, 64 % 64 = 0 picks "A" and 255 % 64 = 63 picks "_". In hex, 26 % 16 = 10
  // picks "a".
  vi.spyOn(crypto, 'getRandomValues').mockReturnValue(new Uint8Array([0, 63, 64, 255, ...new Array(12).fill(26)]));
  expect(makeClientNonce()).toBe('A_A_aaaaaaaaaaaa');
  expect(makeHexNonce()).toBe('0f0faaaaaaaaaaaa');
});

test('nonces come without a cryptographic source, too', () => {
  vi.spyOn(crypto, 'getRandomValues').mockImplementation(() => {
    throw new Error('missing');
  });
  const nonces = [makeClientNonce(), makeClientNonce()];
  expect(nonces[0]).not.toBe(nonces[1]);
  for (const nonce of nonces) expect(nonce).toMatch(/^[\w-]{16}$/);
});
