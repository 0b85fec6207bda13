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
import { DroppedAudio } from './dropped-audio';
import type { TimestampMapper } from './fmp4-timestamp-processor';
import { covers, isSameEnd, isSamePiece, makeResumeMarker, markStart } from './fragment-pieces';
import { fixInitSegment } from './init-segment-fixes';
import { TOLERANCE } from './media-changes';
import { MediaDataProcessor } from './media-data-processor';

/**
 * Milliseconds to wait before media that the browser has thrown away is requested again. Without this pause, a browser
 * that throws everything away would load the same media again and again.
 */
const RETURN_PAUSE_MS = 300;
/**
 * Browsers keep media only for some time ahead of playback. Lost media is requested again only within this share of
 * that time: if it were further ahead, it would soon be thrown away again.
 */
const RETURN_SHARE = 0.7;

/** The audio or the video of one playback: what was requested, has arrived, and was appended to the source buffer. */
export class StreamTrack {
  /** The running requests, in the order in which they were sent. Their data reaches the processor in the same order. */
  requests: SegmentRequest[] = [];
  readonly processor: MediaDataProcessor;
  /**
   * The next request continues after this piece. It is the last requested one, or an empty one that only marks a place.
   */
  nextFragment: FragmentInfo | null = null;
  lastAppended: FragmentInfo | null = null;
  previousAppended: FragmentInfo | null = null;
  /** Start of the segment that was last appended in part. It is read from the data, as the index may be seconds off. */
  begunSegmentStart: MediaTime = 0;
  /** Which format was appended at which time. The loader clears this for each new media source. */
  readonly appendedFormats = new AppendedFormats();
  readonly buffered = new BufferedMedia(this);
  readonly droppedAudio = new DroppedAudio();
  /** Whether anything was appended to the current media source. Set by the loader. */
  hasAppended = false;
  /** Bytes per second of the best format appended so far. */
  maxAppendedBitrate: number;
  /** How long the last completed request took. `lastAnswerTime` is when it ended, in milliseconds. */
  lastRequestSeconds = 0;
  lastAnswerTime = 0;
  private lastReturnTime = 0;
  /** Whether the next request must ask for the newest segment of a live stream, whose number isn't known yet. */
  headPending: boolean;
  /** Number of the live segment with which the track began; -1 until that has arrived. */
  headSequenceNumber = -1;
  /**
   * Media time at which the first segment of a live stream is placed, before anything is known about its time. NaN once
   * that segment has arrived, and for all other streams.
   */
  headStartTime: number;

  /** The number of the segment with which the track must begin, like the other one. -1 once both have begun. */
  sharedNumber = -1;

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

