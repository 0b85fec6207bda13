/*
 * Checks what a simulated request reports about the network, with a clock that stands still unless
 * a test moves it. Four sample methods of a real estimator are replaced by recorders, so a test
 * compares the exact order and arguments of the calls, while totals and request rates still come
 * from the estimator itself. A test builds a started request, feeds it progress, completion or a
 * timeout at times relative to `START`, then reads the recorded samples, the predictions or the
 * trace.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { SegmentRequestInfo } from '../../media/segment-request-info';
import { LiveSegmentIndex } from '../../media/segments/live-segment-index';
import { HeadArrivalPredictor } from '../live/head-arrival-predictor';
import { LoaderPolicy } from '../loader-policy';
import { BandwidthEstimator, BandwidthEstimatorPolicy } from './bandwidth-estimator';
import { PacketTrainSampler } from './packet-train-sampler';
import { packTraceEntry, RequestTiming, TimingMode } from './request-timing';

/**
 * Must stay below the 4e12 limit for plausible times, while 1000 times this value must exceed it.
 */
const START = 1_700_000_000_000;
let estimator: BandwidthEstimator;
/**
 * One row per recorded call: the method name, then its arguments.
 */
let samples: unknown[][];

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'], now: START });
  estimator = new BandwidthEstimator(new BandwidthEstimatorPolicy());
  samples = [];
  for (const name of ['addDelaySample', 'addTransferSample', 'addStallSample', 'addByteRateSample'] as const) {
    // The recorder reads the variable `samples` at each call, so a test may clear the list or
    // assign a new one halfway.
    vi.spyOn(estimator, name).mockImplementation((...args: number[]) => {
      samples.push([name, ...args]);
    });
  }
});
afterEach(() => vi.useRealTimers());

function makeTiming(sequenceNumber = 1, predictor?: HeadArrivalPredictor, index?: LiveSegmentIndex): RequestTiming {
  const fragment = { sequenceNumber, isHeaderFragment: () => false, stream: { info: { video: {} }, index } };
  // `headm` is NaN, so `headm > 0` is false and a segment counts as made only if its index lists
  // it. The empty `video` object is truthy, which switches on the measurements that skip sound.
  const info = { fragments: [fragment], headm: Number.NaN } as unknown as SegmentRequestInfo;
  const timing = new RequestTiming(estimator, 100_000, () => 90_000, info, predictor);
  timing.onRequestSent();
  return timing;
}

