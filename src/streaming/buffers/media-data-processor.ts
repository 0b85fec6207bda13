import { EventPublisher } from '../../base/events/event-publisher';
import { ContainerType, isMp4Format } from '../../media/media-format';
import { getInitTimescale } from '../../media/mp4/box-reader';
import { Mp4BoxType } from '../../media/mp4/box-types';
import { getRepresentation } from '../../media/representations/representation';
import type { SegmentRequestInfo } from '../../media/segment-request-info';
import { byteRangeFromLength } from '../../media/segments/byte-range';
import {
  getChunkDuration,
  getChunkStartTime,
  getChunkTimescale,
  setChunkStartTime,
} from '../../media/segments/chunk-timing';
import { type FragmentInfo, FragmentType } from '../../media/segments/fragment-info';
import type { Cuepoint } from '../../media/segments/live-metadata';
import { MediaChunk } from '../../media/segments/media-chunk';
import type { SegmentRecord } from '../../media/segments/segment-index';
import { toBytes } from '../../media/untrusted-data';
import { voidProjectionElements } from '../../media/webm/video-track-edits';
import { LiveSegmentReporter } from '../live/live-segment-reporter';
import type { LoaderPolicy } from '../loader-policy';
import type { SegmentRequest } from '../requests/segment-request';
import { Fmp4TimestampProcessor, type TimestampMapper } from './fmp4-timestamp-processor';
import { FragmentDurationRewriter } from './fragment-duration-rewriter';

type Details = Record<string, string>;

export type MediaDataProcessorEvents = {
  error: [details: Details];
  timestamprewrite: [details: Details];
  segmentinfo: [segment: SegmentRecord];
  placeholderinfo: [segment: SegmentRecord];
  placeholderrollback: [segment: SegmentRecord];
  cuepoint: [cuepoint: Cuepoint, sequenceNumber: number];
};

/** In seconds. Calculated times may be inexact by less than this. */
const LEAST_OVERLAP = 1e-6;
/**
 * In seconds. A segment fits the buffered one behind it if the gap or overlap between them is smaller than this: viewers
 * hardly notice by how much its picture then becomes slower or faster.
 */
const MOST_OVERLAP = 0.3;

/** The start times of so many segments are remembered: more than browsers keep in a buffer. */
const MOST_TIMES = 1000;

const firstNumber = (...values: number[]) => values.find((value) => !Number.isNaN(value)) ?? Number.NaN;

/** Checks the received media of one track, corrects its timestamps if necessary, and queues it for appending. */
export class MediaDataProcessor extends EventPublisher<MediaDataProcessorEvents> {
  /** Media that is ready to append. The loader takes it from the start of the list. */
  output: MediaChunk[] = [];
  /** The second at which the next data must start; NaN if it simply follows the data before. */
  pendingStartTime = Number.NaN;
  /** For the video: the processor of the audio, so that the two tracks don't drift apart. Null for the audio. */
  peerProcessor: MediaDataProcessor | null = null;

  private readonly timestampProcessor: Fmp4TimestampProcessor | null;
  private readonly segmentReporter: LiveSegmentReporter;
  private readonly durationRewriter = new FragmentDurationRewriter((mismatch) => {
    if (!this.policy.reportTimestampRewrite) return;
    this.policy.reportTimestampRewrite = false;
    this.publish('timestamprewrite', { ...mismatch });
  });
  private expectedNextStart = Number.NaN;
  /** Number of the last segment whose time was set. */
  private lastNumber = -1;
  /** Where each segment begins that was requested by its number, in seconds. */
  private readonly startTimes = new Map<number, number>();
  /**
   * How many milliseconds longer than announced all segments were up to here. After a seek to a place that isn't known
   * yet, the sum begins again at 0.
   */
  private durationDriftMs = 0;
  private previousInfo: FragmentInfo | null = null;
  private lastCompleteFragment: FragmentInfo | null = null;

