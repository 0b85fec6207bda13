import { logWarning } from '../../base/logging/error-log';
import { nowMs } from '../../base/page/page-clock';
import { areHeadersReadable, getPreferredQuality, storeHeadersReadable } from '../../base/storage/player-settings';
import { OneShotTimer, setGuardedTimeout } from '../../base/timing/timers';
import type { EarlyMediaRequest } from '../../media/early-picture';
import { getItag } from '../../media/media-format';
import { getRepresentation } from '../../media/representations/representation';
import type { SegmentRequestInfo } from '../../media/segment-request-info';
import type { ByteRange } from '../../media/segments/byte-range';
import { FragmentType } from '../../media/segments/fragment-info';
import { type RequestTiming, TimingMode } from '../bandwidth/request-timing';
import { getSecondsUntilRetry, isLiveHeadRequest } from '../live/live-head-request';
import type { LoaderPolicy } from '../loader-policy';
import { FetchStreamRequest } from './fetch-stream-request';
import type { HostStats, HostStatsMap } from './host-stats';
import { applyMediaRedirect, buildFragmentRequestUrl, type MediaRequestUrl } from './media-request-url';
import type { MediaTransport, TransportCallbacks } from './media-transport';
import {
  getStatusError,
  isFormatUnavailable,
  looksLikeRedirect,
  MAX_REDIRECT_BYTES,
  type RequestErrorCode,
  readRedirectTarget,
} from './response-checks';
import { ResponseSlicer } from './response-slicer';
import { isFetchStreamingSupported } from './streamed-responses';
import { XhrSegmentRequest } from './xhr-segment-request';

export enum RequestState {
  Disposed = -1,
  Created = 1,
  Sent = 2,
  /** Data is arriving, and some can already be taken. */
  Streaming = 3,
  /** Only the last bytes are missing. */
  NearlyDone = 4,
  /** The server has named another address. The loader sends the request again, to that one. */
  Redirected = 5,
  Complete = 6,
  Failed = 7,
}

/** Status codes from this one on are errors. */
const BAD_REQUEST = 400;
const RANGE_NOT_SATISFIABLE = 416;
/** After more redirects than this, a request fails, since servers may redirect it in circles. */
const MAX_REDIRECTS = 5;
/**
 * If the latest answer came late, or if neither host has answered in time, both may only be slow. Requests then wait
 * longer by this factor.
 */
const SLOW_TIMEOUT_FACTOR = 1.6;
/** An answer counts as late if it begins this many milliseconds after it was due. */
const LATE_MS = 2500;
const MIN_SAMPLE_INTERVAL_MS = 50;
/**
 * A transfer has stalled if this many checks in a row find that its predicted end has moved away, and that it has
 * received hardly any data.
 */
const MAX_WATCHDOG_MISSES = 5;
/** If more bytes than this arrive between two checks, the network may be slow, but the transfer goes on. */
const STALL_BYTES = 4096;

/** Each request of the page gets the next number, which is sent to the server. */
let nextRequestNumber = 0;

/** Fetches the bytes that `info` describes. Never retries by itself: the loader decides that. */
export class SegmentRequest {
  state = RequestState.Created;
  /** The running transfer. Null before the start and after an abort. */
  transport: MediaTransport | null = null;
  requestUrl: MediaRequestUrl | null = null;
  requestNumber = 0;
  requestedRange: ByteRange | null = null;
  slicer: ResponseSlicer | null = null;
  errorCode: RequestErrorCode | '' = '';
  responseStatus = 0;
  /** How many checks in a row have found the request too slow. */
  watchdogMisses = 0;
  /** Ids (itags) of lower formats that the server may send instead of the requested one. Set by the loader. */
  alternativeItags: readonly string[] = [];
  /** Whether the server may still send another format. */
  peakShaveCandidate: boolean;
  /** How many seconds ago the server has sent the response, by the time in its headers. */
  walltimeLagSeconds = 0;
  sawServerBwe3 = false;
  /** Whether the request has failed because the live segment isn't made yet. */
  isTooEarly = false;
  /**
   * Whether playback is waiting for the data, or may have to wait before the whole answer has arrived. Set by the
   * loader.
   */
  isAwaited = false;
  /** Whether some of the data was passed to the track. */
  fedData = false;

  private readonly watchdog: OneShotTimer;
  private stateCallback: ((request: SegmentRequest) => void) | null = null;
  private redirects = 0;
  /** How many bytes had arrived at the last check. */
  private checkedBytes = 0;
  private firstHost = '';

