/*
 * Checks when the cache drops values and which of them it hands to `onEvict`, with fake timers in
 * place of real waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ExpiringCache } from './expiring-cache';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function createCache(capacity?: number) {
  const evicted: string[] = [];
  return { evicted, cache: new ExpiringCache<string>(capacity, (value) => evicted.push(value)) };
}

test('values that are pushed out, replaced or left over are handed on for release', () => {
  const { cache, evicted } = createCache(2);
  cache.set('a', 'first');
  cache.set('a', 'second');
  cache.set('b', 'third');
  // The capacity is 2, so the fourth value pushes out the oldest, 'second'.
  cache.set('c', 'fourth');
  expect(evicted).toEqual(['first', 'second']);
  // Removal without `notify` is silent, so 'third' is missing from the later lists.
  cache.remove('b');
  expect([cache.get('a'), cache.get('b'), cache.get('c')]).toEqual([null, null, 'fourth']);
  cache.set(1, 'fifth');
  expect(cache.get('1')).toBe('fifth');
  cache.dispose();
  expect(evicted).toEqual(['first', 'second', 'fourth', 'fifth']);
});

test('a value leaves when its lifetime ends, and no timer runs for values without one', () => {
  const { cache, evicted } = createCache();
  cache.set('endless', 'x', 0);
  // NaN counts as no lifetime, like 0.
  cache.set('odd', 'y', Number.NaN);
  expect(vi.getTimerCount()).toBe(0);
  cache.set('long', 'long', 3);
  cache.set('short', 'short', 1);
  // An entry is dropped when the clock is past its expiry, not at it, hence 1100 instead of 1000.
  vi.advanceTimersByTime(1100);
  expect(evicted).toEqual(['short']);
  vi.advanceTimersByTime(2000);
  expect(evicted).toEqual(['short', 'long']);
  expect(vi.getTimerCount()).toBe(0);
  expect(cache.get('endless')).toBe('x');
});
