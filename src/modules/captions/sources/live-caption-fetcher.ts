import { Disposable } from '../../../base/events/disposable';
import {
  type CancellablePromise,
  RequestCancelledError,
  sendPromiseRequestWithRetry,
} from '../../../base/net/promise-requests';
import type { RequestOptions } from '../../../base/net/requests';
import { OneShotTimer } from '../../../base/timing/timers';
import type { Representation } from '../../../media/representations/representation';
import type { SegmentRequestInfo } from '../../../media/segment-request-info';
import type { FragmentInfo } from '../../../media/segments/fragment-info';
import type { MediaTime } from '../../../media/time-lines';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import { getPlayerConfig, getTimeLines } from '../../../player/modules/player-facade';
import { PlayerListeners } from '../../../player/modules/player-listeners';
import { HostStatsMap } from '../../../streaming/requests/host-stats';
import {
  applyMediaRedirect,
  buildFragmentRequestUrl,
  type MediaRequestUrl,
} from '../../../streaming/requests/media-request-url';
import { parseRedirectTarget } from '../../../streaming/requests/response-checks';
import { FetchedSegmentSet } from './fetched-segments';

const POLL_MS = 1000;
const MAX_SECONDS_AHEAD = 30;
const ATTEMPTS = 3;
const FIRST_PAUSE_MS = 100;
const MAX_REDIRECTS = 5;

const requestOptions: RequestOptions = {
  method: 'GET',
  format: 'RAW',
  withCredentials: true,
  responseType: 'arraybuffer',
  // In milliseconds. Without a limit, a segment that never arrives would hold up the next ones.
  timeout: 10_000,
};

export interface LiveCaptionCallbacks {
  deliver(body: Uint8Array, fragment: FragmentInfo): void;
  /** Called if the next segments don't continue the last ones, as after a seek. */
  onReset(): void;
}

/** Fetches the segments of a caption stream: first the current one, then each next one shortly before its time. */
export class LiveCaptionFetcher extends Disposable {
  private readonly experiments = getPlayerConfig(this.api).experiments;
  private readonly playerEvents = this.registerDisposable(new PlayerListeners(this.api));
  private readonly pollTimer = this.registerDisposable(new OneShotTimer(() => this.poll(), POLL_MS));
  private readonly hostStats = new HostStatsMap();
  private readonly fetched = new FetchedSegmentSet();
  /**
   * The segment that was requested last. After a seek, this is an empty marker at the new position, so that the next
   * request is for the segment there.
   */
  private lastFragment: FragmentInfo | null = null;
  private pending: CancellablePromise<XMLHttpRequest> | null = null;
  /** Whether the segment at the current position isn't known yet. The index may be empty until media has loaded. */
  private isPositionUnknown = true;

  constructor(
    private readonly api: PlayerModuleApi,
    private readonly stream: Representation,
    private readonly callbacks: LiveCaptionCallbacks,
  ) {
    super();
    this.playerEvents.listen('seekto', (seconds) => this.onSeek(seconds));
    this.playerEvents.listen('progresssync', () => this.findPosition());
    this.findPosition();
    this.poll();
  }

  private onSeek(seconds: number): void {
    if (this.stream.isManifestless()) this.isPositionUnknown = true;
    else this.seekFetcherTo(getTimeLines(this.api).toMediaTime(seconds));
  }

  private findPosition(): void {
    if (!this.isPositionUnknown || !this.stream.index.hasSegments()) return;
    this.isPositionUnknown = false;
    this.seekFetcherTo(this.getMediaTime());
  }

  private getMediaTime(): MediaTime {
    return getTimeLines(this.api).toMediaTime(this.api.getCurrentTime());
  }

  private seekFetcherTo(time: MediaTime): void {
    this.reset();
    [this.lastFragment] = this.stream.getRequestForTime(time).fragments;
    this.callbacks.onReset();
  }

  private reset(): void {
    this.fetched.clear();
    this.pending?.cancel();
    this.pending = null;
  }

  private poll(): void {
    const request = this.getNextRequest();
    if (request) {
      const { fragments } = request;
      if (!this.fetched.contains(fragments[0].sequenceNumber)) this.fetchSegment(request);
      this.lastFragment = fragments[fragments.length - 1];
    }
    this.pollTimer.start();
  }

  private getNextRequest(): SegmentRequestInfo | null {
    const { lastFragment, stream } = this;
    // Requests nothing while the device is offline: each segment would fail and count as lost.
    if (navigator.onLine === false) return null;
    if (!lastFragment || this.pending || !stream.canContinueAfter(lastFragment)) return null;
    if (lastFragment.startTime > this.getMediaTime() + MAX_SECONDS_AHEAD) return null;
    const request = stream.getNextRequest(lastFragment);
    // Without a duration, the segment's start isn't known either. So the request waits until the duration is known.
    const isUnknown = !request?.fragments[0].duration;
    return isUnknown && !this.experiments.isEnabled('disable_captions_unknown_requests') ? null : request;
  }

  private async fetchSegment(request: SegmentRequestInfo): Promise<void> {
    const [fragment] = request.fragments;
    this.fetched.add(fragment.sequenceNumber);
    let body = new Uint8Array(0);
    try {
      body = await this.fetchBody(request);
    } catch (error) {
      if (error instanceof RequestCancelledError) return;
      // Goes on after an error: only the captions of this segment are missing.
    }
    this.pending = null;
    if (body.length) this.callbacks.deliver(body, fragment);
  }

  /** Sends a request. Counts the host's failures, so that the next request goes to the other host. */
  private async send(url: MediaRequestUrl): Promise<XMLHttpRequest> {
    const host = this.hostStats.getHostStats(url.base.getMediaUrlHost());
    this.pending = sendPromiseRequestWithRetry(url.toUrlString(), requestOptions, ATTEMPTS, FIRST_PAUSE_MS);
    try {
      const request = await this.pending;
      host.recordSuccess();
      return request;
    } catch (error) {
      if (!(error instanceof RequestCancelledError)) host.errors++;
      throw error;
    }
  }

  /** Follows redirects. Media servers send them as a text that contains the new address. */
  private async fetchBody(request: SegmentRequestInfo): Promise<Uint8Array<ArrayBuffer>> {
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
      const url = buildFragmentRequestUrl(request, this.hostStats);
      const { response } = await this.send(url);
      const body = new Uint8Array(response ?? 0);
      const target = parseRedirectTarget(body);
      if (!target || this.experiments.isEnabled('disable_captions_redirects_redux')) return body;
      applyMediaRedirect(request.urlFallback, url, target);
      request.requestId = url.get('req_id') ?? '';
    }
    throw new Error('Too many redirects');
  }

  protected override releaseResources(): void {
    super.releaseResources();
    this.pending?.cancel();
  }
}