  constructor(
    readonly policy: LoaderPolicy,
    public info: SegmentRequestInfo,
    readonly timing: RequestTiming,
    private readonly hostStats: HostStatsMap,
  ) {
    this.peakShaveCandidate = policy.peakShave && this.mayServeOtherFormat();
    this.watchdog = new OneShotTimer(() => this.onWatchdogTick(), policy.requestCheckIntervalMs);
  }

  /** The callback runs at every change of state, and at each check that finds the request too slow. */
  setStateCallback(callback: (request: SegmentRequest) => void): void {
    this.stateCallback = callback;
  }

  /**
   * Sends the request. Also call this to send it again after a redirect. `secondsAhead` is how much is buffered ahead
   * of playback. A negative value isn't reported to the server.
   */
  start(secondsAhead: number): void {
    this.setState(RequestState.Sent);
    this.requestNumber = nextRequestNumber++;
    this.requestUrl = null;
    try {
      const url = this.buildUrl(secondsAhead);
      const urlText = url.toUrlString();
      this.requestUrl = url;
      this.firstHost ||= this.getRequestHost();
      this.transport = this.createTransport(urlText, secondsAhead);
    } catch (error) {
      logWarning(error);
      // The request fails in a later task, because the loader adds it to its list only after this call.
      setGuardedTimeout(() => {
        if (this.state === RequestState.Sent) this.failRequest('net.ssl');
      });
      return;
    }
    if (this.policy.requestCheckIntervalMs > 0) this.watchdog.start();
  }

  private buildUrl(secondsAhead: number): MediaRequestUrl {
    const { info, slicer } = this;
    this.requestedRange = slicer ? info.getRemainingRange(slicer.consumed, slicer.expectedLength) : info.range;
    const url = buildFragmentRequestUrl(info, this.hostStats, this.requestedRange);
    if (this.peakShaveCandidate) this.peakShaveCandidate = this.offerAlternatives(url);
    url.set('rn', String(this.requestNumber));
    if (secondsAhead >= 0) url.set('rbuf', String(Math.round(1000 * secondsAhead)));
    return url;
  }

  /** Returns the address of this request on the other host. */
  private buildOtherUrl(secondsAhead: number): MediaRequestUrl {
    const { info } = this;
    info.hostChoice = this.requestUrl!.base !== info.urlFallback.fallback;
    const url = this.buildUrl(secondsAhead);
    info.hostChoice = null;
    return url;
  }

  /** Call if the other host has answered the request instead of the first one. Later requests then go there, too. */
  private moveToOtherHost(url: MediaRequestUrl): void {
    this.getHostStats()!.timeouts++;
    this.requestUrl = url;
    this.firstHost = this.getRequestHost();
  }

  /** Tells the server, in the address, which lower formats it may send instead. Returns false if there are none. */
  private offerAlternatives(url: MediaRequestUrl): boolean {
    const known = url.get('aitags');
    const mayOffer =
      known &&
      this.info.urlFallback.failureCount < 2 &&
      this.mayServeOtherFormat() &&
      getPreferredQuality() === 'auto' &&
      areHeadersReadable();
    if (!mayOffer) return false;
    const knownItags = known.split(/,|%2C/i);
    const offered = this.alternativeItags.filter((itag) => knownItags.includes(itag));
    if (offered.length) url.set('altitags', encodeURIComponent(offered.join(',')));
    return offered.length > 0;
  }

  private mayServeOtherFormat(): boolean {
    return this.info.isHeaderRequest() || this.info.endsWithMediaRange();
  }

  private createTransport(url: string, secondsAhead: number): MediaTransport {
    let otherUrl: MediaRequestUrl;
    const callbacks: TransportCallbacks = {
      onSent: (early) => this.onRequestSent(early),
      getOtherUrl: () => {
        otherUrl = this.buildOtherUrl(secondsAhead);
        return otherUrl.toUrlString();
      },
      onOtherHost: () => this.moveToOtherHost(otherUrl),
      onProgress: (time, bytes, highResolutionTime) => this.onResponseProgress(time, bytes, highResolutionTime),
      onDone: () => this.onResponseDone(),
      onHeaders: () => this.onResponseHeaders(),
    };
    const { info } = this;
    if (!isFetchStreamingSupported() || !this.isReadWhileArriving()) {
      const isOnlyMedia = info.fragments.every(({ type, range }) => type === FragmentType.Media && range);
      return new XhrSegmentRequest(url, callbacks, isOnlyMedia);
    }
    const headerBytes = info.isHeaderRequest() ? getRepresentation(info.fragments[0]).getHeaderByteCount() : 0;
    return new FetchStreamRequest(this.policy, url, callbacks, headerBytes, this.isAwaited);
  }

