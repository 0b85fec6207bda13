import { nowMs } from '../../base/page/page-clock';
import { isPlaceholderFormat } from '../../media/media-format';
import { getRepresentation, type Representation } from '../../media/representations/representation';
import type { SegmentRequestInfo } from '../../media/segment-request-info';
import { type FragmentInfo, FragmentType } from '../../media/segments/fragment-info';
import type { MediaChunk } from '../../media/segments/media-chunk';
import type { MediaTime } from '../../media/time-lines';
import { getRangeEndAt } from '../../media/time-ranges';
import { RequestTiming } from '../bandwidth/request-timing';
import type { StreamTrack } from '../buffers/stream-track';
import { chooseTimingMode } from '../live/live-head-request';
import { restartTrackAtSequence } from '../live/manifestless-sync';
import { FRAME_STEP, type LoaderContext } from '../loader-context';
import { ReadaheadLimits } from './readahead-limits';
import { RequestExtent } from './request-extent';
import { RequestState, SegmentRequest } from './segment-request';

/** A switch to a lower format waits until at most this many seconds are buffered ahead. */
const MAX_SWITCH_DELAY_SECONDS = 15;
/** If a track's media is played within this many seconds, its next request doesn't wait for the other track. */
const DRY_SECONDS = 1.5;
/** To be safe, each answer is expected to take this many times longer than predicted. */
const DUE_SOON_FACTOR = 5;
/** Media that is played within this many seconds is read while it arrives: the network may just have become slower. */
const DUE_SOON_SECONDS = 3;

/**
 * A player that catches up with a live stream after an outage sends at most this many requests per second, once
 * `CATCH_UP_SECONDS` are buffered. Without this limit, short segments would take dozens.
 */
const MAX_REQUESTS_PER_SECOND = 12;
const CATCH_UP_SECONDS = 2;

/** Decides what each track fetches next, when, and in which format. */
export class RequestScheduler {
  private readonly limits: ReadaheadLimits;
  private readonly extent: RequestExtent;
  /** Running requests that belong to no track: tests of a host (probes), and requests for headers alone. */
  private unqueuedRequests: SegmentRequest[] = [];
  /** When the latest requests were sent, in milliseconds. */
  private sentTimes: number[] = [];

  constructor(private readonly loader: LoaderContext) {
    this.limits = new ReadaheadLimits(loader);
    this.extent = new RequestExtent(loader, this.limits);
  }

  getTrackReadaheadSeconds(track: StreamTrack, withBudget = false): number {
    return this.limits.getTrackReadaheadSeconds(track, withBudget);
  }

  /** Chooses the formats again for the media around `time`, by default for the next video segment. */
  updateFormatSelection(time = 0): void {
    const { formatSelector, videoTrack, audioTrack, currentTime } = this.loader;
    formatSelector.reevaluate(time || videoTrack.nextFragment?.startTime || currentTime);
    videoTrack.representation = formatSelector.targetVideo!;
    audioTrack.representation = formatSelector.targetAudio!;
  }

  /**
   * Requests the headers of a stream (its init segment and its index), unless that was done before. If `atStart` is
   * set, also requests the first media.
   */
  requestHeaders(track: StreamTrack, representation: Representation, atStart = false): void {
    if (representation.isInitialized() || representation.headersRequested) return;
    if (!representation.urlFallback.isBackoffOver()) return;
    const mediaBytes = atStart ? this.loader.requestSizer.getFirstRequestBytes(representation.info) : 0;
    if (!isPlaceholderFormat(representation.info)) {
      for (const info of representation.getHeaderRequests(mediaBytes)) this.startHeaderRequest(track, info);
    }
    representation.headersRequested = true;
  }

  private startHeaderRequest(track: StreamTrack, info: SegmentRequestInfo): void {
    const request = this.startSegmentRequest(info);
    if (info.fragments[info.fragments.length - 1].isHeaderFragment()) this.keepUnqueued(request);
    else track.enqueueRequest(request);
  }

  /** Remembers a running request that belongs to no track, so that it can be cancelled with the loader. */
  keepUnqueued(request: SegmentRequest): void {
    this.unqueuedRequests = this.unqueuedRequests.filter(isRunning);
    this.unqueuedRequests.push(request);
  }

