import { nowMs } from '../../base/page/page-clock';
import { getRepresentation, type Representation } from '../../media/representations/representation';
import { getChunkStartTime } from '../../media/segments/chunk-timing';
import { FragmentInfo, FragmentType } from '../../media/segments/fragment-info';
import { MediaChunk } from '../../media/segments/media-chunk';
import type { MediaTime } from '../../media/time-lines';
import type { LoaderPolicy } from '../loader-policy';
import { RequestState, type SegmentRequest } from '../requests/segment-request';
import { AppendedFormats } from './appended-formats';
import { BufferedMedia } from './buffered-media';
import type { TimestampMapper } from './fmp4-timestamp-processor';
import { fixInitSegment } from './init-segment-fixes';
import { TOLERANCE } from './media-changes';
import { MediaDataProcessor } from './media-data-processor';

/**
 * Pause before lost media is fetched again. Without it, a browser that throws everything away would be fed at the
 * speed of the network.
 */
const RETURN_PAUSE_MS = 300;
/**
 * Lost media is fetched again only within this share of what the browser keeps. More would soon be thrown away again.
 */
const RETURN_SHARE = 0.7;

/** The audio or the video of one playback, between its requests and its source buffer. */
export class StreamTrack {
  /** In the order in which they were sent. Their data reaches the processor in the same order. */
  requests: SegmentRequest[] = [];
  readonly processor: MediaDataProcessor;
  /** The next request continues after this piece: the last one requested, or a marker of length 0. */
  nextFragment: FragmentInfo | null = null;
  lastAppended: FragmentInfo | null = null;
  previousAppended: FragmentInfo | null = null;
  /** Start of the segment that was last appended in part. It is read from the data, as the index may be seconds off. */
  begunSegmentStart: MediaTime = 0;
  /** Cleared by the loader with each new media source. */
  readonly appendedFormats = new AppendedFormats();
  readonly buffered = new BufferedMedia(this);
  /** Whether anything was appended to the current media source. Set by the loader. */
  hasAppended = false;
  /** Bytes per second of the best format appended so far. */
  maxAppendedBitrate: number;
  /** How long the last completed request took. `lastAnswerTime` is when it ended, in milliseconds. */
  lastRequestSeconds = 0;
  lastAnswerTime = 0;
  private lastReturnTime = 0;
  /** Whether the track is still waiting for the first segment of the live head. */
  headPending: boolean;
  /** -1 until the first segment of the live head has arrived. */
  headSequenceNumber = -1;
  /** Media time at which a track that follows a live head starts. */
  headStartTime: number;

  constructor(
    private readonly policy: LoaderPolicy,
    /** The stream that the track fetches now. The loader replaces it when it chooses another format. */
    public representation: Representation,
    mapTimestamp: TimestampMapper,
  ) {
    this.processor = new MediaDataProcessor(policy, mapTimestamp);
    this.maxAppendedBitrate = representation.info.byteRate;
    this.headPending = representation.isManifestless();
    this.headStartTime = this.headPending ? 0 : Number.NaN;
  }

  enqueueRequest(request: SegmentRequest): void {
    const { fragments } = request.info;
    this.requests.push(request);
    this.nextFragment = fragments[fragments.length - 1];
  }

  /** Passes received data on to the processor. Only the first request may do so before it is complete. */
  collectFinishedRequests(): void {
    while (this.requests[0]?.state === RequestState.Complete) {
      const request = this.requests.shift()!;
      this.deliverSlices(request);
      this.lastAnswerTime = request.timing.lastProgressTime;
      this.lastRequestSeconds = (this.lastAnswerTime - request.timing.startTime) / 1000;
    }
    if (this.requests.length) this.deliverSlices(this.requests[0]);
  }

  private deliverSlices(request: SegmentRequest): void {
    if (!request.hasPendingSlices()) return;
    request.fedData = true;
    for (const slice of request.slicer!.takeSlices()) this.dispatchSlice(request, slice);
  }

  private dispatchSlice(request: SegmentRequest, chunk: MediaChunk): void {
    switch (chunk.info.type) {
      case FragmentType.Init:
      case FragmentType.Index:
        this.feedSlice(chunk);
        break;
      case FragmentType.Media:
        this.processor.queueProcessedChunks(request, chunk);
        break;
      case FragmentType.Data:
        this.dispatchUnindexedMedia(request, chunk);
        break;
    }
  }