  private isReadWhileArriving(): boolean {
    const { policy, info } = this;
    // Data for which playback waits is read while it arrives, unless the server may still choose another format.
    if (this.isAwaited && !this.peakShaveCandidate) return info.endsWithMediaRange() || this.hasMedia();
    const isTooFarBehindHead = policy.restrictStreamingOnSeqlessRequests && info.headm > policy.maxHeadmForStreaming;
    return policy.streamResponses && !isTooFarBehindHead && this.hasMedia();
  }

  private hasMedia(): boolean {
    return this.info.fragments.some(({ type }) => type === FragmentType.Media);
  }

  private onRequestSent(early?: EarlyMediaRequest): void {
    const now = nowMs();
    this.watchdogMisses = 0;
    this.info.urlFallback.lastRequestTime = now;
    const host = this.getHostStats();
    if (host) {
      host.lastAttemptTime = now;
      host.attempts++;
    }
    this.timing.onRequestSent(early);
  }

  private onResponseHeaders(): void {
    if (this.isDisposed()) return;
    this.hostStats.areSlow = this.getMsLate() > LATE_MS;
    const walltime = this.getHeader('X-Walltime-Ms');
    if (walltime && !this.walltimeLagSeconds) {
      this.walltimeLagSeconds = (Date.now() - Number.parseInt(walltime, 10)) / 1000 || 0;
    }
    const mayStore = this.policy.storeHeadersReadable && this.getHeader('X-Restrict-Formats-Hint');
    if (mayStore && !areHeadersReadable()) storeHeadersReadable();
  }

  private onResponseProgress(reportedTime: number, bytes: number, highResolutionTime?: number): void {
    if (this.isDisposed() || !this.transport) return;
    const { timing, transport } = this;
    this.responseStatus = transport.status;
    // The answer goes on behind the requested range, and may never end. A redirect may be longer than a short range.
    if (this.requestedRange && bytes > Math.max(this.requestedRange.length, MAX_REDIRECT_BYTES)) {
      this.abortRequest('net.closed');
      return;
    }
    // The few bytes of a refusal say nothing about the speed of the network.
    if (transport.status >= BAD_REQUEST) return;
    this.sliceReceivedData(false);

    const time = timing.toPlausibleTime(reportedTime);
    timing.traceProgress(time, bytes);
    const isTooSoon = time - timing.lastProgressTime < MIN_SAMPLE_INTERVAL_MS && timing.pastFirstBytes;
    if (!isTooSoon || timing.getTimingMode() === TimingMode.PacketTrain) {
      timing.onTimingProgress(time, bytes, highResolutionTime);
    }

    const { bytesLoaded } = timing;
    // The size of a live segment isn't known before its answer begins.
    const surplus = (transport.getContentLength() || timing.expectedBytes) - timing.expectedBytes;
    const isNearlyDone = bytesLoaded > timing.getNearlyDoneBytes() + surplus && timing.hasEnoughBytes(bytesLoaded);
    if (isNearlyDone && this.state < RequestState.NearlyDone) this.setState(RequestState.NearlyDone);
    else if (transport.isStreaming() && this.hasPendingSlices()) {
      this.setState(Math.max(RequestState.Streaming, this.state));
    }
  }

  private onResponseDone(): void {
    if (this.isDisposed() || !this.transport) return;
    const { transport } = this;
    this.watchdog.stop();
    this.responseStatus = transport.status;
    const errorCode = getStatusError(transport);
    if (errorCode) {
      if (transport.status === RANGE_NOT_SATISFIABLE) this.noteFileEnd(0);
      this.failRequest(errorCode);
      return;
    }
    const redirectTarget = readRedirectTarget(transport);
    if (redirectTarget) this.followRedirect(redirectTarget);
    else if (this.isCutShort(transport)) {
      // Only answers that contain media show where the file ends: some networks answer with a page of their own.
      const isMedia = /^(audio|video)\//.test(transport.getHeader('content-type') ?? '');
      if (isMedia && !transport.hasStreamError()) this.noteFileEnd(transport.getBytesReceived());
      this.failRequest('net.closed');
    } else this.complete(transport);
  }

