import { nowMs } from '../../base/page/page-clock';
import { isPlaceholderFormat } from '../../media/media-format';
import { MediaUrlFallback } from '../../media/media-url-fallback';
import { SegmentRequestInfo } from '../../media/segment-request-info';
import { FragmentInfo, FragmentType } from '../../media/segments/fragment-info';
import { LiveSegmentIndex } from '../../media/segments/live-segment-index';
import type { StreamTrack } from '../buffers/stream-track';
import type { LoaderContext } from '../loader-context';
import type { RequestScheduler } from '../requests/request-scheduler';
import { RequestState, type SegmentRequest } from '../requests/segment-request';

/** Answers of a server that doesn't have the segment. */
const NOT_THERE: readonly number[] = [204, 404, 410];
/** With less media ahead, playback gives a lost segment up. */
const LOW_BUFFER_SECONDS = 8;
const EMPTY_BUFFER_SECONDS = 1;
/** With so many lost ones in a row, nothing is left of that part of the stream. */
const MAX_LOST = 5;
/** After so many segments' time without one, the server is asked where the head is. */
const HEAD_UPDATE = 1.5;
/** Seconds after which nobody knows any more where it was. */
const HEAD_MEMORY = 30;
/** Milliseconds at the end of all media after which the broadcast may be over. Each further time takes twice as long. */
const FIRST_SILENCE = 30_000;
const LONGEST_SILENCE = 300_000;

/**
 * Live segments that the servers don't have. Either they aren't made yet, and playback waits for them, however long the
 * encoder is silent; or they are lost, and playback goes over the hole.
 */
export class MissingSegments {
  private readonly lostCounts = new Map<StreamTrack, number>();
  private lostNumber = -1;
  private headRequest: SegmentRequest | null = null;
  private headAskTime = Number.NEGATIVE_INFINITY;
  private silence = FIRST_SILENCE;
  private silenceEnd = Number.NaN;

  constructor(
    private readonly loader: LoaderContext,
    private readonly scheduler: RequestScheduler,
  ) {}

  onSuccess(track: StreamTrack): void {
    this.lostCounts.delete(track);
    this.silence = FIRST_SILENCE;
    this.silenceEnd = Number.NaN;
  }

  /**
   * The segment isn't made yet, as far as the server says. One that holds its answer until there is something would never
   * say so.
   */
  isAwaited({ info, isTooEarly, responseStatus }: SegmentRequest, secondsLeft: number): boolean {
    const [{ sequenceNumber, stream }] = info.fragments;
    const { index } = stream;
    if (!(index instanceof LiveSegmentIndex) || sequenceNumber <= index.getLastSegmentNumber()) return false;
    const age = index.getHeadAge();
    // Servers also say that it is too early for one that never comes.
    if (age > HEAD_UPDATE * index.targetDuration) this.askForHead(1000 * HEAD_UPDATE * index.targetDuration);
    if (age > HEAD_MEMORY && !isTooEarly) return false;
    if (secondsLeft < EMPTY_BUFFER_SECONDS) this.noteSilence();
    return NOT_THERE.includes(responseStatus);
  }

  private noteSilence(): void {
    const now = nowMs();
    this.silenceEnd ||= now + this.silence;
    if (now > this.silenceEnd) {
      this.silence = Math.min(2 * this.silence, LONGEST_SILENCE);
      this.silenceEnd = now + this.silence;
      this.loader.publish('livesilence');
    }
  }

  /** Mostly, any answer tells where it is. That of the sound is the smallest. */
  private askForHead(pause: number): void {
    const state = this.headRequest?.state ?? RequestState.Disposed;
    const isAsked = state > RequestState.Disposed && state < RequestState.Complete;
    if (isAsked || nowMs() < this.headAskTime + pause) return;
    this.headAskTime = nowMs();
    const { audioTrack, videoTrack } = this.loader;
    const { representation } = isPlaceholderFormat(audioTrack.representation.info) ? videoTrack : audioTrack;
    const info = new SegmentRequestInfo([new FragmentInfo(FragmentType.Probe, representation)], '');
    info.headm = 0;
    // The sound itself is asked for as soon as it would be without this.
    info.urlFallback = new MediaUrlFallback(representation.urlFallback.primary);
    this.headRequest = this.scheduler.startSegmentRequest(info);
    this.scheduler.keepUnqueued(this.headRequest);
  }

  /** Then no format of the picture is to blame. */
  isSoundMissing({ info }: SegmentRequest): boolean {
    const { audioTrack, manifest } = this.loader;
    const { nextFragment, representation } = audioTrack;
    const [{ sequenceNumber }] = info.fragments;
    const isFailing = nextFragment?.sequenceNumber === sequenceNumber && representation.urlFallback.failureCount > 0;
    return manifest.isLive && (isFailing || sequenceNumber === this.lostNumber);
  }

  /** The servers have no such segment, although it was made. While the buffer lasts, it may still turn up. */
  isLost({ info, responseStatus }: SegmentRequest, secondsLeft: number): boolean {
    const [{ sequenceNumber, stream }] = info.fragments;
    const isMade = sequenceNumber >= 0 && sequenceNumber <= stream.index.getLastSegmentNumber();
    const isGone = this.loader.manifest.isLive && isMade && NOT_THERE.includes(responseStatus);
    return isGone && secondsLeft < LOW_BUFFER_SECONDS;
  }

  goOnBehind(request: SegmentRequest, track: StreamTrack): void {
    const { loader, lostCounts } = this;
    const [{ sequenceNumber, stream }] = request.info.fragments;
    const lostCount = (lostCounts.get(track) ?? 0) + 1;
    lostCounts.set(track, lostCount);
    this.lostNumber = sequenceNumber;
    if (lostCount > MAX_LOST) {
      lostCounts.clear();
      track.dropRequest(request);
      // The hole may reach beyond the place that this leads to.
      loader.syncSeekPending ||= loader.manifest.isManifestless && loader.policy.manifestlessSynchronized;
      loader.publish('seekplayerrequired', Number.POSITIVE_INFINITY);
    } else {
      const seconds = stream.index.getDuration(sequenceNumber) || loader.manifest.getAverageSegmentDuration();
      track.skipSegment(request, seconds);
    }
  }
}
