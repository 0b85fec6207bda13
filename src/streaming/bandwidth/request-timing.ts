import { nowMs } from '../../base/page/page-clock';
import type { EarlyMediaRequest } from '../../media/early-picture';
import type { SegmentRequestInfo } from '../../media/segment-request-info';
import { LiveSegmentIndex } from '../../media/segments/live-segment-index';
import type { HeadArrivalPredictor } from '../live/head-arrival-predictor';
import type { BandwidthEstimator, BandwidthSnapshot } from './bandwidth-estimator';
import { PacketTrainSampler } from './packet-train-sampler';

/** What a request can show about the network. */
export enum TimingMode {
  Ordinary = 1,
  /** The segment is still being made, so delays come from the encoder, not from the network. */
  LiveHead = 2,
  /**
   * The segment is still being made, but its packets are measured one by one, so that waits for the encoder don't
   * count.
   */
  PacketTrain = 3,
  /** Nothing is measured, for example because the request fetches only audio of a live stream: that is too small. */
  Unmeasured = 4,
}

/** No data for this long is a pause of the network, not a slow transfer. */
const STALL_SECONDS = 0.2;
/** If fewer bytes than this arrive at a time, the network has nearly stopped. */
const STALL_BYTES = 1024;
/** What arrives after a pause took about this long. The pause itself is counted separately. */
const STALL_SAMPLE_SECONDS = 0.05;
/**
 * Some browsers report the time of progress in microseconds instead of milliseconds. Larger times than this are
 * replaced by the current time.
 */
const MAX_PLAUSIBLE_TIME = 4e12;

/** Measures one request while it runs, feeds the bandwidth estimator and predicts when the request will end. */
export class RequestTiming {
  /**
   * Returns what this request can show about the network. The loader sets this function in advance. It is called when
   * the response has begun, because the result isn't known earlier.
   */
  modeCallback: () => TimingMode = () => TimingMode.Ordinary;
  packetTrain: PacketTrainSampler | null = null;
  /** If the loader sets this to an empty list, the progress of the transfer is recorded in it. */
  trace: string[] | null = null;

  startTime = 0;
  lastProgressTime = 0;
  bytesLoaded = 0;
  pastFirstBytes = false;
  /** When the response began, in milliseconds, as returned by `nowMs`. */
  firstBytesTime = 0;
  /** Time of `nowMs()` by which the first bytes should arrive. */
  firstByteDeadline = 0;
  predictedEndTime = 0;

  private mode: TimingMode | null = null;
  private lastTraceTime = 0;
  private lastTraceKb = 0;
  private firstBytesCount = 0;
  private stallSeconds = 0;
  /** How many bytes all requests together had received at the last progress event of this request. */
  private totalBytesSeen = 0;
  private intervalSampled = false;
  private finished = false;
  /**
   * When the answer was complete, if the page itself had sent the request before the player loaded. Infinity for all
   * other requests.
   */
  private earlyEndTime = Number.POSITIVE_INFINITY;
  private snapshot: BandwidthSnapshot;
  private predictedSeconds = 0;
  private waitingForSegment = false;
  /** Whether the segment was there before it was requested. */
  private isMade = false;
  private segmentAvailableTime = Number.POSITIVE_INFINITY;
  private expectedArrivalTime = Number.POSITIVE_INFINITY;

  /** @param getNearlyDoneBytes after how many bytes the request counts as nearly done, as far as that is known by now */
  constructor(
    private readonly bandwidthEstimator: BandwidthEstimator,
    readonly expectedBytes: number,
    readonly getNearlyDoneBytes: () => number,
    private readonly info: SegmentRequestInfo,
    readonly headPredictor: HeadArrivalPredictor | null = null,
  ) {
    this.snapshot = bandwidthEstimator.getBandwidthSnapshot();
  }

