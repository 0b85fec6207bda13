import { isRefusal } from '../../base/net/xhr';
import { nowMs, runningMs } from '../../base/page/page-clock';
import { getRepresentation, type Representation } from '../../media/representations/representation';
import type { StreamTrack } from '../buffers/stream-track';
import { MissingSegments } from '../live/missing-segments';
import { FRAME_STEP, type LoaderContext } from '../loader-context';
import type { RequestScheduler } from './request-scheduler';
import type { SegmentRequest } from './segment-request';

/**
 * If less than this is left to play, a format that keeps failing is replaced by another, which can still arrive in
 * time.
 */
const LOW_BUFFER_SECONDS = 8;
const EMPTY_BUFFER_SECONDS = 1;
const HOSTS = 2;
/** A format is given up after this many failed requests: one to each host, and one more after a pause. */
const FORMAT_TRIES = HOSTS + 1;
/** A format that was given up is tried again after this time. */
const FORMAT_REST_MS = 15_000;
/**
 * Playback ends with an error after it has waited this long for media that may still arrive. If the server refuses the
 * media, `REFUSAL_PATIENCE_MS` applies.
 */
const PATIENCE_MS = 30_000;
const REFUSAL_PATIENCE_MS = 8000;
/**
 * If requests have failed for this long, playback ends as soon as it stalls, so that the app gets the error within a
 * minute.
 */
const LONGEST_OUTAGE_MS = 40_000;
const SHORTEST_STANDSTILL_MS = 1000;

interface Outage {
  /** When requests began to fail, in milliseconds as returned by `runningMs`. */
  since: number;
  /** When the buffered media ran out, as returned by `runningMs`; NaN while some is left to play. */
  emptySince: number;
  /** Since when the server has been refusing the media, as returned by `runningMs`; NaN if it doesn't. */
  refusedSince: number;
  /** `nowMs()` minus `runningMs()` at the last failure. The difference grows while the page is stopped. */
  standstill: number;
}

/**
 * Decides what to do if requests fail. While the buffer lasts, the same format is requested again, with growing pauses
 * and from both hosts. When the buffer runs low, another format is tried. If that one arrives, the first format was at
 * fault. If it fails, too, all requests are affected, and playback waits for the first format.
 */
export class RequestFailures {
  /** A format that was given up. It may not be at fault: that is known once another format has arrived or failed. */
  private suspect: Representation | null = null;
  /** A format that was given up and is at fault, since another one has arrived. */
  private culprit: Representation | null = null;
  /** A format is given up after this many failures. */
  private formatTries = FORMAT_TRIES;
  /** For each track whose latest request has failed: since when its requests have been failing. */
  private readonly outages = new Map<StreamTrack, Outage>();
  /** The tracks for which no media has arrived since a failure. */
  private readonly failingTracks = new Set<StreamTrack>();
  private readonly missing: MissingSegments;

  constructor(
    private readonly loader: LoaderContext,
    private readonly scheduler: RequestScheduler,
  ) {
    this.missing = new MissingSegments(loader, scheduler);
    const retryAtOnce = () => this.retryAtOnce();
    window.addEventListener('online', retryAtOnce);
    loader.addDisposeCallback(() => window.removeEventListener('online', retryAtOnce));
  }

  private retryAtOnce(): void {
    const { manifest } = this.loader;
    if (manifest.refreshTimer?.isActive()) manifest.refreshManifest();
    this.endBackoff();
    this.loader.pumpLoader();
  }

  private endBackoff(): void {
    for (const { urlFallback } of this.loader.manifest.getStreamList()) urlFallback.endBackoff();
  }

  /**
   * Sends all failed requests again at once. Call when the server has answered a probe, so that it can be reached
   * again.
   */
  onServerBack(): void {
    this.outages.clear();
    this.retryAtOnce();
  }

  /** Forgets all earlier failures: nothing was requested since, so the servers may work now. */
  onRequestsResumed(): void {
    this.outages.clear();
    this.loader.headAdvance = 0;
  }