  isFetchingHeaders(representation: Representation): boolean {
    return this.unqueuedRequests.some(
      (request) =>
        isRunning(request) && request.info.isHeaderRequest() && request.info.fragments[0].stream === representation,
    );
  }

  /** Cancels requests for headers, so that the next loader of the same video sends them again. */
  dropUnqueuedRequests(): void {
    for (const request of this.unqueuedRequests) request.dispose();
    this.unqueuedRequests = [];
  }

  /**
   * Moves the track behind media that it needn't request: buffered media, and audio that a seek has dropped, which is
   * queued again.
   */
  skipAvailableMedia(track: StreamTrack): void {
    if (!this.mayContinue(track) || track.headPending) return;
    if (!track.nextFragment && track.representation.isInitialized()) {
      track.setNextFragmentForTime(this.getFirstNeededTime(track));
    }
    if (!track.nextFragment) return;
    const dropped = this.findDroppedAudio(track);
    // Media is appended in the order of the queue, so everything requested earlier must have arrived.
    if (dropped.length && !track.requests.length) {
      track.requeue(dropped);
      this.loader.pumpSoonTimer.startTimerIfIdle();
    }
    this.resolveUnindexedMedia(track);
    if (track.requests.length || track.processor.output.length) return;
    track.skipBufferedSegments();
  }

  /** Buffered media of a file may be replaced by a better format, so that isn't skipped yet. */
  private getFirstNeededTime(track: StreamTrack): MediaTime {
    const { currentTime } = this.loader;
    if (track.representation.isRangeIndexed()) return currentTime;
    const bufferedEnd = getRangeEndAt(this.loader.getSourceBuffer(track)?.getBuffered(), currentTime);
    return Number.isNaN(bufferedEnd) ? currentTime : bufferedEnd + FRAME_STEP;
  }

  /** Returns the dropped audio with which the track continues. */
  private findDroppedAudio(track: StreamTrack): readonly MediaChunk[] {
    const dropped = track.droppedAudio.findAfter(track.nextFragment!);
    const isNeeded = dropped.length && !track.findBufferedSegment(track.nextFragment!) && !this.isSwitchDue(track);
    return isNeeded ? dropped : [];
  }

  /** Whether the track may request anything, and isn't held by another request. */
  private mayContinue(track: StreamTrack): boolean {
    if (!this.mayFetchWhilePaused() || isPlaceholderFormat(track.representation.info)) return false;
    return !track.hasPeakShaveRequest() && !(this.loader.manifest.isManifestless && this.isHeldByLivePipeline(track));
  }

  /** Whether the track may send a request now. */
  canRequestNext(track: StreamTrack, other: StreamTrack): boolean {
    if (!this.mayContinue(track) || this.isLivePictureDue(track, other)) return false;
    if (track.headPending) {
      if (!track.representation.urlFallback.isBackoffOver()) return false;
      return !Number.isNaN(this.loader.headReadaheadSegments) && !this.isTooMuchInFlight(track, other);
    }
    const next = track.nextFragment;
    if (!next || track.findBufferedSegment(next) || track.mayMeetBuffered(next)) return false;
    if (this.findDroppedAudio(track).length) return false;
    // Once the video has ended, a better picture would come too late.
    if (next.endOfStream && next.length && next.pieceEnd <= this.loader.currentTime + FRAME_STEP) return false;
    if (this.isTooMuchInFlight(track, other) || this.isAwaitingLowerFormat(track)) return false;
    if (!canFetchAfter(next, this.isSwitchDue(track) ? track.representation : getRepresentation(next))) return false;
    // If a better format has just become available, its first request goes before those of the other track. Any other
    // switch to a better format must wait for its turn, or the audio would run out.
    const isAhead = this.isAheadOf(next, other);
    const isFirst = this.loader.formatSelector.upgradePending || !isAhead;
    if (track.hasPendingUpswitch() && !this.loader.policy.noMediaSourceTypeCheck && isFirst) return true;
    if (next.endOfStream || this.isOverBudget(track, other)) return false;
    if (isAhead && !this.isUrgent(track)) return false;
    return next.type !== FragmentType.Media || next.pieceEnd <= this.limits.getRequestLimit(track);
  }