  constructor(
    private readonly policy: LoaderPolicy,
    private readonly mapTimestamp: TimestampMapper,
  ) {
    super();
    this.timestampProcessor = policy.streamingDebug ? new Fmp4TimestampProcessor(policy, mapTimestamp) : null;
    this.segmentReporter = new LiveSegmentReporter(policy, this.timestampProcessor, {
      onSegment: (segment) => this.publish('segmentinfo', segment),
      onPlaceholder: (segment) => this.publish('placeholderinfo', segment),
      onPlaceholderRollback: (segment) => this.publish('placeholderrollback', segment),
      onCuepoint: (cuepoint, sequenceNumber) => this.publish('cuepoint', cuepoint, sequenceNumber),
    });
  }

  queueProcessedChunks(request: SegmentRequest, chunk: MediaChunk): void {
    this.output.push(...this.processChunk(request, chunk));
  }

  processChunk(request: SegmentRequest, chunk: MediaChunk): MediaChunk[] {
    const representation = getRepresentation(chunk.info);
    if (!chunk.verify() || representation.isIndexIncomplete()) this.reportError(chunk, { verification: '1' });
    if (chunk.mayCarryInit && chunk.info.stream.info.video) representation.setMeshProjection(chunk.getBufferView());
    if (chunk.info.endsSegment) this.lastCompleteFragment = chunk.info;

    const timedChunk = representation.isRangeIndexed() ? chunk : this.joinSequence(request, chunk);
    return timedChunk ? this.correctDuration(timedChunk) : [];
  }

  private reportError({ info }: MediaChunk, details: Details): void {
    this.publish('error', { ...info.getFragmentDebugInfo(), ...details });
  }

  /**
   * Makes a segment that was requested by its number continue the one before it. Returns null if the data isn't ready
   * to append yet.
   */
  private joinSequence(request: SegmentRequest, chunk: MediaChunk): MediaChunk | null {
    const { info } = chunk;
    const { containerType, video } = info.stream.info;
    if (video && chunk.mayCarryInit && containerType === ContainerType.WEBM) {
      voidProjectionElements(chunk.getBufferView());
    }
    this.segmentReporter.applyMetadata(info);
    this.checkContinuity(info);
    const timedChunk = this.timestampProcessor
      ? this.passThrough(this.timestampProcessor, request, chunk)
      : this.moveChunk(chunk);
    if (timedChunk) this.segmentReporter.followChunk(timedChunk, info, request.info);
    return timedChunk;
  }

  /** Returns whether the piece continues the one before it. If not, forgets the timing of the earlier pieces. */
  private checkContinuity(info: FragmentInfo): boolean {
    const continues = this.isContinuedBy(info);
    this.previousInfo = info;
    if (continues) return true;
    const next = this.lastNumber + 1;
    // Playback may come back to this place, to a segment whose time isn't listed yet.
    if (this.expectedNextStart >= 0 && !this.startTimes.has(next)) this.startTimes.set(next, this.expectedNextStart);
    this.timestampProcessor?.reset();
    this.expectedNextStart = Number.NaN;
    this.durationDriftMs = this.getKnownDrift(info);
    return false;
  }

  private isContinuedBy(info: FragmentInfo): boolean {
    const previous = this.previousInfo;
    if (!previous) return true;
    if (this.policy.disableNonContiguous) return previous.isContiguousFragment(info, true);
    // Compares the numbers, too: a segment whose times are unknown counts as ending at 0, where the first one begins.
    const isEarlier = info.sequenceNumber >= 0 && info.sequenceNumber < previous.sequenceNumber;
    return !isEarlier && previous.isAdjacentFragment(info);
  }

  /**
   * Call when the next request begins at `info`. After a seek, the video may arrive before the audio. Without this call,
   * that video would be stretched by the drift that the audio had before the seek.
   */
  prepareFor(info: FragmentInfo): void {
    if (!this.isContinuedBy(info)) this.durationDriftMs = this.getKnownDrift(info);
  }

  /** Returns the number of the last segment that begins at `time` or before; NaN if none is known. */
  findNumberAt(time: number): number {
    let found = Number.NaN;
    for (const [number, start] of this.startTimes) {
      if (start <= time && !(start <= this.getStartTime(found))) found = number;
    }
    return found;
  }