  onSuccess(request: SegmentRequest, track: StreamTrack): void {
    const { loader } = this;
    this.outages.delete(track);
    this.missing.onSuccess(track);
    const { fragments } = request.info;
    const isMedia = !fragments[fragments.length - 1].isHeaderFragment();
    if (isMedia) this.failingTracks.delete(track);
    if (track === loader.videoTrack && isMedia) this.judgeFormats(getRepresentation(fragments[0]));
    // The other track's requests may have failed, too, and its newest one may still be unanswered. It was sent while the
    // network was down, so it is sent again.
    const other = loader.getOtherTrack(track);
    const [waiting] = other.requests;
    const isDelayed = this.failingTracks.has(other) && waiting?.isUnansweredRetry();
    if (isDelayed && waiting.timing.startTime < request.timing.startTime) {
      waiting.abortAsTimeout(false);
    }
  }

  private judgeFormats(received: Representation): void {
    const { loader, scheduler } = this;
    this.formatTries = FORMAT_TRIES;
    this.culprit = this.suspect ?? this.culprit;
    this.suspect = null;
    if (received !== this.culprit) return;
    this.culprit = null;
    const { formatSelector, manifest, videoTrack, audioTrack } = loader;
    formatSelector.restoreFormat(received);
    if (manifest.isLive) return;
    // The format works again. It replaces the media that was fetched in another format meanwhile.
    formatSelector.upgradePending = true;
    scheduler.updateFormatSelection();
    scheduler.trimReadaheadForSwitch(videoTrack, audioTrack);
  }

  onFailure(request: SegmentRequest, track: StreamTrack): void {
    const { loader } = this;
    const [first] = request.info.fragments;
    const representation = getRepresentation(first);
    const secondsLeft = track.buffered.getSecondsAfter(loader.currentTime);
    if (this.missing.isAwaited(request, secondsLeft)) {
      this.outages.delete(track);
      track.dropRequest(request);
      return;
    }
    if (this.missing.isStreamYoung(request)) {
      track.dropRequest(request);
      return;
    }
    this.failingTracks.add(track);
    const isGivenUp =
      !this.missing.isSoundMissing(request) && this.isFormatGivenUp(request, representation, secondsLeft);
    const details = request.getRequestDebugInfo();
    if (isGivenUp) details.stun = '1';
    if (!request.isTooEarly) loader.raiseLoaderError(false, request.errorCode, details);
    if (loader.isDisposed()) return;
    if (!request.isHostHealthy() || this.isPatienceOver(request, track, secondsLeft)) {
      loader.raiseLoaderError(true, 'net.retryexhausted', { ...details, e: request.errorCode });
      return;
    }
    const isOtherFormat = !!representation.info.video && !!this.suspect && representation !== this.suspect;
    const tries = representation.info.video ? FORMAT_TRIES : HOSTS;
    const isTriedOut = isOtherFormat || representation.urlFallback.failureCount >= tries;
    if (isGivenUp) this.giveUpFormat(representation);
    else if (isOtherFormat) this.acquitSuspect(this.suspect!);
    if (!isGivenUp && isTriedOut && this.missing.isLost(request, track, secondsLeft)) {
      this.missing.goOnBehind(request, track);
      // The lost segment is skipped. The next one may well exist, so it is requested without a pause.
      this.endBackoff();
      return;
    }
    if (this.isStuck(request, track)) {
      loader.publish('reattachrequired');
      return;
    }
    track.dropRequest(request);
    // Another format can begin only at the start of a segment, so this whole segment is requested again.
    if (isGivenUp && first.range && first.offset > 0) {
      [track.nextFragment] = representation.getRequestForTime(first.startTime + FRAME_STEP).fragments;
    }
  }