  /**
   * Whether the track has requested enough for the first picture of a live stream, and that still waits for media. Live
   * segments arrive as a whole, so a second one would delay the picture for long.
   */
  private isLivePictureDue(track: StreamTrack, other: StreamTrack): boolean {
    const { manifest, awaitsPicture, lastSeekTime } = this.loader;
    if (!manifest.isLive || !awaitsPicture) return false;
    const hasArrived = ({ lastAnswerTime }: StreamTrack) => lastAnswerTime > lastSeekTime;
    const isWaiting = [track, other].some((each) => each.requests.length > 0 && !hasArrived(each));
    return isWaiting && (track.requests.length > 0 || hasArrived(track));
  }

  private mayFetchWhilePaused(): boolean {
    const { paused, suspended, bandwidthEstimator } = this.loader;
    return !paused || (!suspended && bandwidthEstimator.isSampleStale());
  }

  /**
   * Whether the track must wait for its running request. Only used for live streams without a list of segments, where
   * only segments with a known number can be requested in advance.
   */
  private isHeldByLivePipeline({ requests, nextFragment }: StreamTrack): boolean {
    const { maxRequestsPerTrack, stopOverlappingRequests, allowNonStreamingManifestlessPipeline, subfragmentedFmp4 } =
      this.loader.policy;
    if (!requests.length) return false;
    if (maxRequestsPerTrack > 1 && nextFragment?.sequenceNumber === -1) return true;
    if (requests.length >= maxRequestsPerTrack && !stopOverlappingRequests) return true;
    return !allowNonStreamingManifestlessPipeline && !subfragmentedFmp4;
  }

  /**
   * Whether the track waits for the headers of a lower format. It then doesn't begin another segment in the current
   * format, which is too much for the network.
   */
  private isAwaitingLowerFormat({ nextFragment, representation }: StreamTrack): boolean {
    const { info } = representation;
    const isDue = !representation.isInitialized() && this.isFetchingHeaders(representation);
    const isLeft = this.loader.awaitsPicture || !getBytesLeftInSegment(nextFragment!);
    return isLeft && isDue && info.byteRate < nextFragment!.stream.info.byteRate;
  }

  /**
   * Whether too many requests are running. A request that is nearly done doesn't count, so that the next one is sent
   * while its last bytes arrive.
   */
  private isTooMuchInFlight(track: StreamTrack, other: StreamTrack): boolean {
    if (this.isUrgent(track) || this.isRunningDry(track, other)) return false;
    const { policy, manifest, bandwidthEstimator } = this.loader;
    if (nowMs() < bandwidthEstimator.arrivals.restEnd) return true;
    // Two requests of one track would share the network, and the first answer would come late.
    const overlapsLive = manifest.isLive && !track.requests.length;
    const isOneFree = overlapsLive || track.hasNearlyDoneRequest() || other.hasNearlyDoneRequest();
    const inFlight = track.requests.length + other.requests.length - (isOneFree ? 1 : 0);
    return inFlight + 1 >= policy.maxPendingRequests;
  }

  /**
   * Whether the first picture is waiting for this track. The picture needs both tracks, so neither track waits for the
   * other.
   */
  private isUrgent(track: StreamTrack): boolean {
    return !track.requests.length && this.isPictureDue();
  }

  /**
   * Whether this track may run out of media before the request of the other track is answered, as on a slow network.
   * False at the start and after a seek, until the first picture shows: the media that is arriving is needed first.
   */
  private isRunningDry({ requests, nextFragment: next }: StreamTrack, other: StreamTrack): boolean {
    const { manifest, currentTime, awaitsPicture, requestSizer } = this.loader;
    if (manifest.isLive || awaitsPicture || requests.length || next?.type !== FragmentType.Media) return false;
    return !this.isAheadOf(next, other) && next.pieceEnd < currentTime + DRY_SECONDS * requestSizer.playbackRate;
  }

  isPictureDue(): boolean {
    return this.limits.isPictureDue();
  }

