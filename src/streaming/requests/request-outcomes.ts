/*
 * Each state change of a request enters through one method, which passes it on to probes,
 * statistics, the tracks or the failure handling. Redirected requests are sent again, and answers
 * to probes end early without reaching a track. For the rest, a format substituted by the server
 * is adopted first, then usable data is taken, then success or failure is judged, and at last the
 * loader is pumped. Later steps find the track and format through the request's first fragment, so
 * this order matters. Live answers also update the newest segment number in the stream indexes.
 */
import { formatErrorDetails } from '../../base/logging/error-with-details';
import { PLAYBACK_PRIORITY, setSchedulerPriorityThreshold } from '../../base/timing/job-scheduler';
import { getRepresentation, type Representation } from '../../media/representations/representation';
import { SegmentBaseRepresentation } from '../../media/representations/single-file';
import { FragmentType } from '../../media/segments/fragment-info';
import { LiveSegmentIndex } from '../../media/segments/live-segment-index';
import type { StreamTrack } from '../buffers/stream-track';
import type { LoaderContext } from '../loader-context';
import { HostProbes } from './host-probes';
import { RequestFailures } from './request-failures';
import type { RequestScheduler } from './request-scheduler';
import { RequestState, type SegmentRequest } from './segment-request';

/** Handles each change in the state of a request: statistics, redirects, other formats, new data, failures. */
export class RequestOutcomes {
  private readonly probes: HostProbes;
  private readonly failures: RequestFailures;

  constructor(
    private readonly loader: LoaderContext,
    private readonly scheduler: RequestScheduler,
  ) {
    this.probes = new HostProbes(loader, scheduler);
    this.failures = new RequestFailures(loader, scheduler);
  }

  /** Call when a suspended loader resumes. */
  onRequestsResumed(): void {
    this.failures.onRequestsResumed();
  }

  /** Handles a new state of a request. Also called repeatedly while data streams in. */
  onRequestStateChange(request: SegmentRequest): void {
    const { loader } = this;
    if (loader.isDisposed()) return;
    this.probes.probeFallbackWhenSlow(request);
    // The checks below compare states by their numeric order, so reordering `RequestState` would
    // change which steps run.
    if (request.state < RequestState.Streaming) return;
    this.markTimes(request);
    if (request.state >= RequestState.Redirected) this.reportStatistics(request);
    // The request starts over, so neither success nor failure is judged for this state.
    if (request.state === RequestState.Redirected) {
      this.scheduler.send(request);
      return;
    }
    if (this.probes.isProbe(request)) {
      // A negative sequence number marks a probe that asks for the live head. If its answer names
      // the head, the server can be reached, and failed requests are sent again once the probe is
      // finished.
      const isOfHead = request.state === RequestState.Complete && request.info.fragments[0].sequenceNumber < 0;
      const isHeadTold = isOfHead && this.noteHead(request);
      this.probes.finishProbe(request);
      if (isHeadTold) this.failures.onServerBack();
      return;
    }
    // Has to precede `takeResponse`: this may replace the request's fragments, from which the
    // format of the arriving data is read.
    if (loader.policy.peakShave && request.peakShaveCandidate && request.state >= RequestState.NearlyDone) {
      this.acceptServerFormat(request);
    }
    if (this.hasUsableData(request)) this.takeResponse(request);
    if (request.state === RequestState.Complete) this.failures.onSuccess(request, this.getTrack(request));
    if (request.state === RequestState.Failed) this.failures.onFailure(request, this.getTrack(request));
    loader.pumpLoader();
    this.probes.probePrimaryWhileOnFallback(request);
  }

  private getTrack(request: SegmentRequest): StreamTrack {
    return isVideoRequest(request) ? this.loader.videoTrack : this.loader.audioTrack;
  }

  /**
   * Does nothing more for a kind of media once its first complete response has stored a URL.
   * `RequestFailures` compares the two URLs: if audio has arrived but video never has, it blames
   * the video format even without an answer.
   */
  private markTimes(request: SegmentRequest): void {
    const { loader } = this;
    const isVideo = isVideoRequest(request);
    if (isVideo ? loader.firstVideoResponseUrl : loader.firstAudioResponseUrl) return;
    if (request.state === RequestState.Redirected) loader.recordTick(isVideo ? 'vrr' : 'arr');
    if (request.state === RequestState.Complete) {
      loader[isVideo ? 'firstVideoResponseUrl' : 'firstAudioResponseUrl'] = request.getUrlText();
    }
    const isArriving = request.state === RequestState.NearlyDone || request.state === RequestState.Complete;
    if (isVideo && isArriving) setSchedulerPriorityThreshold(PLAYBACK_PRIORITY);
  }

  /**
   * Runs at each state change from `Redirected` on, so one request can publish several reports.
   * They share the same `rn`.
   */
  private reportStatistics({ timing, requestNumber, sawServerBwe3 }: SegmentRequest): void {
    const { loader } = this;
    if (loader.policy.logRequestStats) {
      const { rt, pt, stall, elbowTime: elt, elbowBytes: elb } = timing.getTimingSummary();
      const rn = String(requestNumber);
      if (timing.trace) loader.publishDiagnostic('rqd', formatErrorDetails({ rn, d: timing.trace.join('') }));
      loader.publishDiagnostic('rqs', formatErrorDetails({ rn, rt, pt, stall, elt, elb }));
    }
    if (sawServerBwe3) loader.publishDiagnostic('sbwe3', '1', true);
  }