  private isFormatGivenUp(
    request: SegmentRequest,
    { info, urlFallback }: Representation,
    secondsLeft: number,
  ): boolean {
    const { formatSelector, firstAudioResponseUrl, firstVideoResponseUrl } = this.loader;
    if (!info.video || formatSelector.ladder.length < 2 || formatSelector.hasRecentFormatFailure()) return false;
    if (info === this.culprit?.info) return true;
    // If the server hasn't answered, the network is at fault, not the format. But if audio has arrived and video never
    // has, it must be the format.
    const isFormatMeant = request.wasAnswered() || (!!firstAudioResponseUrl && !firstVideoResponseUrl);
    return isFormatMeant && secondsLeft < LOW_BUFFER_SECONDS && urlFallback.failureCount >= this.formatTries;
  }

  private giveUpFormat(representation: Representation): void {
    if (representation !== this.culprit) this.suspect = representation;
    this.loader.formatSelector.markFormatFailed(representation, FORMAT_REST_MS);
  }

  /**
   * Call when the format that replaced the suspected one has failed, too. So the suspected format isn't at fault, and
   * is used again.
   */
  private acquitSuspect(suspect: Representation): void {
    this.suspect = null;
    this.formatTries = suspect.urlFallback.failureCount + FORMAT_TRIES;
    this.loader.formatSelector.restoreFormat(suspect);
  }

  /**
   * Whether playback has waited too long for this track, so that the loader gives up. A failure while the device is
   * offline restarts the count. So does a lost live segment, unless the one before it was lost, too. Time in which the
   * page was stopped doesn't count.
   */
  private isPatienceOver(request: SegmentRequest, track: StreamTrack, secondsLeft: number): boolean {
    if (navigator.onLine === false || this.missing.isFirstLost(request, track)) {
      this.outages.delete(track);
      return false;
    }
    const now = runningMs();
    const standstill = nowMs() - now;
    const unknown = { emptySince: Number.NaN, refusedSince: Number.NaN };
    const outage = this.outages.get(track) ?? { since: now, standstill, ...unknown };
    const hasStoodStill = standstill - outage.standstill > SHORTEST_STANDSTILL_MS;
    outage.standstill = standstill;
    this.outages.set(track, outage);
    if (secondsLeft > EMPTY_BUFFER_SECONDS) outage.emptySince = Number.NaN;
    else if (Number.isNaN(outage.emptySince)) outage.emptySince = now;
    const isRefused = this.isRefused(request);
    if (!isRefused) outage.refusedSince = Number.NaN;
    else if (Number.isNaN(outage.refusedSince)) outage.refusedSince = now;
    const isPlaybackWaiting = now >= outage.emptySince && !hasStoodStill;
    const waitedMs = now - outage.emptySince;
    const refusedMs = Math.min(waitedMs, now - outage.refusedSince);
    const isTooLong =
      waitedMs > PATIENCE_MS || refusedMs > REFUSAL_PATIENCE_MS || now - outage.since > LONGEST_OUTAGE_MS;
    return isPlaybackWaiting && isTooLong && !this.missing.isFirstUnmade(request, now - outage.since);
  }

  /**
   * Whether the server refuses the media for good. A temporary failure also counts as such if there are fallback
   * formats, or if these have failed, too.
   */
  private isRefused({ errorCode, responseStatus }: SegmentRequest): boolean {
    const { firstVideoAppendTime, formatSet } = this.loader;
    const isReplaceable = !!formatSet.fallback || (formatSet.isLastResort && !firstVideoAppendTime);
    return errorCode === 'net.badstatus' && (isRefusal(responseStatus) || isReplaceable);
  }

  /** Whether playback is waiting for the rest of a segment, but the track has switched to another format meanwhile. */
  private isStuck({ info }: SegmentRequest, { representation }: StreamTrack): boolean {
    const { policy, rebuffered } = this.loader;
    const [first, second] = info.fragments;
    return policy.reattachOnStuck && rebuffered && !second && first.offset > 0 && first.stream !== representation;
  }
}
