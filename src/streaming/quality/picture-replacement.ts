import { type FragmentInfo, FragmentType } from '../../media/segments/fragment-info';
import type { MediaChunk } from '../../media/segments/media-chunk';
import type { MediaTime } from '../../media/time-lines';
import { FRAME_STEP, type LoaderContext } from '../loader-context';
import type { RequestScheduler } from '../requests/request-scheduler';
import { RequestState } from '../requests/segment-request';

/**
 * Browsers have already decoded this many seconds ahead of playback. If that media is replaced, they still show the old
 * picture.
 */
const DECODED_AHEAD_SECONDS = 1;
/** In seconds, less than a frame. Media may end this much before or after the time in its index. */
const TIME_TOLERANCE = 0.02;
/** A running request may be dropped for a better picture if it has received less than arrives in this time. */
const CHEAP_SECONDS = 0.5;
/**
 * The next request may fetch up to this many seconds of buffered media a second time. If it would fetch more, it begins
 * later.
 */
const OVERLAP_SECONDS = 1;

/**
 * Replaces buffered media of lower quality by the chosen format, from the first segment on that can arrive in time. The
 * old media stays until then, so nothing stops if the network becomes slow again.
 */
export class PictureReplacement {
  constructor(
    private readonly loader: LoaderContext,
    private readonly scheduler: RequestScheduler,
  ) {}

  /**
   * If buffered video has a lower quality than the chosen format, makes the next request begin with the first such
   * segment.
   */
  update(): void {
    const { videoTrack: track, currentTime, policy, requestSizer } = this.loader;
    const { representation } = track;
    const bufferedEnd = this.getBufferedEnd();
    const isPossible = representation.isRangeIndexed() && representation.isInitialized() && bufferedEnd > 0;
    if (!isPossible || policy.noMediaSourceTypeCheck) return;
    this.dropDistantMedia();
    if (this.isTooLate(bufferedEnd)) track.clearTrack();
    const { nextFragment, requests } = track;
    if (nextFragment && nextFragment.type !== FragmentType.Media) return;

    const isArriving = !this.isNearlyThere();
    if (isArriving && nextFragment!.stream.info.byteRate >= representation.info.byteRate) return;
    const isBegun = isArriving || (!!nextFragment && isInsideSegment(nextFragment));
    const lower = this.findStart();
    // A segment that is arriving is fetched to its end, unless an earlier one can be replaced by a better format. If
    // only a few of its bytes have arrived, the arriving segment may be replaced itself.
    const cheapBytes = CHEAP_SECONDS * requestSizer.getCurrentByteRate();
    const isKept = isBegun && !(requests[0]?.timing.bytesLoaded < cheapBytes);
    const position = (isKept ? nextFragment!.startTime : (nextFragment?.pieceEnd ?? currentTime)) - TIME_TOLERANCE;
    const fetchedEnd = track.buffered.getFetchedEnd(position);
    // Without `nextFragment`, the next request would begin at the current time, and fetch all buffered media again.
    const overlap = nextFragment ? OVERLAP_SECONDS : 0;
    const isThere = !isBegun && !nextFragment?.endOfStream && position < fetchedEnd - overlap;
    if (lower < position || isThere) this.goTo(isThere ? Math.min(lower, fetchedEnd) : lower);
  }

  /** Whether playback will reach a segment before the better one that replaces it has arrived. */
  private isTooLate(bufferedEnd: MediaTime): boolean {
    const { videoTrack, currentTime, requestSizer } = this.loader;
    const { requests, processor } = videoTrack;
    const segment = videoTrack.getFirstWaiting();
    if (segment?.type !== FragmentType.Media || segment.offset) return false;
    const buffered = videoTrack.appendedFormats.getFormatAt(segment.startTime + TIME_TOLERANCE);
    // Nothing is replaced if the buffered media is this segment itself, appended while it arrives, or if only the page has
    // appended it, before the player has loaded.
    if (!buffered || buffered === segment.stream.info) return false;
    if (segment.startTime + segment.duration > bufferedEnd + TIME_TOLERANCE) return false;

    const arriving = requests[0]?.timing.bytesLoaded ?? 0;
    const received = processor.getQueuedInfos().reduce((sum, { length }) => sum + length, arriving);
    const seconds = Math.max(0, segment.range!.length - received) / requestSizer.getCurrentByteRate();
    return segment.startTime < currentTime + DECODED_AHEAD_SECONDS + requestSizer.playbackRate * seconds;
  }