  /**
   * A busy server may send a lower format than requested, one of those that the request has named. If so, makes the
   * track continue in that format.
   */
  private acceptServerFormat(request: SegmentRequest): void {
    // Cleared before any check, so that a later state change of the same request doesn't repeat
    // the switch.
    request.peakShaveCandidate = false;
    const itag = request.getHeader('X-Response-Itag');
    const served = itag ? this.loader.formatSelector.findRepresentationByItag(itag) : null;
    if (!served) return;
    // The served format has headers of another size, while the byte total stays as requested. With
    // a range of 100,000 bytes and headers of 4,000, 96,000 are left for media.
    const mediaBytes = (request.info.range?.length ?? 0) - served.getHeaderByteCount();
    const [info] = served.getHeaderRequests(mediaBytes);
    if (!info) return;
    // The headers that arrive belong to the served format, so the requested one counts as not
    // fetched. This must happen before `replaceInfo`, after which the first fragment no longer
    // leads to the old format.
    getRepresentation(request.info.fragments[0]).headersRequested = false;
    served.headersRequested = true;
    request.replaceInfo(info);

    const { videoTrack } = this.loader;
    videoTrack.representation = served;
    if (videoTrack.nextFragment) videoTrack.nextFragment = info.fragments[info.fragments.length - 1];
    this.loader.publish('constraint', served.info.video?.quality ?? '');
    // Data of another file version doesn't fit the known description. The request is dropped and
    // the header flag is reset, but the track stays in the served format.
    if (!isOtherVersion(served, request.getHeader('X-Segment-Lmt'))) return;
    videoTrack.dropRequest(request);
    served.headersRequested = false;
  }

  /**
   * Partial data counts only if the policy allows streaming; otherwise the response is taken once,
   * when complete.
   */
  private hasUsableData({ state }: SegmentRequest): boolean {
    const isArriving = state === RequestState.Streaming || state === RequestState.NearlyDone;
    return state === RequestState.Complete || (isArriving && this.loader.policy.streamResponses);
  }

  private takeResponse(request: SegmentRequest): void {
    const track = this.getTrack(request);
    const { fragments } = request.info;
    if (this.loader.manifest.isManifestless) this.learnLiveHead(request, track);
    // Waits for `Complete`, since `bytesLoaded` still grows before that and a partial count would
    // make the rate too low.
    if (
      this.loader.manifest.isLive &&
      request.state === RequestState.Complete &&
      fragments[0].type === FragmentType.Media
    ) {
      this.loader.formatSelector.rates.noteSegment(
        fragments[0].stream.info,
        request.timing.bytesLoaded,
        this.loader.manifest.getAverageSegmentDuration(),
      );
    }
    // Only requests that begin and end with header fragments are fed to the track here.
    if (!fragments[0].isHeaderFragment() || !fragments[fragments.length - 1].isHeaderFragment()) return;
    for (const slice of request.slicer?.slices ?? []) track.feedSlice(slice);
    const representation = getRepresentation(fragments[0]);
    if (!this.loader.policy.killswitchMetadataEvents) this.loader.publish('metadata', representation);
    // All headers have arrived, yet the format still can't be used, so they are rejected together
    // with the host they came from.
    const isAllFetched = request.state === RequestState.Complete && !this.scheduler.isFetchingHeaders(representation);
    if (isAllFetched && representation.isRangeIndexed() && !representation.isInitialized()) {
      representation.rejectHeaders(request.requestUrl?.base);
    }
  }

  private learnLiveHead(request: SegmentRequest, track: StreamTrack): void {
    const { headLagEstimator } = this.loader;
    track.headPending = false;
    // A missing or zero lag adds no sample.
    if (request.walltimeLagSeconds) headLagEstimator.addSample(1, request.walltimeLagSeconds);
    this.noteHead(request);
  }

  /**
   * Stores the number of the newest live segment. Returns false if the server doesn't report it, or if the page can't
   * read it.
   */
  private noteHead(request: SegmentRequest): boolean {
    const headNumber = Number.parseInt(request.getHeader('X-Head-Seqnum') ?? '', 10);
    // A missing header parses to NaN, which is refused here just like 0.
    if (!headNumber) return false;
    // One answer updates the live indexes of all streams, not just that of the requested one.
    for (const { index } of this.loader.manifest.getStreamList()) {
      if (index instanceof LiveSegmentIndex) index.noteHead(headNumber);
    }
    return true;
  }

  /** Raises a fatal error: the browser couldn't decode the media that was appended last. */
  reportUnplayableFormat({ lastAppended, previousAppended }: StreamTrack): void {
    const details = lastAppended?.getFragmentDebugInfo() ?? {};
    const previous = previousAppended?.getFragmentDebugInfo() ?? {};
    // The prefix keeps both segments' details apart: a key `a` of the earlier one becomes `prev_a`
    // and doesn't overwrite `a`.
    for (const key of Object.keys(previous)) details[`prev_${key}`] = previous[key];
    this.loader.raiseLoaderError(true, 'fmt.unplayable', details);
  }
}

/**
 * Looks at the first fragment only, so a request must not mix audio and video.
 */
function isVideoRequest({ info }: SegmentRequest): boolean {
  return !!info.fragments[0].stream.info.video;
}

/** Whether the file on the server is another version than the one that the video's data describes. */
function isOtherVersion(representation: Representation, lastModified: string | null): boolean {
  // If either side gives no version, the file counts as unchanged. A header of "170" matches a
  // stored 170, while text that isn't a number counts as another version.
  return (
    !!lastModified &&
    representation instanceof SegmentBaseRepresentation &&
    !Number.isNaN(representation.lastModified) &&
    representation.lastModified !== Number(lastModified)
  );
}