  /** Stores where the file ends. Call if the answer was shorter than requested, but not interrupted. */
  private noteFileEnd(bytesReceived: number): void {
    const { requestedRange, info } = this;
    if (requestedRange) getRepresentation(info.fragments[0]).noteFileEnd(requestedRange.start + bytesReceived);
  }

  private isCutShort(transport: MediaTransport): boolean {
    const { requestedRange } = this;
    const isOtherLength = requestedRange && transport.getBytesReceived() !== requestedRange.length;
    return !!isOtherLength || transport.hasStreamError();
  }

  private followRedirect(target: string): void {
    if (++this.redirects > MAX_REDIRECTS) {
      this.failRequest('net.connect');
      return;
    }
    applyMediaRedirect(this.info.urlFallback, this.requestUrl!, target);
    this.info.requestId = this.requestUrl!.get('req_id') ?? '';
    this.setState(RequestState.Redirected);
  }

  private complete(transport: MediaTransport): void {
    this.sliceReceivedData(true);
    this.timing.onTimingDone(nowMs(), transport.getBytesReceived(), this.getServerRate());
    this.getHostStats()?.recordSuccess();
    this.info.urlFallback.failureCount = 0;
    this.setState(RequestState.Complete);
  }

  /** How fast the answer arrived according to the server, in bytes per second; 0 if unknown. */
  private getServerRate(): number {
    if (!this.hasMedia()) return 0;
    const bwe3 = this.getHeader('X-Bandwidth-Est3');
    if (bwe3) this.sawServerBwe3 = true;
    const rate = (this.policy.preferServerBandwidthEstimate && bwe3) || this.getHeader('X-Bandwidth-Est');
    return Number.parseInt(rate ?? '', 10) || 0;
  }

  private failRequest(errorCode: RequestErrorCode): void {
    this.errorCode = errorCode;
    this.timing.onTimingFailed(errorCode);
    const secondsToWait = errorCode === 'net.nocontent' ? getSecondsUntilRetry(this.info.fragments[0]) : 0;
    this.isTooEarly = secondsToWait > 0;
    if (this.isTooEarly) this.info.urlFallback.availableTime = nowMs() + 1000 * secondsToWait;
    else if (!this.isBeforeFirstSegment())
      this.countFailure(errorCode === 'net.timeout' || errorCode === 'net.connect');
    this.setState(RequestState.Failed);
  }

  /** Whether a live stream may have begun too recently to have the requested segment. The server then works. */
  isBeforeFirstSegment(): boolean {
    return this.responseStatus === 404 && this.info.headm > 0;
  }

  private countFailure(isTimeout: boolean): void {
    const host = this.getHostStats();
    if (host) host[isTimeout ? 'timeouts' : 'errors']++;
    this.info.urlFallback.countFailure(this.requestUrl?.base);
  }

  private onWatchdogTick(): void {
    if (this.isDisposed()) return;
    const isTimedOut = this.timing.pastFirstBytes ? this.isStalled() : this.isWithoutAnswer();
    if (this.watchdogMisses > 0) this.stateCallback?.(this);
    // The callback may have cancelled the request.
    if (this.isDisposed() || !this.transport) return;
    if (isTimedOut) this.abortAsTimeout(false);
    else this.watchdog.start();
  }

  /** Whether the transfer hardly moves, so that its predicted end keeps moving away. */
  private isStalled(): boolean {
    const { timing } = this;
    const predictedBefore = timing.predictedEndTime;
    timing.predictEndTime();
    const isBehind = timing.predictedEndTime - predictedBefore >= 0.8 * this.policy.requestCheckIntervalMs;
    const isMoving = timing.bytesLoaded > this.checkedBytes + STALL_BYTES;
    this.checkedBytes = timing.bytesLoaded;
    this.watchdogMisses = isBehind && !isMoving ? this.watchdogMisses + 1 : 0;
    return this.watchdogMisses >= MAX_WATCHDOG_MISSES;
  }

  private isWithoutAnswer(): boolean {
    const { hostStats, info, policy } = this;
    const late = this.getMsLate();
    if (policy.secondaryProbeMissCount && late > 0) this.watchdogMisses++;
    const factor = hostStats.areSlow || info.urlFallback.failureCount > 1 ? SLOW_TIMEOUT_FACTOR : 1;
    return late > 1000 * policy.requestNoDataTimeoutSeconds * factor;
  }