  /**
   * How many milliseconds later than announced this segment begins or, if it was lost, ends. 0 if its place isn't known
   * yet.
   */
  private getKnownDrift({ duration, sequenceNumber, startTime, stream: { index } }: FragmentInfo): number {
    // A mere marker has no duration, and a segment that isn't listed yet has no time. It follows the last listed one.
    const isListed = duration > 0 || sequenceNumber <= index.getLastSegmentNumber();
    const seconds = duration || index.getDuration(sequenceNumber) || Number.NaN;
    const start = firstNumber(this.getStartTime(sequenceNumber), this.getStartTime(sequenceNumber + 1) - seconds);
    return 1000 * (start - (isListed ? startTime : index.getEndTime())) || 0;
  }

  private passThrough(
    processor: Fmp4TimestampProcessor,
    request: SegmentRequest,
    chunk: MediaChunk,
  ): MediaChunk | null {
    const { info } = chunk;
    const hasStart = !Number.isNaN(processor.nextDecodeTime) || !Number.isNaN(processor.pendingStart);
    if (!Number.isNaN(this.pendingStartTime) || !hasStart) {
      processor.pendingStart = firstNumber(this.pendingStartTime, this.expectedNextStart, info.startTime);
      processor.applyPendingStartTime();
      this.pendingStartTime = Number.NaN;
    }
    const firstBox = processor.process(toBytes(chunk.getChunkDataView()));
    if (info.endsSegment && processor.isInsideBox() && !this.policy.noIncompleteParseError) {
      this.reportError(chunk, { partialbox: '1' });
    }
    const startsNewBurst =
      firstBox === Mp4BoxType.sidx || (this.policy.noMp4HoldbackChunk && firstBox === Mp4BoxType.skip);
    request.timing.packetTrain?.takeRecord(info.offset > 0 && !startsNewBurst, info.endsSegment);
    return this.isHeldBack(processor, info) ? null : this.takeProcessedChunk(processor, chunk);
  }

  /**
   * Whether data must wait before it is appended: until the media of a fragment is complete, or at least until its
   * timestamp was rewritten.
   */
  private isHeldBack(processor: Fmp4TimestampProcessor, info: FragmentInfo): boolean {
    const needsWholeFragments = this.policy.bufferStreamedMdat && this.policy.subfragmentedFmp4;
    return needsWholeFragments ? !processor.mdatSeen && !info.endsSegment : Number.isNaN(processor.fragmentStart);
  }

  private takeProcessedChunk(processor: Fmp4TimestampProcessor, { info, mayCarryInit }: MediaChunk): MediaChunk | null {
    const output = processor.takeOutput(info.stream.info.byteRate);
    if (!output) return null;
    const { buffer, start, length } = output;
    const offset = info.offset + info.length - processor.carried.length - length;
    return new MediaChunk(
      info.sliceFragmentInfo(offset, length, info.endsSegment),
      buffer,
      byteRangeFromLength(start, length),
      byteRangeFromLength(0, buffer.length),
      mayCarryInit && (!this.policy.coalesceSliceBuffers || offset === 0),
    );
  }

  /** Changes the start time of a chunk that has arrived as a whole, so that it continues the media before it. */
  private moveChunk(chunk: MediaChunk): MediaChunk {
    const { sequenceNumber, startTime } = chunk.info;
    // Whether this segment comes right after the last one. False for a segment that arrives a second time, and for the
    // newest segment of a live stream while its number isn't known.
    const follows = sequenceNumber === this.lastNumber + 1;
    this.lastNumber = sequenceNumber;
    this.forgetOldTimes();
    const knownStart = this.getStartTime(sequenceNumber);
    const start = this.policy.shrinkLiveTimestamps
      ? this.mapTimestamp(getChunkStartTime(chunk), 1, sequenceNumber, follows ? this.expectedNextStart : knownStart)
      : firstNumber(this.pendingStartTime, this.expectedNextStart, knownStart, startTime);
    this.pendingStartTime = Number.NaN;
    if (setChunkStartTime(chunk, start)) this.expectedNextStart = start + getChunkDuration(chunk);
    else this.reportError(chunk, { smst: '1' });
    this.startTimes.set(sequenceNumber, getChunkStartTime(chunk));
    this.startTimes.delete(sequenceNumber - MOST_TIMES);
    return chunk;
  }

