/*
 * Checks how the ring buffer wraps, and drives the sampler with fake timers through starting,
 * clearing, idling and disposal.
 */
import { expect, test, vi } from 'vitest';
import { RingBuffer, StatsSampler } from './stats-sampler';

test('a ring gives the newest values that were not taken yet', () => {
  const ring = new RingBuffer(4);
  for (let value = 1; value <= 6; value++) ring.add(value);
  // Six values in four slots put the write index two steps past the read index, modulo 4, so 3 and
  // 4 are skipped though still stored.
  expect(ring.drain()).toEqual([5, 6]);
  ring.add(7);
  expect([ring.drain(), ring.drain()]).toEqual([[7], []]);
});

test('samples values and differences while somebody asks for them', () => {
  vi.useFakeTimers();
  let bytes = 100;
  const sampler = new StatsSampler();
  sampler.addStat('latency', () => Number.NaN);
  sampler.addStat('bytes', () => (bytes += 10), true);
  expect(vi.getTimerCount()).toBe(0);
  expect(sampler.drainStatSamples('bytes')).toEqual([0]);
  vi.advanceTimersByTime(500);
  expect(sampler.drainStatSamples('bytes')).toEqual([10, 10]);
  expect(sampler.getLatestStatSample('latency')).toBe(0);
  sampler.clear();
  vi.advanceTimersByTime(250);
  expect(sampler.getLatestStatSample('bytes')).toBe(0);
  vi.advanceTimersByTime(60_000);
  expect(vi.getTimerCount()).toBe(0);
  bytes += 1000;
  // Sampling had stopped after 100 unrequested samples. This call restarts it with a cleared
  // series, so the jump of 1000 isn't counted.
  expect(sampler.drainStatSamples('bytes')).toEqual([0]);
  sampler.dispose();
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});
