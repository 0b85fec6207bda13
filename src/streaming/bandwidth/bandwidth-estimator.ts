import { nowMs } from '../../base/page/page-clock';
import { storeBandwidthEstimate } from '../../base/storage/player-settings';
import { getStoredValue } from '../../base/storage/stored-values';
import { ArrivalMeter } from './arrival-meter';
import { EwmaEstimator } from './ewma-estimator';
import { PercentileEstimator } from './percentile-estimator';

/** Storage is slow, so the estimate is stored only this often. */
const STORE_INTERVAL_MS = 30_000;
/** Older measurements say little about the network now. */
const STALE_AFTER_MS = 4000;
/** An earlier visit may have been on a far slower network. */
const MAX_STORED_DELAY_SECONDS = 2;
/** One answer that came very late must not hold up all later requests. */
const MAX_DELAY_SECONDS = 5;
/** The times of data that arrives together are too inexact to divide by. */
const MIN_RATE_WEIGHT_SECONDS = 0.05;
/** A request that is answered from the cache may seem to take no time at all. It counts as one step of the clock. */
const CLOCK_SECONDS = 0.001;

export class BandwidthEstimatorPolicy {
  /**
   * A response counts as begun once this many bytes have arrived. Stalls are measured in seconds per byte: a response
   * with fewer bytes counts as having this many.
   */
  minStallBytes = 2048;
  /**
   * The byte rate is based on this many seconds of transfer. With `useEwma`, this is the half-life of a moving average.
   */
  byteRateWindow = 17;
  /** Bytes per second that are assumed before anything was measured. */
  defaultByteRate = 130_000;
  /**
   * The weight of `defaultByteRate` in the first estimates: it counts like a rate that was measured for this many
   * seconds.
   */
  initialWeight = 0.5;
  useEwma = false;
  /**
   * If a request takes more seconds than this, its total time isn't used to measure the byte rate. 0 means no limit.
   */
  maxWholeRequestSeconds = 0;
  /** Avoids predicting an end in the past if a request brings more bytes than expected. */
  clampRemainingBytes = false;
}

/**
 * What the browser stores about the speed of the network. Other page loads read it, so names and units must not change.
 */
export interface BandwidthSnapshot {
  /** Seconds until the first bytes of an answer arrive. */
  delay: number;
  /** How many seconds a transfer stalls for each byte, on average. */
  stall: number;
  /** Bytes per second. */
  byterate: number;
  /** When this browser first measured, in ms since the epoch. */
  init: number;
}

/** Estimates the speed of the network from all requests of the page. The estimate is stored for later page loads. */
export class BandwidthEstimator {
  readonly delayEstimator = new PercentileEstimator(4, 1, 0.6, 0.4);
  readonly stallEstimator = new PercentileEstimator(10, 1, 0.5, 0.4);
  readonly byteRateEstimator: PercentileEstimator | EwmaEstimator;
  readonly requestRateEstimator = new PercentileEstimator(5, 1, 0.25);
  readonly predictionErrorEstimator = new PercentileEstimator(30, 1);
  readonly arrivals = new ArrivalMeter();
  /** Seconds until the first bytes of the quickest answer arrived. Others may have waited for the encoder. */
  shortestDelay = Number.POSITIVE_INFINITY;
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

  /**
   * The bytes per second to expect from a transfer, stalls included. Never less than the measured rate of whole
   * requests.
   */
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

  /** Whether nothing has been measured for some seconds. */
  isSampleStale(): boolean {
    return nowMs() - this.lastSampleTime >= STALE_AFTER_MS;
  }

  addDelaySample(seconds: number): void {
    this.delayEstimator.addSample(1, seconds);
    this.shortestDelay = Math.min(this.shortestDelay, seconds);
    this.maybeStoreEstimate();
  }

  addStallSample(bytes: number, stallSeconds: number): void {
    this.stallEstimator.addSample(1, stallSeconds / Math.max(bytes, this.policy.minStallBytes));
    this.maybeStoreEstimate();
  }

  /** Adds `bytes` that took `seconds` to arrive. Very short times are too inexact to divide by, so a minimum counts. */
  addTransferSample(seconds: number, bytes: number): void {
    const weight = Math.max(seconds, MIN_RATE_WEIGHT_SECONDS);
    this.addByteRateSample(weight, bytes / weight);
  }

  addByteRateSample(weightSeconds: number, byteRate: number): void {
    this.byteRateEstimator.addSample(weightSeconds, byteRate);
    this.lastSampleTime = nowMs();
  }

  /**
   * Forgets all earlier measurements, and starts again from `byteRate`. Call when the speed of the network has changed
   * for good.
   */
  restartAt(byteRate: number): void {
    if (this.arrivals.hasWindow) this.arrivals.restartAt(byteRate);
    this.addByteRateSample(Number.POSITIVE_INFINITY, byteRate);
    this.requestRateEstimator.addSample(Number.POSITIVE_INFINITY, byteRate);
  }

  /** Bases the byte rate on this many seconds of transfer from now on. Keeps the latest measurements. */
  setByteRateWindow(seconds: number): void {
    if (this.byteRateEstimator instanceof PercentileEstimator) this.byteRateEstimator.resizeWindow(seconds);
  }

  /**
   * Adds a request that took `seconds` from its start to its end. `predictedSeconds` shows how good predictions are:
   * leave it out if this request couldn't be predicted.
   */
  addRequestSample(seconds: number, bytes: number, predictedSeconds?: number): void {
    this.requestRateEstimator.addSample(seconds, bytes / Math.max(seconds, CLOCK_SECONDS));
    this.lastSampleTime = nowMs();
    if (predictedSeconds !== undefined) this.predictionErrorEstimator.addSample(1, seconds - predictedSeconds);
  }

  addTransferTotals(seconds: number, bytes: number): void {
    this.totalSeconds += seconds || 0;
    this.totalBytes += bytes || 0;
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
