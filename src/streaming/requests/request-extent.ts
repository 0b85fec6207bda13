import type { Representation } from '../../media/representations/representation';
import { SegmentRequestInfo } from '../../media/segment-request-info';
import type { FragmentInfo } from '../../media/segments/fragment-info';
import type { StreamTrack } from '../buffers/stream-track';
import { FRAME_STEP, type LoaderContext } from '../loader-context';
import { getPictureReadaheadSeconds, type ReadaheadLimits } from './readahead-limits';

/**
 * If a request would end with a part of a segment, and that part has less than this share of the request's bytes, it is
 * left out.
 */
const MIN_LAST_PIECE_SHARE = 0.4;
/** An audio request has at least this many bytes, even if more audio than video has been requested. */
const MIN_SOUND_BYTES = 16_384;

/** Decides how much media the next request of a track fetches. */
export class RequestExtent {
  constructor(
    private readonly loader: LoaderContext,
    private readonly limits: ReadaheadLimits,
  ) {}

  /** Returns the request that follows `fragment`, or null if there is none. `secondsAhead` are already requested. */
  continueAfter(
    fragment: FragmentInfo,
    representation: Representation,
    other: StreamTrack,
    secondsAhead: number,
  ): SegmentRequestInfo | null {
    if (!representation.isRangeIndexed()) return representation.getNextRequest(fragment);
    const otherRate = other.representation.info.byteRate;
    const byteCount = this.loader.requestSizer.getRequestBytes(
      representation.info.byteRate,
      otherRate,
      secondsAhead,
      representation.isInitialized() && this.isAtLowestQuality(),
    );
    const mostBytes = this.getSoundLimitBytes(fragment, other);
    const leastBytes = Math.max(this.getPictureBytes(fragment), this.getReplacementBytes(fragment, representation));
    const bytes = Math.ceil(Math.max(Math.min(byteCount, mostBytes), leastBytes));
    const info = representation.getContinuationRequest(fragment, bytes);
    const wholeBytes = info ? getWholeBytes(info) : 0;
    const isSmall = wholeBytes <= this.loader.policy.maxRequestBytes;
    return wholeBytes && isSmall ? representation.getContinuationRequest(fragment, wholeBytes) : info;
  }

  /**
   * Size of the next video segment if other media is already buffered in its place, else 0. Only a whole segment can
   * replace buffered media.
   */
  private getReplacementBytes({ pieceEnd, stream }: FragmentInfo, representation: Representation): number {
    const { videoTrack, currentTime } = this.loader;
    const bufferedEnd = videoTrack.buffered.getPlayableEnd(currentTime);
    const isThere = pieceEnd + FRAME_STEP < bufferedEnd;
    if (!isThere || !stream.info.video || !representation.isInitialized()) return 0;
    const [{ startTime, duration, range }] = representation.getRequestForTime(pieceEnd + FRAME_STEP).fragments;
    return startTime + duration < bufferedEnd + FRAME_STEP ? range!.length : 0;
  }

  /**
   * How many bytes an audio request may have. Audio has to wait in memory for its picture, so the request ends where
   * the next video request will end.
   */
  private getSoundLimitBytes({ pieceEnd, stream }: FragmentInfo, { nextFragment: picture }: StreamTrack): number {
    if (stream.info.video || !picture || picture.endOfStream) return Number.POSITIVE_INFINITY;
    const { requestSizer, formatSelector, currentTime, bandwidthEstimator } = this.loader;
    const { byteRate } = stream.info;
    const pictureRate = picture.stream.info.byteRate;
    const pictureBytes = requestSizer.getRequestBytes(pictureRate, byteRate, picture.pieceEnd - currentTime);
    const seconds = pictureBytes / pictureRate;
    // Video in a lower quality than allowed is requested segment by segment.
    const pictureSeconds = formatSelector.isLowered() ? Math.min(seconds, picture.duration || seconds) : seconds;
    // A smaller answer would be over before the next one begins, and nothing would arrive in between.
    const waitBytes = bandwidthEstimator.getDelayEstimate() * requestSizer.getCurrentByteRate();
    return Math.max(MIN_SOUND_BYTES, waitBytes, (picture.pieceEnd + pictureSeconds - pieceEnd) * byteRate);
  }

  /**
   * How many bytes are missing before the first picture can show. 0 if a picture shows already. One request fetches
   * them all, since fewer would show nothing.
   */
  private getPictureBytes({ pieceEnd, stream }: FragmentInfo): number {
    if (!this.limits.isPictureDue()) return 0;
    const seconds = this.loader.currentTime + getPictureReadaheadSeconds(stream.info) - pieceEnd;
    return Math.max(0, Math.ceil(seconds * stream.info.byteRate));
  }

  /** Whether playback has stalled even at the lowest quality. */
  private isAtLowestQuality(): boolean {
    const { formatSelector, rebuffered } = this.loader;
    return rebuffered && formatSelector.ladder.length > 0 && formatSelector.ladderIndex === 0;
  }

  /**
   * Shortens a request so that a format switch can follow soon. Also leaves out segments that have arrived already, and
   * a last segment of which only a small part would be fetched.
   */
  cutAtSegments(info: SegmentRequestInfo, track: StreamTrack, representation: Representation): SegmentRequestInfo {
    const { fragments, range } = info;
    if (!range || fragments.length < 2) return info;
    const awaitsSwitch =
      track.hasPendingFormatSwitch() && (this.loader.policy.adaptationFix || track.representation.isInitialized());
    // Video in a lower quality than allowed is requested segment by segment, so that a better one can follow soon.
    const isLowered = !!representation.info.video && this.loader.formatSelector.isLowered();
    const isReplacing = this.getReplacementBytes(track.nextFragment!, representation) > 0;
    // Some browsers throw away media that is too far ahead of playback. For these, only one segment is requested at a
    // time.
    const isForgetful = track.buffered.memoryLimit.isKnown();
    if (awaitsSwitch || isLowered || isReplacing || isForgetful || representation.urlFallback.failureCount > 0) {
      return new SegmentRequestInfo(fragments.slice(0, 1), info.urlText);
    }
    const isNextHere = (piece: FragmentInfo) =>
      track.findBufferedSegment(piece) || track.droppedAudio.findAfter(piece).length;
    const missing = fragments.findIndex(isNextHere) + 1;
    if (missing) return new SegmentRequestInfo(fragments.slice(0, missing), info.urlText);
    const last = fragments[fragments.length - 1];
    const isHardlyBegun = !last.endsSegment && last.length < MIN_LAST_PIECE_SHARE * range.length;
    return isHardlyBegun ? new SegmentRequestInfo(fragments.slice(0, -1), info.urlText) : info;
  }
}

/**
 * If the request leaves a small rest of its video segment, returns how many bytes it has with that rest. If not, returns 0.
 */
function getWholeBytes({ fragments: [piece, next], range }: SegmentRequestInfo): number {
  if (next || !range || !piece.range || !piece.stream.info.video) return 0;
  const restBytes = piece.range.length - piece.offset - piece.length;
  return restBytes < MIN_LAST_PIECE_SHARE * range.length ? range.length + restBytes : 0;
}