  /** Splits media that was requested together with the index into segments, now that the index is known. */
  private dispatchUnindexedMedia(request: SegmentRequest, chunk: MediaChunk): void {
    const representation = getRepresentation(chunk.info);
    if (!representation.isInitialized()) {
      // The headers were first in this response, so they must be unreadable. Another format has to start from the
      // beginning.
      representation.errorCode = 'fmt.unparseable';
      this.nextFragment = null;
      return;
    }
    const parts = representation.splitChunk(chunk);
    if (isSamePiece(chunk.info, this.nextFragment)) this.nextFragment = parts[parts.length - 1].info;
    for (const part of parts) this.dispatchSlice(request, part);
  }

  /** Passes a piece of the headers on to its representation. */
  feedSlice(chunk: MediaChunk): void {
    if (chunk.info.type === FragmentType.Init) fixInitSegment(chunk, this.policy);
    if (chunk.info.isHeaderFragment()) getRepresentation(chunk.info).processHeaderChunk(chunk);
  }

  recordAppended(chunk: MediaChunk): void {
    const { info } = chunk;
    const { startTime: start, duration, endsSegment } = info;
    const segment = { start, end: start + duration };
    this.buffered.noteAppended({ ...this.appendedFormats.add(chunk), segment, endsSegment });
    if (!info.offset && !endsSegment) {
      const ownBytes = chunk.buffer.subarray(chunk.range.start, chunk.range.end + 1);
      this.begunSegmentStart = getChunkStartTime(new MediaChunk(info, ownBytes));
    }
    if (this.lastAppended) this.previousAppended = this.lastAppended;
    this.lastAppended = info;
    this.maxAppendedBitrate = Math.max(this.maxAppendedBitrate, info.stream.info.byteRate);
  }

  getDuration(): number {
    return this.representation.index.getEndTime();
  }

  /** Makes the next request begin at `time`, unless known data covers it already. Returns where the track continues. */
  setNextFragmentForTime(time: number): number {
    const queuedStart = this.getQueuedStartTime(time);
    if (queuedStart >= 0) return queuedStart;
    const [next] = this.representation.getRequestForTime(time).fragments;
    this.nextFragment = next;
    if (this.isLastAppendedEndOfStream()) this.lastAppended = null;
    return next.startTime;
  }

  /** Start of the segment at `time`; NaN unless the known pieces lead there without a gap. */
  getQueuedStartTime(time: number, lastBefore = false): number {
    if (!this.nextFragment?.length) return Number.NaN;
    const known = this.getKnownFragments();
    const starts = known.map((fragment) => fragment.pieceStart <= time);
    const index = lastBefore
      ? starts.lastIndexOf(true)
      : known.findIndex((fragment, i) => starts[i] && fragment.startTime + fragment.duration >= time);
    const isReachable = index >= 0 && this.isContiguousFrom(known, lastBefore ? index : 0);
    return isReachable ? known[index].startTime : Number.NaN;
  }

  /** Last appended, queued and requested pieces, in the order of the stream. */
  getKnownFragments(): FragmentInfo[] {
    let known = this.processor.getQueuedInfos();
    if (this.lastAppended) known.unshift(this.lastAppended);
    for (const request of this.requests) {
      for (const fragment of request.info.fragments) {
        if (request.fedData) known = known.filter((entry) => !covers(fragment, entry));
        if (fragment.type === FragmentType.Media || fragment.type === FragmentType.Data) known.push(fragment);
      }
    }
    const { nextFragment } = this;
    if (nextFragment && !isSameEnd(nextFragment, known[known.length - 1])) known.push(nextFragment);
    return known;
  }

  /**
   * After a seek back, the segments behind `fragment` may be buffered already. Returns the last one of them, or undefined
   * if the next segment has to be fetched.
   */
  findBufferedSegment({ type, pieceEnd, endsSegment }: FragmentInfo): FragmentInfo | undefined {
    const { representation, buffered, appendedFormats } = this;
    if (!endsSegment || type !== FragmentType.Media || !representation.isRangeIndexed()) return undefined;
    const { index, info } = representation;
    const bufferedEnd = Math.min(buffered.getPlayableEnd(pieceEnd), buffered.getFetchedEnd(pieceEnd));
    // A better picture may replace a lower one. Sound stays.
    const end = appendedFormats.findBelow(info.video ? info.byteRate : 0, pieceEnd, bufferedEnd);
    if (!(end > pieceEnd + TOLERANCE)) return undefined;
    const found = index.getSegmentNumberAt(end - TOLERANCE);
    const isWhole = index.getSegmentStartTime(found) + index.getDuration(found) < end + TOLERANCE;
    const start = index.getSegmentStartTime(isWhole ? found : found - 1);
    if (start < pieceEnd - TOLERANCE) return undefined;
    return this.getWholeSegment(start + TOLERANCE);
  }