describe('RequestTiming', () => {
  test('an ordinary request tells its delay, the rate of each interval and its stalls', () => {
    const timing = makeTiming();
    // 1000 bytes are too few to count as a begun response, so the delay runs to the next event, at
    // 0.4 s.
    timing.onTimingProgress(START + 300, 1000);
    timing.onTimingProgress(START + 400, 5000);
    // A gap of 0.5 s exceeds the 0.2 s limit: it is added to the stall time, and its 10,000 bytes
    // are sampled as if they took 0.05 s.
    timing.onTimingProgress(START + 900, 15_000);
    timing.onTimingProgress(START + 1000, 45_000);
    timing.onTimingDone(START + 1100, 100_000, 0);
    // The second completion must change nothing, or the request would be counted twice.
    timing.onTimingDone(START + 2000, 100_000, 0);
    expect(samples).toEqual([
      ['addDelaySample', 0.4],
      ['addTransferSample', 0.05, 10_000],
      ['addTransferSample', 0.1, 30_000],
      ['addTransferSample', 0.1, 55_000],
      ['addStallSample', 100_000, 0.5],
    ]);
    expect(estimator.requestRateEstimator.getEstimate()).toBeCloseTo(100_000 / 1.1);
    expect([estimator.totalSeconds, estimator.totalBytes]).toEqual([expect.closeTo(1.1), 100_000]);
  });

  test('once the answer has begun, its end depends only on the missing bytes', () => {
    // Has to precede `makeTiming`, because the request copies the snapshot when it is sent. 1 s of
    // delay plus 100,000 bytes at 100,000 per second gives 2 s; later, 50,000 missing bytes give
    // 0.5 s after START + 100.
    vi.spyOn(estimator, 'getBandwidthSnapshot').mockReturnValue({ delay: 1, stall: 0, byterate: 100_000, init: 0 });
    const timing = makeTiming();
    expect(timing.predictedEndTime).toBe(START + 2000);
    timing.onTimingProgress(START + 100, 50_000);
    timing.predictEndTime(START + 100);
    expect(timing.predictedEndTime).toBe(START + 600);
  });

  test('requests that run side by side share the network', () => {
    const timings = [makeTiming(), makeTiming()];
    for (const timing of timings) timing.onTimingProgress(START + 100, 5000);
    samples = [];
    for (const timing of timings) timing.onTimingProgress(START + 200, 15_000);
    for (const timing of timings) timing.onTimingProgress(START + 300, 25_000);
    // The first sample is left out: it holds 10,000 own bytes plus the other request's first 5000.
    // From then on each interval has 10,000 bytes from either request.
    expect(samples.slice(1)).toEqual(Array(3).fill(['addTransferSample', 0.1, 20_000]));
  });

  test('the wait for an answer that comes at once is a delay, but no transfer', () => {
    const timing = makeTiming();
    timing.onTimingDone(START + 500, 100_000, 0);
    expect(samples).toEqual([
      ['addDelaySample', 0.5],
      ['addTransferSample', 0, 100_000],
      ['addStallSample', 100_000, 0],
    ]);
  });

  test('of an answer that was there before the player, the page knows how long it took', () => {
    const timing = makeTiming();
    // Sending again resets the request made by `makeTiming`. The page's answer took 0.2 s, so
    // 100,000 bytes give 500,000 per second, and later progress adds bytes but no time beyond
    // `endTime`.
    timing.onRequestSent({ sentTime: START - 900, hasCome: true, endTime: START - 700 });
    const getRate = () => estimator.requestRateEstimator.getEstimate();
    expect(getRate()).toBeCloseTo(500_000);
    timing.onTimingProgress(START + 50, 60_000);
    timing.onTimingDone(START + 100, 100_000, 0);
    expect([getRate(), samples]).toEqual([expect.closeTo(500_000), []]);
    expect([estimator.totalSeconds, estimator.totalBytes]).toEqual([0.2, 100_000]);
  });

  test('of what fails, only a transfer that came to a stop tells something about the network', () => {
    const timing = makeTiming();
    vi.setSystemTime(START + 5000);
    timing.onTimingFailed('net.badstatus');
    timing.onTimingFailed('net.timeout');
    expect(samples).toEqual([]);
    timing.onTimingProgress(START + 5000, 4000);
    // Drops the delay sample of 5 s that the first bytes have just caused.
    samples.length = 0;
    vi.setSystemTime(START + 9000);
    timing.onTimingFailed('net.timeout');
    expect(samples).toEqual([['addStallSample', 4000, 4]]);
  });

  test('logs and error details tell how far a request came, and how long it then stood still', () => {
    const timing = makeTiming();
    // Set after sending, since `onRequestSent` renews the list only if there is one already.
    timing.trace = [];
    timing.traceProgress(START + 300, 20 * 1024);
    timing.onTimingProgress(START + 300, 20 * 1024);
    vi.setSystemTime(START + 5000);
    timing.onTimingFailed('net.timeout');
    expect(timing.trace).toEqual([packTraceEntry(300, 20), packTraceEntry(4700, 0)]);
    const start = { elbowTime: '300', elbowBytes: '20480' };
    expect(timing.getTimingSummary()).toMatchObject({ ...start, rt: '5000', lb: '20480', pb: '100000', stall: '4700' });
  });

  test('a time that can only be wrong is replaced by the current one', () => {
    // Each request starts at START + 5000, so the first two times lie before its start and the
    // third is too large.
    vi.setSystemTime(START + 5000);
    const times = [START + 300, START - 300, 1000 * START].map((time) => makeTiming().toPlausibleTime(time) - START);
    expect(times).toEqual([5000, 5000, 5000]);
  });

  test('at the live head the server tells the rate', () => {
    const timing = makeTiming();
    // Still takes effect after sending, because the mode is asked for at the first progress and
    // then kept. 1,000,000 bytes at the server's 500,000 per second make 2 s, not the 9 s that
    // passed.
    timing.modeCallback = () => TimingMode.LiveHead;
    timing.onTimingDone(START + 9000, 1_000_000, 500_000);
    expect(samples).toEqual([['addTransferSample', 2, 1_000_000]]);
  });

  test('waiting for a segment that is not made yet is no delay', () => {
    const policy = Object.assign(new LoaderPolicy(), { subfragmentedFmp4: true });
    const index = { targetDuration: 2, segments: [], getLastSegmentNumber: () => 10 };
    const timing = makeTiming(12, new HeadArrivalPredictor(policy, index));
    expect(timing.firstByteDeadline).toBe(START + 2200);
    // The prediction is the expected arrival itself: while the encoder holds the segment back, no
    // transfer time is added.
    expect(timing.predictedEndTime).toBe(START + 4000);
    vi.setSystemTime(START + 3000);
    timing.onTimingFailed('net.timeout');
    // These bytes would give a delay of 3 s if the request weren't still marked as waiting for the
    // segment.
    timing.onTimingProgress(START + 3000, 5000);
    expect(samples).toEqual([]);
  });

  test.each([
    ['of a live segment may come from the encoder', new LiveSegmentIndex(10), 500_000],
    [
      'of a live segment that was there before may come from a busy page',
      Object.assign(new LiveSegmentIndex(10), { headSequenceNumber: 1 }),
      Number.NaN,
    ],
    ['of a file may come from a busy page', undefined, Number.NaN],
  ])('the wait for a small answer %s', (_, index, byteRate) => {
    // The answer takes 10.1 s, of which 0.1 s follow the first bytes. The wait is deducted as
    // encoder time only for a live segment that wasn't listed when requested; otherwise nearly all
    // of it counts as arrival time.
    const timing = makeTiming(1, undefined, index);
    timing.onTimingProgress(START + 10_000, 50_000);
    timing.onTimingDone(START + 10_100, 100_000, 0);
    // `Math.round` keeps NaN, and `toBe` treats NaN as equal to itself.
    expect(Math.round(estimator.arrivals.getByteRate())).toBe(byteRate);
  });

  // 100 is 1 * 64 + 36, hence "bK". 5000 exceeds 4095, so it is split into 4095 ("__") and 905,
  // which is 14 * 64 + 9 ("oj").
  test.each([
    [100, 3, 'bKad'],
    [5000, 10, '__aa' + 'ojak'],
    [0, 5000, 'aa__' + 'aaoj'],
  ])('traces %i ms and %i KB as %s', (ms, kb, text) => {
    expect(packTraceEntry(ms, kb)).toBe(text);
  });
});

test('a packet train counts only the packets after the first of each burst', () => {
  const sampler = new PacketTrainSampler(estimator);
  sampler.recordBlock(2500, 1000);
  sampler.recordBlock(10_000, 1010);
  sampler.recordBlock(9000, 1030);
  sampler.takeRecord(false, false);
  sampler.takeRecord(true, false);
  sampler.takeRecord(true, true);
  // The first block loses 1500 bytes and adds no time: 1000 + 10,000 + 9000 bytes in 10 + 20 ms.
  expect(samples).toEqual([['addByteRateSample', 0.03, expect.closeTo(20_000 / 0.03)]]);
});