  /**
   * Passes received data on to the processor, in the order of the requests. The data of a request has to wait until all
   * earlier requests are complete.
   */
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
    // If an earlier piece was damaged, the rest of the answer is dropped.
    if (request.isDisposed()) return;
    switch (chunk.info.type) {
      case FragmentType.Init:
      case FragmentType.Index:
        this.feedSlice(chunk);
        break;
      case FragmentType.Media:
        if (!this.fetchDamagedAgain(request, chunk)) this.processor.queueProcessedChunks(request, chunk);
        break;
      case FragmentType.Data:
        this.dispatchUnindexedMedia(request, chunk);
        break;
    }
  }

  /** Some media was requested together with the file's index. Splits it into segments, now that the index is known. */
  private dispatchUnindexedMedia(request: SegmentRequest, chunk: MediaChunk): void {
    const representation = getRepresentation(chunk.info);
    if (!representation.isInitialized()) {
      // The response began with the headers, but they couldn't be read. So the track has to start from the beginning of
      // the file.
      this.dropAnswer(request);
      this.nextFragment = null;
      representation.rejectHeaders(request.requestUrl?.base);
      return;
    }
    const parts = representation.splitChunk(chunk);
    if (isSamePiece(chunk.info, this.nextFragment)) this.nextFragment = parts[parts.length - 1].info;
    for (const part of parts) this.dispatchSlice(request, part);
  }

  /** If the data isn't media, makes the next request fetch it again. Returns false if that has failed too often. */
  private fetchDamagedAgain(request: SegmentRequest, chunk: MediaChunk): boolean {
    const { info } = chunk;
    const { urlFallback } = info.stream;
    if (chunk.verify()) {
      urlFallback.damageCount = 0;
      return false;
    }
    if (!urlFallback.countDamage(request.requestUrl?.base)) return false;
    this.dropAnswer(request);
    this.nextFragment = markStart(info);
    // The number of the newest live segment is read from its data.
    if (info.sequenceNumber < 0) this.headPending = true;
    return true;
  }

  /** Drops a request that may have left the list already, and all later ones. */
  private dropAnswer(request: SegmentRequest): void {
    if (!this.requests.includes(request)) this.requests.unshift(request);
    this.dropRequest(request);
  }

  /** Passes a piece of a file's headers on to the `Representation` that describes the file. */
  feedSlice(chunk: MediaChunk): void {
    if (chunk.info.type === FragmentType.Init) fixInitSegment(chunk, this.policy);
    if (chunk.info.isHeaderFragment()) getRepresentation(chunk.info).processHeaderChunk(chunk);
  }

  recordAppended(chunk: MediaChunk): void {
    const { info } = chunk;
    this.droppedAudio.noteAppended(chunk);
    const { startTime: start, duration, endsSegment, range } = info;
    const span = this.appendedFormats.add(chunk);
    // Only the index of a file has exact times. Segments of a live stream are appended as a whole.
    const segment = range ? { start, end: start + duration } : span;
    this.buffered.noteAppended({ ...span, segment, endsSegment });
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

  /**
   * Makes the next request begin at `time`, unless media for that time was already requested or appended. Returns the
   * start of the segment at which the track continues.
   */
  setNextFragmentForTime(time: number): number {
    const queuedStart = this.getQueuedStartTime(time);
    if (queuedStart >= 0) return queuedStart;
    const [next] = this.representation.getRequestForTime(time).fragments;
    this.nextFragment = next;
    if (!this.requests.length) this.processor.prepareFor(next);
    if (this.isLastAppendedEndOfStream()) this.lastAppended = null;
    return next.startTime;
  }

  /**
   * Returns the start of the segment at `time`, if that segment was requested or appended without a gap before it. NaN
   * if not.
   */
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

  /**
   * Whether queued or requested media continues the buffered media that ends at `bufferedEnd`. After a seek back, the
   * track skips buffered media, so its queue needn't follow `lastAppended`.
   */
  isQueuedAt(bufferedEnd: MediaTime): boolean {
    const first = this.getFirstWaiting();
    if (!first) return false;
    const { startTime, duration } = first;
    return startTime <= bufferedEnd + TOLERANCE && startTime + duration > bufferedEnd + TOLERANCE;
  }

  /**
   * Whether the last segment that was fetched by number ends at `bufferedEnd`, and the next request goes on behind it.
   * A seek in buffered media then changes nothing.
   */
  continuesAt(bufferedEnd: MediaTime): boolean {
    const { lastAppended, processor, representation } = this;
    if (representation.isRangeIndexed() || processor.output.length || !lastAppended) return false;
    const numbers = this.getKnownFragments().map(({ sequenceNumber }) => sequenceNumber);
    const isInRow = numbers.every((n, i) => !i || n === numbers[i - 1] || n === numbers[i - 1] + 1);
    return isInRow && Math.abs(processor.getNextMediaTime() - bufferedEnd) < TOLERANCE;
  }

  /** Returns the first piece that waits to be appended. If none does, the first one that is requested. */
  getFirstWaiting(): FragmentInfo | undefined {
    return this.processor.peekFirstOutput()?.info ?? this.requests[0]?.info.fragments[0];
  }

  /** Whether all that is queued, requested or to be requested next begins after `time`. */
  isBeyond(time: MediaTime): boolean {
    const next = this.getFirstWaiting() ?? this.nextFragment;
    return !!next && next.startTime > time + TOLERANCE;
  }

  /** The piece that was appended last, and all that are queued or requested, in the order of the stream. */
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
   * After a seek back, the segments behind `fragment` may be buffered already. Returns the last of them, or undefined
   * if the next segment has to be fetched.
   */
  findBufferedSegment({ type, sequenceNumber, pieceEnd, endsSegment }: FragmentInfo): FragmentInfo | undefined {
    const { representation, buffered, appendedFormats, processor } = this;
    // When the newest live segment is requested, its times aren't known yet. Nothing is buffered behind it.
    if (!pieceEnd) return undefined;
    const isIndexed = representation.isRangeIndexed();
    const isKnown = isIndexed || processor.continuesWithKnown(sequenceNumber);
    if (!endsSegment || type !== FragmentType.Media || !isKnown || !representation.isInitialized()) return undefined;
    const { index, info } = representation;
    const bufferedEnd = Math.min(buffered.getPlayableEnd(pieceEnd), buffered.getFetchedEnd(pieceEnd));
    // Buffered video of a lower quality doesn't count, since the better format replaces it. Buffered audio always
    // counts.
    const end = appendedFormats.findBelow(info.video && isIndexed ? info.byteRate : 0, pieceEnd, bufferedEnd);
    if (!(end > pieceEnd + TOLERANCE)) return undefined;
    const listedEnd = this.getListedTime(end);
    const found = index.getSegmentNumberAt(listedEnd - TOLERANCE);
    const start = index.getSegmentStartTime(found);
    const foundEnd = start + index.getDuration(found);
    const wholeEnd = foundEnd < listedEnd + TOLERANCE ? foundEnd : start;
    return wholeEnd > pieceEnd + TOLERANCE ? this.getWholeSegment(wholeEnd - TOLERANCE) : undefined;
  }

  /** Makes the next request begin behind the segments that are buffered already, as after a seek back. */
  skipBufferedSegments(): void {
    let found = this.nextFragment && this.findBufferedSegment(this.nextFragment);
    if (!found) return;
    for (; found; found = this.findBufferedSegment(found)) this.nextFragment = found;
    const request = this.representation.getNextRequest(this.nextFragment!);
    if (request) this.processor.prepareFor(request.fragments[0]);
  }

  /**
   * Whether `fragment` is still arriving, and the segment behind it seems to be buffered. Only once it has arrived,
   * `findBufferedSegment` can tell.
   */
  mayMeetBuffered({ sequenceNumber }: FragmentInfo): boolean {
    const nextStart = this.processor.getStartTime(sequenceNumber + 1);
    if (!this.requests.length || Number.isNaN(nextStart)) return false;
    return !Number.isNaN(this.buffered.getPlayableEnd(nextStart + TOLERANCE));
  }

  /** Queues audio again that was dropped on a seek. The next request begins behind it. */
  requeue(dropped: readonly MediaChunk[]): void {
    this.droppedAudio.remove(dropped);
    this.processor.output.push(...dropped);
    this.nextFragment = dropped[dropped.length - 1].info;
  }

  /**
   * Makes the next request begin at `time`, since everything before is buffered. At the end of the video, there is no
   * next request.
   */
  continueAt(time: MediaTime): void {
    const { representation } = this;
    const isEnd = representation.isRangeIndexed() && time > representation.index.getEndTime() - TOLERANCE;
    this.nextFragment = isEnd ? this.getWholeSegment(time) : null;
    if (!isEnd) this.setNextFragmentForTime(this.getListedTime(time));
  }

  /**
   * Converts a time in the source buffer to that of the index. The segments of a manifest may be longer than listed, so
   * the later ones begin later.
   */
  private getListedTime(time: MediaTime): MediaTime {
    const { processor, representation } = this;
    const isExact = representation.isRangeIndexed() || representation.isManifestless();
    if (isExact) return time;
    const { index } = representation;
    const number = processor.findNumberAt(time + TOLERANCE);
    // The processor may know where the next segment will begin before the manifest lists that segment.
    const listed = number > index.getLastSegmentNumber() ? index.getEndTime() : index.getSegmentStartTime(number);
    return time - (processor.getStartTime(number) - listed || 0);
  }

  /** Returns the whole segment at `time`. If that becomes `nextFragment`, the next request begins behind it. */
  private getWholeSegment(time: MediaTime): FragmentInfo {
    const { representation } = this;
    const [start] = representation.getRequestForTime(time).fragments;
    const request = representation.isRangeIndexed()
      ? representation.getContinuationRequest(start, start.range!.length)
      : representation.getNextRequest(start);
    return request!.fragments[0];
  }

  /** If the browser has thrown away media that will soon be played, makes the next request fetch it again. */
  returnToLostMedia(currentTime: number): void {
    const lost = this.buffered.findLost(currentTime, this.getFeedTime());
    const isNear = lost < currentTime + RETURN_SHARE * this.buffered.memoryLimit.getSeconds();
    if (!isNear || this.headPending || nowMs() < this.lastReturnTime + RETURN_PAUSE_MS) return;
    this.lastReturnTime = nowMs();
    this.clearTrack();
    // Some browsers also remove the last frame of the segment before the lost media. Fetching that segment again would
    // interrupt its playback, so the next request begins a little later.
    this.setNextFragmentForTime(this.getListedTime(lost + TOLERANCE));
  }

  /** The time up to which all media was appended, except for holes; NaN if nothing is known. */
  getFeedTime(): number {
    const waiting = this.getFirstWaiting();
    const piece = waiting ?? this.nextFragment;
    if (!piece) return Number.NaN;
    if (!piece.range) {
      const { index } = piece.stream;
      const duration = index.getDuration(piece.sequenceNumber);
      // The next segment of a live stream isn't listed yet, so all that are listed were appended.
      if (!(duration > 0)) return index.getEndTime();
      return index.getSegmentStartTime(piece.sequenceNumber) + (waiting || !piece.length ? 0 : duration);
    }
    if (waiting) return waiting.pieceStart;
    // `piece` may be empty, and only mark a place in the file. The index tells which time that is.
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

  /** Bytes that are still missing of the answers which have begun. */
  getArrivingBytes(): number {
    return this.requests.reduce(
      (sum, { timing, transport }) => sum + Math.max(0, (transport?.getContentLength() ?? 0) - timing.bytesLoaded),
      0,
    );
  }

  clearTrack(): void {
    this.dropAllRequests();
    this.droppedAudio.keep(this.processor.output);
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
    // The first segment of a video is requested together with the headers, so the next request starts from the
    // beginning of the file.
    const isFirst = !!range && !startTime && !this.lastAppended;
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

  /** Whether the received media ends within `windowSeconds` after `time`, though the video goes on. */
  bufferedEndWithin(time: number, windowSeconds: number): boolean {
    const last = this.processor.peekLastOutput()?.info ?? this.lastAppended;
    return !!last && !last.endOfStream && last.pieceEnd > time && last.pieceEnd < time + windowSeconds;
  }

  /** Whether the next segment is so old that the live stream doesn't offer it any more. */
  isNextBeforeWindow(): boolean {
    const number = this.nextFragment?.sequenceNumber ?? -1;
    return number !== -1 && number < this.representation.index.getFirstSegmentNumber();
  }

  /**
   * Makes the track continue after the segment that was received last. That may have a higher number than the requested
   * one: the newest live segment is requested without a number, and the server skips segments that were never made.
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

  /**
   * Whether nothing more will be appended. That may be so before the stream's last segment was appended, if that one
   * never arrives.
   */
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
