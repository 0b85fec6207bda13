import { nowMs } from '../../base/page/page-clock';
import { isPlaceholderFormat } from '../../media/media-format';
import { MediaUrlFallback } from '../../media/media-url-fallback';
import { getRepresentation } from '../../media/representations/representation';
import { SegmentRequestInfo } from '../../media/segment-request-info';
import { FragmentInfo, FragmentType } from '../../media/segments/fragment-info';
import { LiveSegmentIndex } from '../../media/segments/live-segment-index';
import type { StreamTrack } from '../buffers/stream-track';
import type { LoaderContext } from '../loader-context';
import type { RequestScheduler } from '../requests/request-scheduler';
import { RequestState, type SegmentRequest } from '../requests/segment-request';

/** Status codes of a server that doesn't have the segment. */
const NOT_THERE: readonly number[] = [204, 404, 410];
/** If less than this is buffered ahead of playback, a lost segment is skipped. */
const LOW_BUFFER_SECONDS = 8;
const EMPTY_BUFFER_SECONDS = 1;
/** If more segments than this are lost in a row, playback jumps to the newest part of the live stream. */
const MAX_LOST = 5;
/**
 * The server is asked for the number of the newest segment if no answer has contained it for the length of this many
 * segments.
 */
const HEAD_UPDATE = 1.5;
/** After this many seconds, the known number of the newest segment is out of date. */
const HEAD_MEMORY = 30;
/**
 * If playback has waited this many milliseconds for new live media, that is reported: the broadcast may be over. After
 * each report, the next one takes twice as long.
 */
const FIRST_SILENCE = 10_000;
const LONGEST_SILENCE = 300_000;

