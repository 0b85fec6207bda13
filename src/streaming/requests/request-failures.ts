import { nowMs, runningMs } from '../../base/page/page-clock';
import { getRepresentation, type Representation } from '../../media/representations/representation';
import type { StreamTrack } from '../buffers/stream-track';
import { MissingSegments } from '../live/missing-segments';
import { FRAME_STEP, type LoaderContext } from '../loader-context';
import type { RequestScheduler } from './request-scheduler';
import type { SegmentRequest } from './segment-request';

/** With less media ahead, a format that goes on failing gives way to another, which still comes in time. */
const LOW_BUFFER_SECONDS = 8;
const EMPTY_BUFFER_SECONDS = 1;
const HOSTS = 2;
/** A format is asked for once from each host and once more after a pause before it is given up. */
const FORMAT_TRIES = HOSTS + 1;
/** After this time a format that was given up is tried again. */
const FORMAT_REST_MS = 15_000;
/** How long playback stands still for media that may yet come, and for media that is refused. */
const PATIENCE_MS = 30_000;
const REFUSAL_PATIENCE_MS = 8000;
/** Media that has failed for so long ends the playback as soon as it stands still: the app hears of it within a minute. */
const LONGEST_OUTAGE_MS = 40_000;
const SHORTEST_STANDSTILL_MS = 1000;

interface Outage {
  /** When requests began to fail, in milliseconds for which the page has run. */
  since: number;
  /** When nothing was left to play; NaN while something is. */
  emptySince: number;
  /** For how long the page had stood still by the last failure, counted from anywhere. */
  standstill: number;
}

/**
 * What the loader does about requests that fail. While the buffer lasts, the same format is asked for again, with growing
 * pauses and from both hosts. When the buffer runs low, another format is tried. Only if that one comes was the first to
 * blame; else the trouble is a general one, and playback waits for the format that it wants.
 */
export class RequestFailures {
  /** Given up, while nobody knows yet whether another format comes. */
  private suspect: Representation | null = null;
  /** Given up, while another format came. */
  private culprit: Representation | null = null;
  /** Failures after which a format is given up. */
  private formatTries = FORMAT_TRIES;
  /** Of tracks whose latest request has failed. */
  private readonly outages = new Map<StreamTrack, Outage>();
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
    this.endBackoff();
    this.loader.pumpLoader();
  }

  private endBackoff(): void {
    for (const { urlFallback } of this.loader.manifest.getStreamList()) urlFallback.endBackoff();
  }

  /** It answers other requests than those that fail. */
  onServerBack(): void {
    this.outages.clear();
    this.retryAtOnce();
  }

  onSuccess(request: SegmentRequest, track: StreamTrack): void {
    const { loader } = this;
    this.outages.delete(track);
    this.missing.onSuccess(track);
    const { fragments } = request.info;
    const isMedia = !fragments[fragments.length - 1].isHeaderFragment();
    if (track === loader.videoTrack && isMedia) this.judgeFormats(getRepresentation(fragments[0]));
    // A retry that is still unanswered was sent while nothing got through.
    const [waiting] = loader.getOtherTrack(track).requests;
    if (waiting?.isUnansweredRetry() && waiting.timing.startTime < request.timing.startTime) {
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
    // What stood in for the format gives way to it.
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
    if (!isGivenUp && isTriedOut && this.missing.isLost(request, secondsLeft)) {
      this.missing.goOnBehind(request, track);
      // The next one isn't to blame.
      this.endBackoff();
      return;
    }
    if (this.isStuck(request, track)) {
      loader.publish('reattachrequired');
      return;
    }
    track.dropRequest(request);
    // Another format can only begin where a segment does.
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
    // Silence is the network's, unless the sound got through.
    const isFormatMeant = request.wasAnswered() || (!!firstAudioResponseUrl && !firstVideoResponseUrl);
    return isFormatMeant && secondsLeft < LOW_BUFFER_SECONDS && urlFallback.failureCount >= this.formatTries;
  }

  private giveUpFormat(representation: Representation): void {
    if (representation !== this.culprit) this.suspect = representation;
    this.loader.formatSelector.markFormatFailed(representation, FORMAT_REST_MS);
  }

  /** Another format fails as well. */
  private acquitSuspect(suspect: Representation): void {
    this.suspect = null;
    this.formatTries = suspect.urlFallback.failureCount + FORMAT_TRIES;
    this.loader.formatSelector.restoreFormat(suspect);
  }

  /**
   * Waiting for a network that is known to be down doesn't count, nor does time in which the page stood still. A request that
   * died in it is sent again.
   */
  private isPatienceOver(request: SegmentRequest, track: StreamTrack, secondsLeft: number): boolean {
    if (navigator.onLine === false) {
      this.outages.delete(track);
      return false;
    }
    const now = runningMs();
    const standstill = nowMs() - now;
    const outage = this.outages.get(track) ?? { since: now, emptySince: Number.NaN, standstill };
    const hasStoodStill = standstill - outage.standstill > SHORTEST_STANDSTILL_MS;
    outage.standstill = standstill;
    this.outages.set(track, outage);
    if (secondsLeft > EMPTY_BUFFER_SECONDS) outage.emptySince = Number.NaN;
    else if (Number.isNaN(outage.emptySince)) outage.emptySince = now;
    const patience = this.isRefused(request) ? REFUSAL_PATIENCE_MS : PATIENCE_MS;
    const isPlaybackWaiting = now >= outage.emptySince && !hasStoodStill;
    return isPlaybackWaiting && (now - outage.emptySince > patience || now - outage.since > LONGEST_OUTAGE_MS);
  }

  /** A busy server's refusal passes, unless others can stand in for these formats, or these did so in vain. */
  private isRefused({ errorCode, responseStatus }: SegmentRequest): boolean {
    const { firstVideoAppendTime, formatSet } = this.loader;
    const isReplaceable = !!formatSet.fallback || (formatSet.isLastResort && !firstVideoAppendTime);
    return errorCode === 'net.badstatus' && (responseStatus < 500 || isReplaceable);
  }

  /** Playback waits for the rest of a segment in a format that was given up meanwhile. */
  private isStuck({ info }: SegmentRequest, { representation }: StreamTrack): boolean {
    const { policy, rebuffered } = this.loader;
    const [first, second] = info.fragments;
    return policy.reattachOnStuck && rebuffered && !second && first.offset > 0 && first.stream !== representation;
  }
}