  /** Makes the next request begin at `time`, up to which everything is buffered. At the end of the video, none follows. */
  continueAt(time: MediaTime): void {
    const { representation } = this;
    const isEnd = representation.isRangeIndexed() && time > representation.index.getEndTime() - TOLERANCE;
    this.nextFragment = isEnd ? this.getWholeSegment(time) : null;
    if (!isEnd) this.setNextFragmentForTime(time);
  }

  /** If this becomes `nextFragment`, the next request begins behind the segment at `time`. */
  private getWholeSegment(time: MediaTime): FragmentInfo {
    const [start] = this.representation.getRequestForTime(time).fragments;
    return this.representation.getContinuationRequest(start, start.range!.length)!.fragments[0];
  }

  /** Fetches media next that the browser has thrown away ahead of playback. */
  returnToLostMedia(currentTime: number): void {
    const lost = this.buffered.findLost(currentTime, this.getFeedTime());
    const isNear = lost < currentTime + RETURN_SHARE * this.buffered.memoryLimit.getSeconds();
    if (!isNear || this.headPending || nowMs() < this.lastReturnTime + RETURN_PAUSE_MS) return;
    this.lastReturnTime = nowMs();
    this.clearTrack();
    // Some browsers also remove the last frame of the segment before. Fetching that segment again would interrupt its
    // playback.
    this.setNextFragmentForTime(lost + TOLERANCE);
  }

  /** All media up to this time was appended, except for holes. */
  private getFeedTime(): number {
    const waiting = this.processor.peekFirstOutput()?.info ?? this.requests[0]?.info.fragments[0];
    const piece = waiting ?? this.nextFragment;
    if (!piece) return Number.NaN;
    if (!piece.range) {
      const { index } = piece.stream;
      const duration = index.getDuration(piece.sequenceNumber);
      // The next segment of a live stream isn't listed yet.
      if (!(duration > 0)) return index.getEndTime();
      return index.getSegmentStartTime(piece.sequenceNumber) + (waiting || !piece.length ? 0 : duration);
    }
    if (waiting) return waiting.pieceStart;
    // A marker doesn't say how much of its segment was requested.
    const pieces = getRepresentation(piece).getFragmentsInRange(piece);
    return pieces[pieces.length - 1].pieceEnd;
  }

  isContiguousFrom(fragments: readonly FragmentInfo[], index: number): boolean {
    if (!fragments.length) return false;
    return fragments.every((fragment, i) => i <= index || fragments[i - 1].isAdjacentFragment(fragment));
  }

  /** Bytes that are requested, or wait to be appended. */
  getQueuedTrackBytes(): number {
    return this.processor.getQueuedProcessorBytes() + this.getExpectedBytes();
  }

  getExpectedBytes(): number {
    return this.requests.reduce(
      (bytes, { slicer, info }) =>
        bytes + (slicer?.expectedLength ? slicer.getTransportBytesLeft() : info.getExpectedBytes()),
      0,
    );
  }

  clearTrack(): void {
    this.dropAllRequests();
    this.processor.clearOutput();
  }

  /** Cancels a request and all later ones. The next request continues right after the received data. */
  dropRequest(request: SegmentRequest): void {
    const position = this.requests.indexOf(request);
    if (position < 0) {
      this.releaseRequest(request);
      return;
    }
    for (const dropped of this.requests.splice(position).reverse()) this.releaseRequest(dropped);
    this.nextFragment = makeResumeMarker(request);
  }

  /**
   * Leaves out a segment that no server has. Playback gets a hole of this duration, and the next segment is requested.
   */
  skipSegment(request: SegmentRequest, duration: number): void {
    const [lost] = request.info.fragments;
    this.dropRequest(request);
    this.nextFragment = lost;
    const start = this.processor.skipSegment(lost, duration);
    this.appendedFormats.addStretch(lost.stream.info, start, start + duration);
  }

  /** Cancels the running requests and drops an incomplete segment, so that another format can begin it again. */
  restartSegment(): void {
    if (this.requests.length) this.dropRequest(this.requests[0]);
    if (!this.nextFragment) return;
    const [piece] = getRepresentation(this.nextFragment).getFragmentsInRange(this.nextFragment);
    const { output } = this.processor;
    while (output[output.length - 1]?.info.isSameFragment(piece)) output.pop();
    const { type, stream, range, sequenceNumber, startTime } = piece;
    // The first segment of a video is requested together with the headers.
    const isFirst = !startTime && !this.lastAppended;
    this.nextFragment = isFirst ? null : new FragmentInfo(type, stream, range, sequenceNumber, startTime, 0, 0, 0);
  }