  /**
   * Starts a new measurement. Also called when a request is sent again after a redirect. `early` is set if the page
   * itself sent the request before the player loaded. If its answer has arrived by now, only its total time is
   * measured.
   */
  onRequestSent(early?: EarlyMediaRequest): void {
    const now = early?.sentTime ?? nowMs();
    this.startTime = this.lastProgressTime = this.lastTraceTime = now;
    this.bytesLoaded = this.lastTraceKb = this.stallSeconds = 0;
    if (this.trace) this.trace = [];
    this.finished = this.intervalSampled = false;
    this.totalBytesSeen = this.bandwidthEstimator.totalBytes;
    this.snapshot = this.bandwidthEstimator.getBandwidthSnapshot();
    this.segmentAvailableTime = this.expectedArrivalTime = Number.POSITIVE_INFINITY;
    this.resetFirstByteDeadline();
    this.predictEndTime(now);
    this.predictedSeconds = (this.predictedEndTime - now) / 1000;
    this.isMade = this.info.headm > 0 || this.isListed();
    this.mode = early?.hasCome ? TimingMode.Unmeasured : null;
    this.packetTrain = null;
    this.earlyEndTime = early?.endTime ?? Number.POSITIVE_INFINITY;
    // Only requests for video are measured here: those for audio are too small.
    if (early?.endTime && this.info.fragments[0].stream.info.video) {
      this.bandwidthEstimator.addRequestSample((early.endTime - now) / 1000, this.expectedBytes);
    }
  }

  private resetFirstByteDeadline(): void {
    this.firstByteDeadline = this.startTime + 1000 * this.snapshot.delay;
    this.waitingForSegment = false;
  }

  getTimingMode(): TimingMode {
    if (this.mode === null) {
      this.mode = this.modeCallback();
      if (this.mode === TimingMode.PacketTrain) this.packetTrain = new PacketTrainSampler(this.bandwidthEstimator);
    }
    return this.mode;
  }

  /**
   * Whether this many bytes show that the response has begun: more than its headers, or any at all if the segment is
   * still being made.
   */
  hasEnoughBytes(bytes: number): boolean {
    const anyByteCounts = this.headPredictor && this.getTimingMode() !== TimingMode.Ordinary;
    return anyByteCounts ? bytes > 0 : bytes >= this.bandwidthEstimator.policy.minStallBytes;
  }

  updateLiveAvailability(now: number): void {
    if (!this.headPredictor) return;
    const { startTime, info } = this;
    const segment = info.fragments[0].sequenceNumber;
    this.segmentAvailableTime = Math.min(
      this.segmentAvailableTime,
      this.headPredictor.getAvailableTime(segment, startTime, now),
    );
    this.expectedArrivalTime = Math.min(
      this.expectedArrivalTime,
      this.headPredictor.getExpectedArrivalTime(segment, startTime, now, info.headm),
    );
    if (this.segmentAvailableTime <= startTime) this.resetFirstByteDeadline();
    else {
      this.firstByteDeadline = this.segmentAvailableTime;
      this.waitingForSegment = true;
    }
  }

  isWaitingForLiveSegment(): boolean {
    this.updateLiveAvailability(nowMs());
    return this.waitingForSegment;
  }

  predictEndTime(now = nowMs()): void {
    let transferStart = this.firstByteDeadline;
    if (this.headPredictor) {
      this.updateLiveAvailability(now);
      const waitsForEncoder = this.isHeldByEncoder();
      if (waitsForEncoder && now < this.expectedArrivalTime) {
        this.predictedEndTime = this.expectedArrivalTime;
        return;
      }
      const base = waitsForEncoder ? this.expectedArrivalTime : this.segmentAvailableTime;
      transferStart = Math.max(base, this.firstByteDeadline);
    }
    const start = this.hasStarted() ? now : Math.max(now, transferStart);
    this.predictedEndTime = start + this.getRemainingMs();
  }

  private isHeldByEncoder(): boolean {
    return this.mode === null
      ? this.segmentAvailableTime !== this.expectedArrivalTime
      : this.mode !== TimingMode.Ordinary;
  }

  /**
   * Whether the response has begun. Checks `bytesLoaded` first, because `hasEnoughBytes` works only once data has
   * arrived.
   */
  private hasStarted(): boolean {
    return this.bytesLoaded > 0 && this.hasEnoughBytes(this.bytesLoaded);
  }

  private getRemainingMs(): number {
    let remaining = this.expectedBytes - this.bytesLoaded;
    if (this.bandwidthEstimator.policy.clampRemainingBytes) remaining = Math.max(0, remaining);
    return 1000 * (remaining * this.snapshot.stall + remaining / this.snapshot.byterate);
  }