  /**
   * Media that was requested together with the headers is a single piece at first. Once the index is known, replaces
   * that piece by the last segment in it.
   */
  private resolveUnindexedMedia(track: StreamTrack): void {
    const next = track.nextFragment!;
    const representation = getRepresentation(next);
    if (next.type !== FragmentType.Data || !representation.isInitialized()) return;
    const covered = representation.getFragmentsInRange(next);
    track.nextFragment = covered[covered.length - 1];
  }

  /** Whether both tracks together have more data in memory, or requested, than can be appended soon. */
  private isOverBudget(track: StreamTrack, other: StreamTrack): boolean {
    const bytes = track.getQueuedTrackBytes();
    const last = track.processor.peekLastOutput()?.info;
    // A segment that replaces buffered media is appended only as a whole, however large it is.
    if (last && !last.endsSegment && track.buffered.getPlayableEnd(last.startTime + FRAME_STEP) > last.pieceEnd)
      return false;
    return bytes > 0 && bytes + other.getQueuedTrackBytes() > this.loader.policy.pendingBytesBudget;
  }

  /**
   * Whether this track has been requested up to a later time than the other one. If so, the other track's request goes
   * first.
   */
  private isAheadOf(next: FragmentInfo, other: StreamTrack): boolean {
    const otherNext = other.nextFragment;
    if (!otherNext || otherNext.endOfStream || isPlaceholderFormat(otherNext.stream.info)) return false;
    // The other track requests nothing now: its next media is buffered already.
    if (other.findBufferedSegment(otherNext)) return false;
    if (this.loader.manifest.isManifestless) {
      // The last segment of a broadcast isn't always marked as the last, so this also checks whether another one can
      // follow.
      if (!getRepresentation(otherNext).canContinueAfter(otherNext)) return false;
    }
    const { awaitsPicture, manifest } = this.loader;
    const [end, otherEnd] = [next, otherNext].map(manifest.isManifestless ? getNextNumber : getPieceEnd);
    if (Number.isNaN(end + otherEnd)) return false;
    // While a live picture is arriving, the sound of the next segment would delay it.
    const isDelaying = manifest.isLive && !next.stream.info.video && !awaitsPicture && other.requests.length > 0;
    return isDelaying ? otherEnd <= end : otherEnd < end;
  }

  /** Sends the track's next request, if it may start one now. */
  requestNext(track: StreamTrack, other: StreamTrack): void {
    this.skipAvailableMedia(track);
    if (!this.canRequestNext(track, other) || this.isTooSoon(track)) return;
    // The other track's segment is known by now. Both must begin with the same one, which isn't the newest any more.
    const number = Math.max(other.headSequenceNumber, other.sharedNumber);
    if (track.headPending && number !== -1) restartTrackAtSequence(track, number);
    const info = track.headPending ? this.makeHeadRequest(track) : this.makeNextRequest(track, other);
    // If nothing is left of the file, the request has no range, and isn't sent: without a range, it would fetch the
    // whole file.
    if (info && (info.range || !getRepresentation(info.fragments[0]).isRangeIndexed())) {
      track.enqueueRequest(this.startSegmentRequest(info));
    }
  }

  /** Whether the limit of requests per second is reached. If so, a timer starts the next pass. */
  private isTooSoon({ buffered }: StreamTrack): boolean {
    const { currentTime, manifest, readaheadCheckTimer } = this.loader;
    const pause = (this.sentTimes[0] ?? 0) + 1000 - nowMs();
    const isLimited = manifest.isLive && this.sentTimes.length === MAX_REQUESTS_PER_SECOND && pause > 0;
    if (!isLimited || buffered.getSecondsAfter(currentTime) < CATCH_UP_SECONDS) return false;
    readaheadCheckTimer.startTimerIfIdle(pause);
    return true;
  }

  private makeHeadRequest({ representation }: StreamTrack): SegmentRequestInfo {
    const { headAdvance, headReadaheadSegments, headMffaMs, subsegmentController } = this.loader;
    const info = representation.getRequestForTime(Number.POSITIVE_INFINITY);
    info.headm = Math.max(0, headReadaheadSegments - headAdvance);
    if (!subsegmentController) info.mffa = headMffaMs;
    else if (headReadaheadSegments === 0) info.mffa = subsegmentController.mffaMs;
    return info;
  }

