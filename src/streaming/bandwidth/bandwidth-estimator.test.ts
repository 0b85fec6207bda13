/*
 * Checks the estimators that average samples, and the `BandwidthEstimator` that combines them into
 * a delay and a byte rate. The clock is faked and `localStorage` is emptied around each test of
 * the latter, because its constructor reads the stored estimate and its times decide when to store
 * again.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { storeBandwidthEstimate } from '../../base/storage/player-settings';
import { getStoredValue } from '../../base/storage/stored-values';
import { BandwidthEstimator, BandwidthEstimatorPolicy } from './bandwidth-estimator';
import { EwmaEstimator } from './ewma-estimator';
import { PercentileEstimator } from './percentile-estimator';

describe('PercentileEstimator', () => {
  test('counts only what was written, weighs samples by their slots and forgets the oldest', () => {
    const estimator = new PercentileEstimator(4, 1);
    expect(estimator.getEstimate()).toBe(0);
    for (const value of [3, 1, 2]) estimator.addSample(0.01, value);
    expect([0, 0.5, 1].map((fraction) => estimator.getPercentile(fraction))).toEqual([1, 2, 3]);
    // A weight of 3 fills three of the four slots, so of the earlier samples only the latest, 2,
    // is left.
    estimator.addSample(3, 9);
    expect([0, 1].map((fraction) => estimator.getPercentile(fraction))).toEqual([2, 9]);
  });

  test('a resized window keeps the most recent samples', () => {
    const estimator = new PercentileEstimator(6, 1);
    for (let value = 1; value <= 8; value++) estimator.addSample(1, value);
    estimator.resizeWindow(4);
    const range = () => [estimator.getPercentile(0), estimator.getPercentile(1)];
    expect(range()).toEqual([5, 8]);
    estimator.addSample(1, 9);
    expect(range()).toEqual([6, 9]);
    // Enlarging the window brings back nothing that was dropped: the samples are still 6 to 9
    // until the 2 is added.
    estimator.resizeWindow(10);
    estimator.addSample(1, 2);
    expect(range()).toEqual([2, 9]);
  });
});

test('EwmaEstimator starts at its first sample', () => {
  const estimator = new EwmaEstimator(17);
  estimator.addSample(0.5, 200_000);
  expect(estimator.getEstimate()).toBeCloseTo(200_000);
  // 1000 seconds are almost 59 half-lives of 17 seconds, so nothing noticeable is left of the
  // first sample.
  estimator.addSample(1000, 100);
  expect(estimator.getEstimate()).toBeCloseTo(100);
});

function measureQuickly(estimator: BandwidthEstimator): void {
  // Each sample counts as 0.05 seconds, which makes 400,000 bytes per second. All 400 weigh 20
  // seconds, more than the window of 17, so the assumed default no longer matters.
  for (let i = 0; i < 400; i++) estimator.addTransferSample(0, 20_000);
}

describe('BandwidthEstimator', () => {
  beforeEach(() => {
    vi.useFakeTimers({ toFake: ['Date', 'performance'], now: 1_700_000_000_000 });
    localStorage.clear();
  });
  afterEach(() => {
    vi.useRealTimers();
    localStorage.clear();
  });

  test('starts from its defaults, later from what it stored', () => {
    const fresh = new BandwidthEstimator(new BandwidthEstimatorPolicy());
    expect(fresh.getBandwidthSnapshot()).toEqual({ delay: 0, stall: 0, byterate: 130_000, init: Date.now() });
    expect(fresh.getPredictedByteRate()).toBeCloseTo(130_000);

    // The delay of 3 seconds is cut to 2. Each byte costs 1e-6 seconds of stall and 2e-6 of
    // transfer, which predicts 333,333 bytes per second.
    storeBandwidthEstimate({ delay: 3, stall: 1e-6, byterate: 500_000, init: 1 });
    const restored = new BandwidthEstimator(new BandwidthEstimatorPolicy());
    expect(restored.getDelayEstimate()).toBe(2);
    expect(restored.firstUseTime).toBe(1);
    expect(restored.getPredictedByteRate()).toBeCloseTo(333_333.3, 0);
  });

  test('stores at most every 30 seconds', () => {
    const estimator = new BandwidthEstimator(new BandwidthEstimatorPolicy());
    // The interval counts from the constructor, which reads the stored estimate but writes none.
    // The first sample comes after 29 seconds, the second after 31.
    vi.setSystemTime(Date.now() + 29_000);
    estimator.addDelaySample(0.1);
    expect(getStoredValue('zv-player-bandwidth')).toBeNull();
    vi.setSystemTime(Date.now() + 2000);
    estimator.addDelaySample(0.1);
    expect(getStoredValue('zv-player-bandwidth')).toMatchObject({ delay: expect.closeTo(0.1), byterate: 130_000 });
  });

  // The stall of 0.5 seconds is divided by 2048 bytes, the minimum, instead of 1000. Together with
  // the default rate, that predicts 3971 bytes per second. A rate of 0 is replaced by 1, and a
  // cached answer counts as taking 1 ms.
  test.each<[what: string, measure: (estimator: BandwidthEstimator) => void, delay: number, byteRate: number]>([
    ['an answer from the cache', (estimator) => estimator.addRequestSample(0, 1000), 0, 1_000_000],
    ['data that seems to take no time', measureQuickly, 0, 400_000],
    ['a minute without an answer', (estimator) => estimator.addDelaySample(60), 5, 130_000],
    ['half a second without new bytes', (estimator) => estimator.addStallSample(1000, 0.5), 0, 3971],
    ['a network that has stopped', (estimator) => estimator.restartAt(0), 0, 1],
  ])('%s leaves a usable estimate', (_, measure, delay, byteRate) => {
    const estimator = new BandwidthEstimator(new BandwidthEstimatorPolicy());
    measure(estimator);
    expect(estimator.getDelayEstimate()).toBe(delay);
    // Compares the ratio, because the expected rates range from 1 to 1,000,000 and one absolute
    // tolerance wouldn't suit them all.
    expect(estimator.getPredictedByteRate() / byteRate).toBeCloseTo(1, 3);
  });

  test('measurements are out of date after 4 seconds', () => {
    const estimator = new BandwidthEstimator(new BandwidthEstimatorPolicy());
    estimator.addTransferSample(1, 1000);
    vi.setSystemTime(Date.now() + 3900);
    expect(estimator.isSampleStale()).toBe(false);
    vi.setSystemTime(Date.now() + 200);
    expect(estimator.isSampleStale()).toBe(true);
  });
});