  /**
   * Whether this segment was the last to arrive, and the one after it had arrived before, as after a seek back. False
   * if this segment is so long that the next one has lost its start.
   */
  continuesWithKnown(sequenceNumber: number): boolean {
    const distance = this.getStartTime(sequenceNumber + 1) - this.expectedNextStart;
    const isLast = sequenceNumber === this.lastNumber && this.startTimes.has(sequenceNumber);
    return isLast && Math.abs(distance) < MOST_OVERLAP;
  }

  /** After a jump to the newest segments, some of them arrive a second time, and get other times. */
  private forgetOldTimes(): void {
    if (!this.policy.shrinkLiveTimestamps && !Number.isNaN(this.pendingStartTime)) this.startTimes.clear();
  }

  /** Returns where this segment begins. NaN if that is unknown, as for the newest one while it has no number. */
  getStartTime(sequenceNumber: number): number {
    return (sequenceNumber >= 0 ? this.startTimes.get(sequenceNumber) : undefined) ?? Number.NaN;
  }

  /**
   * Leaves a gap for a segment that never arrives: the next one starts `duration` seconds later. Returns where the
   * missing segment would have begun.
   */
  skipSegment(lost: FragmentInfo, duration: number): number {
    // Whether the missing segment comes right after the last one. False if it is skipped a second time, for example
    // after a seek.
    const follows = this.checkContinuity(lost) && lost.sequenceNumber !== this.lastNumber;
    this.forgetOldTimes();
    const knownStart = firstNumber(this.getStartTime(lost.sequenceNumber), lost.startTime);
    const start = firstNumber(this.pendingStartTime, (follows && this.getNextMediaTime()) || knownStart);
    this.timestampProcessor?.reset();
    this.pendingStartTime = Number.NaN;
    // After a seek back, the next segment may be buffered already.
    const end = start + duration;
    const next = this.getStartTime(lost.sequenceNumber + 1);
    const isOutdated = follows && Math.abs(next - end) >= MOST_OVERLAP;
    this.expectedNextStart = isOutdated ? end : firstNumber(next, end);
    this.lastNumber = lost.sequenceNumber;
    return start;
  }

  private correctDuration(chunk: MediaChunk): MediaChunk[] {
    const { info } = chunk;
    const isFragmentHeader = info.offset === 0 || this.durationRewriter.heldChunk;
    if (isFragmentHeader && isMp4Format(info.stream.info)) {
      const isRangeIndexed = getRepresentation(info).isRangeIndexed();
      const correction = isRangeIndexed ? 0 : this.findCorrection(chunk);
      if (correction) return this.changeDuration(chunk, correction);
      if (isRangeIndexed && this.policy.segmentAlignedAppends) {
        // The index counts in seconds. The media may count in other units, so the duration is converted.
        const { index, initData } = info.stream;
        const ticks = index.getDuration(info.sequenceNumber) * getInitTimescale(initData!);
        return this.durationRewriter.rewriteFragmentDuration(chunk, Math.round(ticks));
      }
    }
    return this.durationRewriter.flushPendingJoin(chunk);
  }

  /** Returns by how many seconds this segment has to become longer or, if negative, shorter. */
  private findCorrection(chunk: MediaChunk): number {
    const { sequenceNumber, stream } = chunk.info;
    const hasDrifted = this.measureDrift(chunk);
    const nextStart = this.startTimes.get(sequenceNumber + 1);
    const correction = hasDrifted ? -this.getDriftFromPeer() / 1000 : 0;
    if (!nextStart) return correction;
    // After a seek back, the next segment may be buffered already. This one then ends where that begins. If it overlaps
    // the next one by a single tick, Chromium drops that one's whole picture.
    const gap = nextStart - getChunkStartTime(chunk) - getChunkDuration(chunk);
    const isWrong = hasDrifted || gap < -LEAST_OVERLAP;
    // If it would still end too far from there, the next segment will be fetched again.
    if (Math.min(Math.abs(gap), Math.abs(gap - correction)) >= MOST_OVERLAP) return correction;
    return stream.info.video && isWrong ? gap : 0;
  }