  private makeNextRequest(track: StreamTrack, other: StreamTrack): SegmentRequestInfo | null {
    if (!track.nextFragment) return null;
    const current = getRepresentation(track.nextFragment);
    if (!current.isInitialized()) return this.extent.continueAfter(track.nextFragment, current, other, 0);
    const { policy, manifest, currentTime } = this.loader;
    if (track.hasPendingUpswitch() && !policy.noMediaSourceTypeCheck && !manifest.isManifestless) {
      this.trimReadaheadForSwitch(track, other);
      if (!track.nextFragment) track.setNextFragmentForTime(currentTime);
    }
    const secondsAhead = track.nextFragment.pieceEnd - currentTime;
    const representation = this.switchFormatIfDue(track);
    const info = this.extent.continueAfter(track.nextFragment, representation, other, secondsAhead);
    return info && this.extent.cutAtSegments(info, track, representation);
  }

  /**
   * Switches the track to its newly chosen format if that is due. Returns the stream from which the next request
   * fetches.
   */
  private switchFormatIfDue(track: StreamTrack): Representation {
    const next = track.nextFragment!;
    if (!this.isSwitchDue(track)) return getRepresentation(next);
    if (!this.loader.manifest.isManifestless) {
      track.setNextFragmentForTime(next.startTime + FRAME_STEP + (next.length ? next.duration : 0));
    }
    return track.representation;
  }

  /**
   * Whether the next request must use the newly chosen format. Formats change only between segments. A switch to a
   * lower one waits until shortly before its media is played, unless the current format has failed.
   */
  private isSwitchDue(track: StreamTrack): boolean {
    const next = track.nextFragment!;
    if (!track.hasPendingFormatSwitch() || !track.representation.isInitialized()) return false;
    const { currentTime, formatSelector } = this.loader;
    const switchDelay = Math.min(MAX_SWITCH_DELAY_SECONDS, 0.5 * this.getTrackReadaheadSeconds(track, true));
    const isDue =
      track.hasPendingUpswitch() ||
      (!!next.stream.info.video && formatSelector.isSwitchUrgent) ||
      next.pieceEnd - currentTime <= switchDelay ||
      formatSelector.hasFailedRecently(next.stream.info);
    return isDue && getBytesLeftInSegment(next) === 0;
  }

  startSegmentRequest(info: SegmentRequestInfo): SegmentRequest {
    const { loader } = this;
    const { fragments } = info;
    const [first] = fragments;
    const { sequenceNumber, type } = fragments[fragments.length - 1];
    if (type === FragmentType.Media || type === FragmentType.Data) {
      const { formatSelector } = loader;
      const choice = formatSelector.noteRequestedFormat(getRepresentation(first), first.sequenceNumber, sequenceNumber);
      if (choice) loader.publishVideoFormatChange(choice);
    }
    const expectedBytes = info.getExpectedBytes();
    const timing = new RequestTiming(
      loader.bandwidthEstimator,
      expectedBytes,
      () => loader.requestSizer.getRequestElbowBytes(expectedBytes),
      info,
      loader.requestPredictor,
    );
    if (loader.policy.detailedRequestTiming) timing.trace = [];

    const request = new SegmentRequest(loader.policy, info, timing, loader.hostStats);
    timing.modeCallback = () => chooseTimingMode(request);
    request.setStateCallback((changed) => loader.onRequestStateChange(changed));
    // Segments that are fetched by number are read only as a whole, because their timestamps may have to be changed.
    const isCutAnywhere = getRepresentation(first).isRangeIndexed();
    request.isAwaited = isCutAnywhere && (loader.awaitsPicture || this.isDueSoon(info));
    const isVideo = !!first.stream.info.video;
    if (isVideo && isFirstMediaRequest(fragments)) {
      request.alternativeItags = loader.formatSelector.getAlternativeItags();
    }
    this.send(request);
    if (isVideo) loader.videoHostLabel = request.getRequestHost().split('.')[0] || loader.videoHostLabel;
    return request;
  }

