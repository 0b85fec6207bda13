import { nowMs } from '../../base/page/page-clock';
import { storeBandwidthEstimate } from '../../base/storage/player-settings';
import { getStoredValue } from '../../base/storage/stored-values';
import { ArrivalMeter } from './arrival-meter';
import { EwmaEstimator } from './ewma-estimator';
import { PercentileEstimator } from './percentile-estimator';

const STORE_INTERVAL_MS = 30_000;
const STALE_AFTER_MS = 4000;
const MAX_STORED_DELAY_SECONDS = 2;
const MAX_DELAY_SECONDS = 5;
const MIN_RATE_WEIGHT_SECONDS = 0.05;
/** The clock's finest step. A request from the cache may seem to take no time at all. */
const CLOCK_SECONDS = 0.001;

export class BandwidthEstimatorPolicy {
  /** Least byte count that a stall is spread over; also what counts as a request's first bytes. */
  minStallBytes = 2048;
  /** Seconds of transfer that the byte rate looks back on; a half-life with `useEwma`. */
  byteRateWindow = 17;
  /** Bytes per second assumed on a browser that has measured nothing yet. */
  defaultByteRate = 130_000;
  /** Weight in seconds of that first assumption. */
  initialWeight = 0.5;
  useEwma = false;
  /** Longer requests say nothing about the byte rate as a whole. 0 means no limit. */
  maxWholeRequestSeconds = 0;
  /** A request that brings more than expected isn't predicted to have ended in the past. */
  clampRemainingBytes = false;
}

/** The stored record. Other page loads read it: names and units are fixed. */
export interface BandwidthSnapshot {
  /** Seconds until a request's first bytes. */
  delay: number;
  /** Seconds of stall per byte. */
  stall: number;
  /** Bytes per second. */
  byterate: number;
  /** When this browser first measured, in ms since the epoch. */
  init: number;
}

/** The player's view of the network, fed by all requests of the page and remembered across page loads. */
export class BandwidthEstimator {
  readonly delayEstimator = new PercentileEstimator(4, 1, 0.6, 0.4);
  readonly stallEstimator = new PercentileEstimator(10, 1, 0.5, 0.4);
  readonly byteRateEstimator: PercentileEstimator | EwmaEstimator;
  readonly requestRateEstimator = new PercentileEstimator(5, 1, 0.25);
  readonly predictionErrorEstimator = new PercentileEstimator(30, 1);
  readonly arrivals = new ArrivalMeter();
  totalBytes = 0;
  totalSeconds = 0;
  firstUseTime = Date.now();
  lastSampleTime = nowMs();
  lastStoreTime = -1;

  constructor(readonly policy: BandwidthEstimatorPolicy) {
    this.byteRateEstimator = policy.useEwma
      ? new EwmaEstimator(policy.byteRateWindow)
      : new PercentileEstimator(policy.byteRateWindow, 20, 0.5, 0.4);
    this.restore((getStoredValue('zv-player-bandwidth') ?? {}) as Partial<BandwidthSnapshot>);
  }

  private restore({ delay = 0, stall = 0, byterate = 0, init = 0 }: Partial<BandwidthSnapshot>): void {
    const { initialWeight, defaultByteRate } = this.policy;
    this.byteRateEstimator.addSample(initialWeight, byterate > 0 ? byterate : defaultByteRate);
    if (delay > 0) this.delayEstimator.addSample(1, Math.min(delay, MAX_STORED_DELAY_SECONDS));
    if (stall > 0) this.stallEstimator.addSample(1, stall);
    if (init > 0) this.firstUseTime = Math.min(this.firstUseTime, init);
    this.lastStoreTime = nowMs();
  }

  getDelayEstimate(): number {
    const delay = this.delayEstimator.getEstimate();
    return Number.isNaN(delay) ? 0.5 : Math.min(delay, MAX_DELAY_SECONDS);
  }

  getByteRateEstimate(): number {
    return positiveOrOne(this.byteRateEstimator.getEstimate());
  }

  /** The transfer rate slowed by the usual stalls, but never below what whole requests have reached. */
  getPredictedByteRate(): number {
    const transferRate = 1 / (this.getStallEstimate() + 1 / this.getByteRateEstimate());
    return Math.max(transferRate, positiveOrOne(this.requestRateEstimator.getEstimate()));
  }

  getBandwidthSnapshot(): BandwidthSnapshot {
    return {
      delay: this.getDelayEstimate(),
      stall: this.getStallEstimate(),
      byterate: this.getByteRateEstimate(),
      init: this.firstUseTime,
    };
  }

  /** Nothing has been measured for some seconds. */
  isSampleStale(): boolean {
    return nowMs() - this.lastSampleTime >= STALE_AFTER_MS;
  }

  addDelaySample(seconds: number): void {
    this.delayEstimator.addSample(1, seconds);
    this.maybeStoreEstimate();
  }

  addStallSample(bytes: number, stallSeconds: number): void {
    this.stallEstimator.addSample(1, stallSeconds / Math.max(bytes, this.policy.minStallBytes));
    this.maybeStoreEstimate();
  }

  /** Bytes that took `seconds` to transfer. Very short times are too coarse to divide by. */
  addTransferSample(seconds: number, bytes: number): void {
    const weight = Math.max(seconds, MIN_RATE_WEIGHT_SECONDS);
    this.addByteRateSample(weight, bytes / weight);
  }

  addByteRateSample(weightSeconds: number, byteRate: number): void {
    this.byteRateEstimator.addSample(weightSeconds, byteRate);
    this.lastSampleTime = nowMs();
  }

  /** The network has changed for good: nothing that was measured before counts any more. */
  restartAt(byteRate: number): void {
    this.addByteRateSample(Number.POSITIVE_INFINITY, byteRate);
    this.requestRateEstimator.addSample(Number.POSITIVE_INFINITY, byteRate);
  }

  /** A request from its start to its end. `predictedSeconds` is absent when a prediction would say nothing. */
  addRequestSample(seconds: number, bytes: number, predictedSeconds?: number): void {
    this.requestRateEstimator.addSample(seconds, bytes / Math.max(seconds, CLOCK_SECONDS));
    this.lastSampleTime = nowMs();
    if (predictedSeconds !== undefined) this.predictionErrorEstimator.addSample(1, seconds - predictedSeconds);
  }

  addTransferTotals(seconds: number, bytes: number): void {
    this.totalSeconds += seconds || 0;
    this.totalBytes += bytes || 0;
    this.arrivals.add(bytes || 0);
  }

  maybeStoreEstimate(): void {
    if (this.lastStoreTime > -1 && nowMs() - this.lastStoreTime > STORE_INTERVAL_MS) this.storeEstimate();
  }

  storeEstimate(): void {
    storeBandwidthEstimate(this.getBandwidthSnapshot());
    this.lastStoreTime = nowMs();
  }

  private getStallEstimate(): number {
    return this.stallEstimator.getEstimate() || 0;
  }
}

function positiveOrOne(rate: number): number {
  return rate > 0 ? rate : 1;
}