  dropAllRequests(): void {
    const dropped = this.requests;
    this.requests = [];
    this.nextFragment = null;
    for (const request of dropped) this.releaseRequest(request);
  }

  private releaseRequest(request: SegmentRequest): void {
    if (request.fedData) this.processor.resetProcessor(request.info);
    request.dispose();
  }

  hasNearlyDoneRequest(): boolean {
    return this.requests.some(({ state }) => state >= RequestState.NearlyDone);
  }

  hasPendingFormatSwitch(): boolean {
    return !!this.nextFragment && this.nextFragment.stream !== this.representation;
  }

  hasPendingUpswitch(): boolean {
    const { representation, nextFragment } = this;
    return (
      this.hasPendingFormatSwitch() &&
      representation.isInitialized() &&
      nextFragment!.stream.info.byteRate < representation.info.byteRate
    );
  }

  /** Whether the known media ends within `windowSeconds` after `time`. */
  bufferedEndWithin(time: number, windowSeconds: number): boolean {
    const last = this.processor.peekLastOutput()?.info ?? this.lastAppended;
    return !!last && !last.endOfStream && last.pieceEnd > time && last.pieceEnd < time + windowSeconds;
  }

  /** Whether the next segment has already left the live window. */
  isNextBeforeWindow(): boolean {
    const number = this.nextFragment?.sequenceNumber ?? -1;
    return number !== -1 && number < this.representation.index.getFirstSegmentNumber();
  }

  /**
   * Corrects the number of the next segment by that of the last received one. The number of the live head is known only
   * from its data, and the server skips segments that were never made.
   */
  fixNextSequenceNumber(): void {
    const { nextFragment } = this;
    const last = this.processor.peekLastOutput()?.info;
    if (nextFragment && last?.type === FragmentType.Media && nextFragment.sequenceNumber < last.sequenceNumber) {
      nextFragment.sequenceNumber = last.sequenceNumber;
    }
  }

  hasPeakShaveRequest(): boolean {
    return this.requests.some((request) => request.peakShaveCandidate);
  }

  /** Nothing more will be appended. What came last needn't end the stream: the segment that does so may never come. */
  hasReachedEnd(): boolean {
    const { nextFragment: next, processor, requests } = this;
    const isAllAppended = !!next && !requests.length && !processor.output.length;
    return this.isLastAppendedEndOfStream() || (isAllAppended && getRepresentation(next).isEndOfStream(next));
  }

  isLastAppendedEndOfStream(): boolean {
    const { lastAppended } = this;
    return !!lastAppended && getRepresentation(lastAppended).isEndOfStream(lastAppended);
  }
}

function isSamePiece(piece: FragmentInfo, other: FragmentInfo | null): boolean {
  return (
    piece.isSameFragment(other) &&
    piece.range?.start === other!.range?.start &&
    piece.range?.end === other!.range?.end &&
    piece.offset === other!.offset &&
    piece.length === other!.length
  );
}

/** Whether both are pieces of one segment. In a file they must also end at the same byte. */
function isSameEnd(fragment: FragmentInfo, other: FragmentInfo | undefined): boolean {
  return fragment.isSameFragment(other, getRepresentation(fragment).isRangeIndexed());
}

/** Whether `entry` is a part of what `fragment` fetches. */
function covers(fragment: FragmentInfo, entry: FragmentInfo): boolean {
  if (entry.stream !== fragment.stream) return false;
  const start = fragment.offset;
  const end = start + fragment.length;
  const entryEnd = entry.offset + entry.length;
  if (fragment.range && entry.range) {
    const shift = entry.range.start - fragment.range.start;
    return entry.offset + shift >= start && entryEnd + shift <= end;
  }
  return (
    entry.sequenceNumber === fragment.sequenceNumber &&
    entry.offset >= start &&
    (entryEnd <= end || fragment.endsSegment)
  );
}

/** Marks where the track continues after a dropped request. Null if it has to find its place again. */
function makeResumeMarker(request: SegmentRequest): FragmentInfo | null {
  const [first] = request.info.fragments;
  const received = request.slicer?.lastDelivered;
  if ((received ?? first).isHeaderFragment()) return null;
  const { type, stream, range, sequenceNumber, startTime, duration, offset, length } = received ?? first;
  return received
    ? new FragmentInfo(type, stream, range, sequenceNumber, startTime + duration, 0, offset + length, 0)
    : new FragmentInfo(type, stream, range, sequenceNumber, startTime, 0, offset, 0);
}