  /** Whether the buffered media may run out before the whole answer has arrived. */
  private isDueSoon(info: SegmentRequestInfo): boolean {
    const { bandwidthEstimator, requestSizer, currentTime } = this.loader;
    // Either rate may still come from a faster network: the predicted one from an earlier visit, the other from before a
    // drop.
    const byteRate = Math.min(bandwidthEstimator.getPredictedByteRate(), requestSizer.getCurrentByteRate());
    const seconds = bandwidthEstimator.getDelayEstimate() + info.getExpectedBytes() / byteRate;
    const dueSeconds = Math.max(DUE_SOON_SECONDS * requestSizer.playbackRate, DUE_SOON_FACTOR * seconds);
    return info.fragments[0].pieceStart - currentTime < dueSeconds;
  }

  /** Sends a request, or sends it again after a redirect. */
  send(request: SegmentRequest): void {
    this.sentTimes = [...this.sentTimes, nowMs()].slice(-MAX_REQUESTS_PER_SECOND);
    request.start(Math.max(0, request.info.fragments[0].pieceStart - this.loader.currentTime));
  }

  /** Before a better format is fetched, drops queued media and requests that it can still replace in time. */
  trimReadaheadForSwitch(track: StreamTrack, other: StreamTrack): void {
    const { mediaSource, seeking, formatSelector } = this.loader;
    const canReplace = !mediaSource || mediaSource.isMediaSourceOpen() || mediaSource.supportsAppendBuffer();
    if (!canReplace || seeking || !formatSelector.upgradePending) return;

    const switchTime = this.getEarliestSwitchTime(track, other);
    if (track.requests.length) {
      if (track.requests[0].info.fragments[0].startTime <= switchTime) return;
      track.dropAllRequests();
    }
    const { output } = track.processor;
    while (output.length && output[output.length - 1].info.startTime > switchTime) output.pop();
    const last = track.processor.peekLastOutput()?.info ?? track.lastAppended;
    track.nextFragment =
      last && last.startTime > switchTime
        ? track.representation.getRequestForTime(switchTime, true).fragments[0]
        : last;
  }

  private getEarliestSwitchTime(track: StreamTrack, other: StreamTrack): number {
    const { requestSizer, bandwidthEstimator, policy, currentTime } = this.loader;
    const { byteRate } = track.representation.info;
    const byteCount = requestSizer.getRequestBytes(byteRate, other.representation.info.byteRate, 0);
    const arrival = bandwidthEstimator.getDelayEstimate() + byteCount / bandwidthEstimator.getPredictedByteRate();
    return currentTime + Math.max(arrival, arrival + policy.minUpgradeHealthSeconds - byteCount / byteRate);
  }
}

function isRunning({ state }: SegmentRequest): boolean {
  return state > RequestState.Disposed && state < RequestState.Complete;
}

function canFetchAfter(next: FragmentInfo, wanted: Representation): boolean {
  if (!wanted.urlFallback.isBackoffOver()) return false;
  if (!next.endOfStream && !getRepresentation(next).canContinueAfter(next)) return false;
  // After its first request, audio waits for its index, so that it never gets far ahead of the video.
  return next.type !== FragmentType.Data || !!next.stream.info.video;
}

function getBytesLeftInSegment({ range, offset, length }: FragmentInfo): number {
  return range && (offset || length) ? range.length - (offset + length) : 0;
}

/** Whether this is a request for the headers together with the first media. */
function isFirstMediaRequest(fragments: readonly FragmentInfo[]): boolean {
  const types = [FragmentType.Init, FragmentType.Index, FragmentType.Data];
  return fragments.length === types.length && fragments.every(({ type }, i) => type === types[i]);
}

const getPieceEnd = ({ pieceEnd }: FragmentInfo): number => pieceEnd;

/** Returns the number of the segment that comes after this media. NaN if that is unknown. */
const getNextNumber = ({ sequenceNumber, endsSegment }: FragmentInfo): number =>
  sequenceNumber < 0 ? Number.NaN : sequenceNumber + Number(endsSegment);