  onTimingProgress(time: number, bytes: number, highResolutionTime = Number.NaN): void {
    const seconds = (time - this.lastProgressTime) / 1000;
    const newBytes = bytes - this.bytesLoaded;
    const mode = this.getTimingMode();
    if (mode === TimingMode.PacketTrain && newBytes > 0) this.packetTrain!.recordBlock(newBytes, highResolutionTime);

    if (this.pastFirstBytes) {
      // Requests that run at the same time share the network, so the bytes of all of them count. On its own, each
      // request would show only its share of the speed.
      const othersBytes = this.bandwidthEstimator.totalBytes - this.totalBytesSeen;
      if (mode === TimingMode.Ordinary && newBytes > 0) this.sampleInterval(seconds, newBytes + othersBytes);
    } else if (this.hasEnoughBytes(bytes)) {
      if (mode === TimingMode.Ordinary && !this.isWaitingForLiveSegment()) {
        this.bandwidthEstimator.addDelaySample((time - this.startTime) / 1000);
      }
      this.firstBytesTime = time;
      this.firstBytesCount = bytes;
      this.pastFirstBytes = true;
    }
    if (!this.bytesLoaded) this.bandwidthEstimator.arrivals.startAnswer();
    const transferMs = Math.min(time, this.earlyEndTime) - this.lastProgressTime;
    this.bandwidthEstimator.addTransferTotals(Math.max(transferMs, 0) / 1000, newBytes);
    this.bandwidthEstimator.arrivals.add(newBytes);
    this.totalBytesSeen = this.bandwidthEstimator.totalBytes;
    this.lastProgressTime = time;
    this.bytesLoaded = bytes;
  }

  /**
   * Measures the time between two progress events. A long pause counts as a stall, and so do very few bytes. Bytes
   * after a pause count as if they had arrived at once.
   */
  private sampleInterval(seconds: number, newBytes: number): void {
    const isPause = seconds > STALL_SECONDS;
    const isStall = isPause || newBytes < STALL_BYTES;
    if (isStall) this.stallSeconds += seconds;
    if (isPause || !isStall) {
      this.bandwidthEstimator.addTransferSample(isPause ? STALL_SAMPLE_SECONDS : seconds, newBytes);
    }
    this.intervalSampled = true;
  }

  /** @param serverRate bytes per second as measured by the server, 0 if unknown */
  onTimingDone(reportedTime: number, bytes: number, serverRate: number): void {
    if (this.finished) return;
    this.finished = true;
    const time = this.toPlausibleTime(reportedTime);
    this.traceProgress(time, bytes);
    this.onTimingProgress(time, bytes);

    const seconds = (time - this.startTime) / 1000;
    const mode = this.getTimingMode();
    if (mode === TimingMode.LiveHead && serverRate > 0) {
      this.bandwidthEstimator.addTransferSample(this.bytesLoaded / serverRate, this.bytesLoaded);
    } else if (mode === TimingMode.Ordinary || mode === TimingMode.LiveHead) {
      this.sampleWholeTransfer(seconds);
    }
    if (this.earlyEndTime === Number.POSITIVE_INFINITY) {
      this.addRequestSample(seconds);
      // Sound is too small to show the speed of the network.
      if (this.pastFirstBytes && this.info.fragments[0].stream.info.video) {
        // A busy page reads the first and the last bytes together, so the time before them counts, too, except for the wait
        // for the encoder.
        const waitSeconds = this.bandwidthEstimator.getDelayEstimate() + (this.isMade ? 0 : this.getEncoderSeconds());
        const arrivalSeconds = Math.max((time - this.firstBytesTime) / 1000, seconds - waitSeconds);
        const presumedRate = this.bandwidthEstimator.getPredictedByteRate();
        this.bandwidthEstimator.arrivals.endAnswer(this.bytesLoaded, arrivalSeconds, presumedRate);
      }
    }
    this.pastFirstBytes = false;
  }

  private sampleWholeTransfer(seconds: number): void {
    if (!this.pastFirstBytes) return;
    const { maxWholeRequestSeconds } = this.bandwidthEstimator.policy;
    const isShortEnough = !maxWholeRequestSeconds || seconds <= maxWholeRequestSeconds;
    if (isShortEnough && !this.intervalSampled) {
      // The wait for an ordinary answer counts as delay. If it also counted as transfer time, the network would seem
      // slower, and the next requests would be too small.
      const delay = this.getTimingMode() === TimingMode.Ordinary ? (this.firstBytesTime - this.startTime) / 1000 : 0;
      this.bandwidthEstimator.addTransferSample(seconds - delay, this.bytesLoaded);
    }
    this.bandwidthEstimator.addStallSample(this.bytesLoaded, this.stallSeconds);
  }