  /** Returns for how many milliseconds the first bytes have been due. */
  private getMsLate(): number {
    const now = nowMs();
    this.timing.updateLiveAvailability(now);
    return now - this.timing.firstByteDeadline;
  }

  /**
   * Cancels the request because it is too slow. With `countProbeTimeout`, also adds one to the host's `probeTimeouts`:
   * a probe of the other host was faster.
   */
  abortAsTimeout(countProbeTimeout: boolean): void {
    const host = this.getHostStats();
    if (countProbeTimeout && host) host.probeTimeouts++;
    this.abortRequest('net.timeout');
  }

  private abortRequest(errorCode: RequestErrorCode): void {
    this.watchdog.stop();
    this.dropTransport();
    this.failRequest(errorCode);
  }

  private setState(state: RequestState): void {
    this.state = state;
    if (state >= RequestState.Redirected) this.timing.pastFirstBytes = false;
    this.stateCallback?.(this);
  }

  private sliceReceivedData(isFinal: boolean): void {
    const { transport } = this;
    if (!transport || (!isFinal && (!transport.isStreaming() || looksLikeRedirect(transport)))) return;
    this.slicer ??= new ResponseSlicer(this.info.fragments, transport.isStreaming() ? 0 : transport.getBytesReceived());
    while (transport.hasData()) {
      const block = transport.takeData();
      this.slicer.addBlock(block, isFinal && !transport.hasData());
    }
  }

  /**
   * Call if the server has sent another format than requested. The received data is cut again, at the borders of that
   * format.
   */
  replaceInfo(info: SegmentRequestInfo): void {
    this.info = info;
    this.slicer?.replaceFragments(info.fragments);
  }

  /** False if the address must not be fetched. Such a request is never tried again. */
  isHostHealthy(): boolean {
    return this.state === RequestState.Created || !!this.getHostStats();
  }

  wasAnswered(): boolean {
    return this.responseStatus > 0 || this.timing.bytesLoaded > 0;
  }

  isUnansweredRetry(): boolean {
    return this.state === RequestState.Sent && !this.wasAnswered() && this.info.urlFallback.failureCount > 0;
  }

  hasPendingSlices(): boolean {
    return this.state >= RequestState.Sent && !!this.slicer?.slices.length;
  }

  isStreamingTransport(): boolean {
    return !!this.transport?.isStreaming();
  }

  isLiveHeadRequest(): boolean {
    return isLiveHeadRequest(this);
  }

  getHeader(name: string): string | null {
    return this.transport?.getHeader(name) ?? null;
  }

  getUrlText(): string {
    return this.requestUrl?.toUrlString() ?? '';
  }

  getErrorCode(): RequestErrorCode | '' {
    return this.errorCode;
  }

  /** The host of the address. Empty before the start, and if the address must not be fetched. */
  getRequestHost(): string {
    return this.requestUrl?.base.getMediaUrlHost() ?? '';
  }

  /**
   * The statistics of the host that was asked first. If it redirects to another host, the results of that one are
   * counted here, too.
   */
  private getHostStats(): HostStats | null {
    return this.firstHost ? this.hostStats.getHostStats(this.firstHost) : null;
  }

  getRequestDebugInfo(): Record<string, string> {
    const [first] = this.info.fragments;
    const details = this.timing.getTimingSummary();
    details.shost = this.getRequestHost();
    details.rn = String(this.requestNumber);
    if (this.responseStatus) details.rc = String(this.responseStatus);
    details.itag = getItag(first.stream.info);
    details.ml = getRepresentation(first).isInitialized() ? '1' : '0';
    details.sq = String(first.sequenceNumber);
    if (isFormatUnavailable(this.responseStatus)) details.fmt_unav = 'true';
    const message = this.transport?.getErrorText();
    if (message) details.msg = message;
    return details;
  }

  isDisposed(): boolean {
    return this.state === RequestState.Disposed;
  }

  dispose(): void {
    if (this.isDisposed()) return;
    if (this.info.isHeaderRequest() && this.state !== RequestState.Complete) {
      getRepresentation(this.info.fragments[0]).headersRequested = false;
    }
    this.setState(RequestState.Disposed);
    this.stateCallback = null;
    this.watchdog.dispose();
    this.dropTransport();
  }

  private dropTransport(): void {
    this.transport?.abort();
    this.transport = null;
  }
}