  /**
   * Measures how much longer this segment is than announced. Returns whether video and audio have drifted too far
   * apart.
   */
  private measureDrift(chunk: MediaChunk): boolean {
    const { info } = chunk;
    const { trackAvSyncDrift, streamingDebug, maxAvSyncDriftMs } = this.policy;
    const isMeasured =
      trackAvSyncDrift &&
      !streamingDebug &&
      info.type === FragmentType.Media &&
      info.duration &&
      !chunk.carriesNewInitSegment();
    if (!isMeasured) return false;
    this.durationDriftMs += 1000 * (getChunkDuration(chunk) - info.duration);
    return !!this.peerProcessor && Math.abs(this.getDriftFromPeer()) >= maxAvSyncDriftMs;
  }

  private getDriftFromPeer(): number {
    return this.durationDriftMs - this.peerProcessor!.durationDriftMs;
  }

  private changeDuration(chunk: MediaChunk, correction: number): MediaChunk[] {
    const target = getChunkDuration(chunk) + correction;
    const chunks = this.durationRewriter.rewriteFragmentDuration(chunk, target * getChunkTimescale(chunk));
    // A chunk that couldn't be rewritten is returned unchanged.
    if (!chunks.length || chunks.includes(chunk)) return chunks;
    this.publish('timestamprewrite', {
      ...chunk.info.getFragmentDebugInfo(),
      fds: target.toFixed(3),
      com: this.durationDriftMs.toFixed(3),
    });
    this.expectedNextStart += correction;
    this.durationDriftMs += 1000 * correction;
    return chunks;
  }

  /**
   * Prepares for new data after a request was dropped that had already delivered some. The new data starts where that
   * request began.
   */
  resetProcessor(droppedInfo: SegmentRequestInfo): void {
    this.segmentReporter.reset();
    const processor = this.timestampProcessor;
    if (!processor) return;
    const start = firstNumber(this.pendingStartTime, getResumeTime(processor, droppedInfo));
    processor.reset();
    this.previousInfo = this.lastCompleteFragment;
    this.pendingStartTime = start;
  }

  /** Where the next media starts, in seconds; 0 before the first data. */
  getNextMediaTime(): number {
    return (this.timestampProcessor?.getNextDecodeTime() ?? this.expectedNextStart) || 0;
  }

  clearOutput(): void {
    this.output = [];
    this.durationRewriter.heldChunk = null;
  }

  /** The memory that the queued chunks take, in bytes. Chunks in the same buffer count it only once. */
  getQueuedProcessorBytes(): number {
    const { output } = this;
    if (!output.length) return 0;
    const { heldChunk } = this.durationRewriter;
    return output.reduce(
      (bytes, chunk, i) => (chunk.buffer === output[i - 1]?.buffer ? bytes : bytes + chunk.buffer.length),
      heldChunk?.buffer.length ?? 0,
    );
  }

  /** Whether this memory still holds media that has to be appended. */
  needsMemory(memory: ArrayBufferLike): boolean {
    const { heldChunk } = this.durationRewriter;
    return [...this.output, heldChunk].some((chunk) => chunk?.buffer.buffer === memory);
  }

  peekFirstOutput(): MediaChunk | null {
    return this.output[0] ?? null;
  }

  peekLastOutput(): MediaChunk | null {
    return this.output[this.output.length - 1] ?? null;
  }

  getQueuedInfos(): FragmentInfo[] {
    return this.output.map(({ info }) => info);
  }
}

function getResumeTime(processor: Fmp4TimestampProcessor, { fragments: [first] }: SegmentRequestInfo): number {
  if (first.range) return first.startTime;
  const { startTime } = processor.getFragmentTiming();
  return Number.isNaN(startTime) ? processor.getNextDecodeTime() : startTime;
}