/**
 * Handles live segments that the servers don't have. If a segment isn't made yet, playback waits for it, however long
 * that takes. If it is lost, playback jumps over the hole.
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
    this.loader.headAdvance = 0;
    this.silence = FIRST_SILENCE;
    this.silenceEnd = Number.NaN;
  }

  /**
   * Whether the segment isn't made yet, according to the server's answer. False after a timeout, which says nothing
   * about that.
   */
  isAwaited({ info, isTooEarly, responseStatus }: SegmentRequest, secondsLeft: number): boolean {
    const [{ sequenceNumber, stream }] = info.fragments;
    const { index } = stream;
    const last = index.getLastSegmentNumber();
    if (!(index instanceof LiveSegmentIndex) || sequenceNumber < Math.max(last, 0)) return false;
    const age = index.getHeadAge();
    // A server may say "too early" even for a segment that never comes, so it is also asked for the newest segment.
    if (age > HEAD_UPDATE * index.targetDuration) this.askForHead(1000 * HEAD_UPDATE * index.targetDuration);
    if (age > HEAD_MEMORY && !isTooEarly) return false;
    if (secondsLeft < EMPTY_BUFFER_SECONDS) this.noteSilence();
    return sequenceNumber > last && NOT_THERE.includes(responseStatus);
  }

  /**
   * Whether a stream that has just begun has no segment that is so far behind its newest one. If so, the next request
   * asks for the segment after that. After any other failure, the next request keeps the full distance again.
   */
  isStreamYoung(request: SegmentRequest): boolean {
    const { loader } = this;
    const isYoung = request.isBeforeFirstSegment();
    loader.headAdvance = isYoung ? loader.headReadaheadSegments - request.info.headm + 1 : 0;
    // The next request is sent without a pause.
    if (isYoung) request.info.urlFallback.endBackoff();
    return isYoung;
  }

  /**
   * Whether a live stream may have begun so recently that its first segment is still being made. `waitedMs`: for how
   * long requests have been failing.
   */
  isFirstUnmade({ info, responseStatus }: SegmentRequest, waitedMs: number): boolean {
    return info.headm === 0 && responseStatus === 404 && waitedMs < 1000 * info.fragments[0].duration;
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

  /**
   * Asks the server for the number of the newest segment. Nearly any answer tells that, so a piece of audio is
   * requested, which is smallest.
   */
  private askForHead(pause: number): void {
    const state = this.headRequest?.state ?? RequestState.Disposed;
    const isAsked = state > RequestState.Disposed && state < RequestState.Complete;
    if (isAsked || nowMs() < this.headAskTime + pause) return;
    this.headAskTime = nowMs();
    const { audioTrack, videoTrack } = this.loader;
    const { representation } = isPlaceholderFormat(audioTrack.representation.info) ? videoTrack : audioTrack;
    const info = new SegmentRequestInfo([new FragmentInfo(FragmentType.Probe, representation)], '');
    info.headm = 0;
    // Failures of this request are counted separately, so that they don't delay requests for the audio itself.
    info.urlFallback = new MediaUrlFallback(representation.urlFallback.primary);
    this.headRequest = this.scheduler.startSegmentRequest(info);
    this.scheduler.keepUnqueued(this.headRequest);
  }

  /** Whether the servers lack the audio of this video segment, too. If so, the video format isn't at fault. */
  isSoundMissing({ info }: SegmentRequest): boolean {
    const { audioTrack, policy } = this.loader;
    const { nextFragment, representation } = audioTrack;
    const [{ sequenceNumber }] = info.fragments;
    const isFailing = nextFragment?.sequenceNumber === sequenceNumber && representation.urlFallback.failureCount > 0;
    return policy.isLiveStream && (isFailing || sequenceNumber === this.lostNumber);
  }

  /**
   * Whether a segment that was made must be given up, because the servers don't have it. False while enough is
   * buffered: the segment may still turn up.
   */
  isLost({ info, responseStatus }: SegmentRequest, track: StreamTrack, secondsLeft: number): boolean {
    const [fragment] = info.fragments;
    if (!this.isMade(fragment)) return false;
    // Media that is buffered behind the hole doesn't count once playback has jumped over it, as after a seek back.
    const isJumped = track.processor.getStartTime(fragment.sequenceNumber + 1) <= this.loader.currentTime;
    if (NOT_THERE.includes(responseStatus)) return isJumped || secondsLeft < LOW_BUFFER_SECONDS;
    // The very last segment of a broadcast isn't worth a stall, so it is given up after any failure.
    return secondsLeft < EMPTY_BUFFER_SECONDS && getRepresentation(fragment).isEndOfStream(fragment);
  }

  private isMade({ sequenceNumber, stream }: FragmentInfo): boolean {
    const isListed = sequenceNumber >= 0 && sequenceNumber <= stream.index.getLastSegmentNumber();
    return this.loader.policy.isLiveStream && isListed;
  }

  /** Whether this is the first segment in a row that the servers have lost. One alone says nothing about the others. */
  isFirstLost({ info, responseStatus }: SegmentRequest, track: StreamTrack): boolean {
    return !this.lostCounts.has(track) && NOT_THERE.includes(responseStatus) && this.isMade(info.fragments[0]);
  }

  goOnBehind(request: SegmentRequest, track: StreamTrack): void {
    const { loader, lostCounts } = this;
    const [{ sequenceNumber, stream }] = request.info.fragments;
    const lostCount = (lostCounts.get(track) ?? 0) + 1;
    lostCounts.set(track, lostCount);
    this.lostNumber = sequenceNumber;
    if (lostCount > MAX_LOST) {
      // The tracks stay in the map: for `isFirstLost`, the next lost segment still belongs to this row.
      for (const each of lostCounts.keys()) lostCounts.set(each, 0);
      track.dropRequest(request);
      // Playback jumps to the newest part of the live stream. A segment may be missing there, too, so the player then
      // seeks a second time, to where both tracks begin.
      loader.syncSeekPending ||= loader.manifest.isManifestless && loader.policy.manifestlessSynchronized;
      loader.publish('seekplayerrequired', Number.POSITIVE_INFINITY);
    } else {
      const seconds = stream.index.getDuration(sequenceNumber) || loader.manifest.getAverageSegmentDuration();
      track.skipSegment(request, seconds);
    }
  }
}