  /**
   * Start of the first segment that has a lower format and can be replaced in time. Infinity if there is none, or if the
   * network is too slow for the chosen format.
   */
  findStart(): MediaTime {
    const { videoTrack, currentTime, bandwidthEstimator, formatSelector, requestSizer } = this.loader;
    const { index, info } = videoTrack.representation;
    const bufferedEnd = this.getBufferedEnd();
    const waiting = videoTrack.processor.peekFirstOutput()?.info;
    // With an older rate, segments would be begun and then given up as too late, again and again.
    const byteRate = requestSizer.getCurrentByteRate();
    if (!formatSelector.isCarriedBy(byteRate / requestSizer.playbackRate, info)) return Number.POSITIVE_INFINITY;
    for (let n = index.getSegmentNumberAt(currentTime) + 1; n <= index.getLastSegmentNumber(); n++) {
      const start = index.getSegmentStartTime(n);
      if (!(start + TIME_TOLERANCE < bufferedEnd)) break;
      // If a segment has been appended only in part, its rest is needed: the better one may come late.
      if (waiting?.offset && waiting.sequenceNumber === n) continue;
      // Segments may be much larger than declared. `isTooLate` would give them up again.
      const listedBytes = index.getByteOffset(n + 1) - index.getByteOffset(n);
      const bytes = listedBytes > 0 ? listedBytes : index.getDuration(n) * formatSelector.getFormatByteRate(info);
      const seconds = bandwidthEstimator.getDelayEstimate() + bytes / byteRate;
      const isInTime = start > currentTime + DECODED_AHEAD_SECONDS + requestSizer.playbackRate * seconds;
      // Live segments may begin a little later than listed, and lost ones have left holes. Only those of a file are buffered
      // in parts.
      const middle = start + index.getDuration(n) / 2;
      const found = videoTrack.buffered.findMedia(middle);
      const isThere = found === middle || (Number.isNaN(found) && videoTrack.representation.isRangeIndexed());
      if (isInTime && isThere && this.getByteRateAt(middle) < info.byteRate) return start;
    }
    return Number.POSITIVE_INFINITY;
  }

  /**
   * The time up to which the buffered video can be played from here; NaN if nothing is buffered at the current time.
   */
  private getBufferedEnd(): MediaTime {
    const { videoTrack, currentTime } = this.loader;
    return videoTrack.buffered.getPlayableEnd(currentTime);
  }

  /** Byte rate of the media that is queued or arriving for this time. If there is none, that of the buffered media. */
  private getByteRateAt(time: MediaTime): number {
    const { processor, requests, appendedFormats } = this.loader.videoTrack;
    const queued = processor
      .getQueuedInfos()
      .concat(...requests.map(({ info }) => info.fragments))
      .find((info) => info.startTime <= time && time < info.startTime + info.duration);
    return (queued?.stream.info ?? appendedFormats.getFormatAt(time))?.byteRate ?? Number.POSITIVE_INFINITY;
  }

  /** Makes the next request begin with the segment at this time. */
  private goTo(time: MediaTime): void {
    const { videoTrack: track } = this.loader;
    const { nextFragment } = track;
    const isFree = !track.requests.length || !this.isNearlyThere() || isInsideSegment(nextFragment!);
    if (isFree) track.dropAllRequests();
    track.continueAt(time + FRAME_STEP);
    // The next request begins with a whole segment, which may have begun before `time`. At the end of the file, there is
    // none.
    const next = track.nextFragment!;
    if (isFree) this.clearWay(next.length ? time : next.startTime);
  }

  /** Whether the next request may be sent: nothing is being fetched, or only the last bytes of the chosen format. */
  private isNearlyThere(): boolean {
    const { requests, representation } = this.loader.videoTrack;
    return requests.every(
      ({ state, info }) => state >= RequestState.NearlyDone && info.fragments[0].stream === representation,
    );
  }

  /**
   * Drops queued media from `time` on. What can't be appended yet would hold up the better media before it. The rest of a
   * segment that has been appended in part stays: the old media behind that part is gone.
   */
  private clearWay(time: MediaTime): void {
    const { output } = this.loader.videoTrack.processor;
    const begun = output[0]?.info.offset ? output[0].info : null;
    const isNeeded = ({ info }: MediaChunk) => info.startTime <= time - TIME_TOLERANCE || info.isSameFragment(begun);
    while (output.length && !isNeeded(output[output.length - 1])) output.pop();
  }

  /**
   * After a seek back, the first queued media may be too far ahead to be appended. Drops it if the track goes on at an
   * earlier time: it would hold up that media.
   */
  private dropDistantMedia(): void {
    const { currentTime, videoTrack: track } = this.loader;
    const { nextFragment, processor } = track;
    const { output } = processor;
    const next = nextFragment?.startTime ?? Number.POSITIVE_INFINITY;
    const first = Math.min(next, ...output.map(({ info }) => info.startTime));
    const limit = currentTime + this.scheduler.getTrackReadaheadSeconds(track);
    while (output.length && output[0].info.pieceStart >= limit && output[0].info.startTime > first) output.shift();
  }
}

function isInsideSegment({ range, offset, length }: FragmentInfo): boolean {
  return !!range && length > 0 && offset + length < range.length;
}