  private addRequestSample(seconds: number): void {
    const onlyHeaders = this.info.fragments.every((fragment) => fragment.isHeaderFragment());
    this.bandwidthEstimator.addRequestSample(
      seconds,
      this.bytesLoaded,
      onlyHeaders ? undefined : this.predictedSeconds,
    );
  }

  /** Measures a request that has timed out. Other failures say nothing about the network. */
  onTimingFailed(errorCode: string): void {
    if (errorCode !== 'net.timeout') return;
    const now = this.toPlausibleTime(nowMs());
    this.traceProgress(now, this.lastTraceKb * 1024);
    const idleSeconds = (now - this.lastProgressTime) / 1000;
    this.bandwidthEstimator.addTransferTotals(idleSeconds, 0);
    // Silence that lasts longer than the encoder needs comes from the network.
    if (idleSeconds > this.getEncoderSeconds()) this.bandwidthEstimator.arrivals.add(0);
    if (!this.pastFirstBytes) return;
    if (this.getTimingMode() !== TimingMode.LiveHead) {
      this.stallSeconds += idleSeconds;
      this.bandwidthEstimator.addStallSample(this.bytesLoaded, this.stallSeconds);
    }
    this.addRequestSample((now - this.startTime) / 1000);
  }

  /** Whether a later live segment is known already, or this one itself. */
  private isListed(): boolean {
    const { sequenceNumber, stream } = this.info.fragments[0];
    const isLive = stream.index instanceof LiveSegmentIndex;
    return isLive && sequenceNumber >= 0 && sequenceNumber <= stream.index.getLastSegmentNumber();
  }

  /** How long the answer may wait for the encoder. A live segment is made in the time that it plays. */
  private getEncoderSeconds(): number {
    const { index } = this.info.fragments[0].stream;
    return index instanceof LiveSegmentIndex ? index.targetDuration : 0;
  }

  /**
   * Returns `time` if it is plausible: after the start of this request, and in milliseconds. If not, returns the
   * current time.
   */
  toPlausibleTime(time: number): number {
    return time > this.startTime && time < MAX_PLAUSIBLE_TIME ? time : nowMs();
  }

  traceProgress(time: number, bytes: number): void {
    const kb = Math.round(bytes / 1024);
    // The time is rounded here, so that the recorded times add up.
    const ms = Math.round(time - this.lastTraceTime);
    this.trace?.push(packTraceEntry(ms, kb - this.lastTraceKb));
    this.lastTraceTime += ms;
    this.lastTraceKb = kb;
  }

  getTimingSummary(): Record<string, string> {
    return {
      rt: wholeNumber(nowMs() - this.startTime),
      lb: wholeNumber(this.bytesLoaded),
      pt: wholeNumber(1000 * this.predictedSeconds),
      pb: wholeNumber(this.expectedBytes),
      stall: wholeNumber(1000 * this.stallSeconds),
      elbowTime: wholeNumber(this.firstBytesTime && this.firstBytesTime - this.startTime),
      elbowBytes: wholeNumber(this.firstBytesCount),
    };
  }
}

const wholeNumber = (value: number) => Math.round(value).toString();

const TRACE_ALPHABET = 'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-_';
const MAX_TRACE_VALUE = 4095;

/**
 * Writes one step of the trace: two characters for the milliseconds, and two for the kilobytes. Larger values take
 * several entries.
 */
export function packTraceEntry(ms: number, kb: number): string {
  let text = '';
  for (; ms > MAX_TRACE_VALUE; ms -= MAX_TRACE_VALUE) text += packTraceValue(MAX_TRACE_VALUE) + packTraceValue(0);
  for (; kb > MAX_TRACE_VALUE; kb -= MAX_TRACE_VALUE) {
    text += packTraceValue(ms) + packTraceValue(MAX_TRACE_VALUE);
    ms = 0;
  }
  return text + packTraceValue(ms) + packTraceValue(kb);
}

function packTraceValue(value: number): string {
  return TRACE_ALPHABET[(value >> 6) & 63] + TRACE_ALPHABET[value & 63];
}
