import type { MediaFormat } from '../../media/media-format';
import { type FragmentInfo, FragmentType } from '../../media/segments/fragment-info';
import type { MediaTime } from '../../media/time-lines';
import type { LoaderContext } from '../loader-context';
import { RequestState } from '../requests/segment-request';

/** What browsers have decoded already of the picture to come. Of what is replaced later they show the old one. */
const DECODED_AHEAD_SECONDS = 1;
/** Less than a frame: where media ends and where its index tells differ a little. */
const TIME_TOLERANCE = 0.02;
/** What may be fetched in vain for a better picture: so much, or as long as it takes to see how far a network has grown. */
const CHEAP_BYTES = 200_000;
const CHEAP_SECONDS = 0.5;
/** More than this is there already: nothing of it needs to be fetched again. */
const OVERLAP_SECONDS = 1;

/**
 * Puts the chosen picture in the place of a lower one that lies ready to be played, from the first segment on that comes in
 * time. What is there stays until then: nothing stops if the network falls off again.
 */
export class PictureReplacement {
  constructor(private readonly loader: LoaderContext) {}

  /** Moves the video track to the place that needs the chosen format first. */
  update(): void {
    const { videoTrack: track, policy } = this.loader;
    const { representation } = track;
    const bufferedEnd = this.getBufferedEnd();
    const isPossible = representation.isRangeIndexed() && representation.isInitialized() && bufferedEnd > 0;
    if (!isPossible || policy.noMediaSourceTypeCheck) return;
    if (this.isTooLate(bufferedEnd)) track.clearTrack();
    const { nextFragment, requests } = track;
    if (nextFragment && nextFragment.type !== FragmentType.Media) return;

    const isArriving = !this.isNearlyThere();
    if (isArriving && nextFragment!.stream.info.byteRate >= representation.info.byteRate) return;
    const isBegun = isArriving || (!!nextFragment && isInsideSegment(nextFragment));
    const lower = this.findLowerPictureStart();
    // What has begun goes on, unless an earlier segment can be better. While little of it has come, it may itself be replaced.
    const cheapBytes = Math.max(CHEAP_BYTES, CHEAP_SECONDS * this.getByteRate());
    const isKept = isBegun && !(requests[0]?.timing.bytesLoaded < cheapBytes);
    const position = (isKept ? nextFragment!.startTime : (nextFragment?.pieceEnd ?? 0)) - TIME_TOLERANCE;
    const fetchedEnd = track.buffered.getFetchedEnd(position);
    const isThere = !isBegun && !nextFragment?.endOfStream && position < fetchedEnd - OVERLAP_SECONDS;
    if (lower < position || isThere) this.goTo(isThere ? Math.min(lower, fetchedEnd) : lower);
  }

  /** What lies ready is about to be played before all that was to replace it has come. */
  private isTooLate(bufferedEnd: MediaTime): boolean {
    const { videoTrack, currentTime, bandwidthEstimator } = this.loader;
    const { requests, processor } = videoTrack;
    const segment = processor.peekFirstOutput()?.info ?? requests[0]?.info.fragments[0];
    if (segment?.type !== FragmentType.Media || segment.offset) return false;
    // What is appended while it arrives lies there itself.
    if (videoTrack.appendedFormats.getFormatAt(segment.startTime + TIME_TOLERANCE) === segment.stream.info)
      return false;
    if (segment.startTime + segment.duration > bufferedEnd + TIME_TOLERANCE) return false;

    const arriving = requests[0]?.timing.bytesLoaded ?? 0;
    const received = processor.getQueuedInfos().reduce((sum, { length }) => sum + length, arriving);
    // While the network still grows, nobody knows how soon the rest comes.
    const byteRate = bandwidthEstimator.arrivals.getCapacity();
    const seconds = Math.max(0, segment.range!.length - received) / byteRate || 0;
    return segment.startTime < currentTime + DECODED_AHEAD_SECONDS + seconds;
  }

  /** Infinite when all is as chosen, or the network doesn't carry the chosen format. */
  private findLowerPictureStart(): MediaTime {
    const { videoTrack, formatSelector, requestSizer } = this.loader;
    const { info } = videoTrack.representation;
    const isCarried = formatSelector.isCarriedBy(this.getByteRate() / requestSizer.playbackRate, info);
    return isCarried ? this.findStart(info) : Number.POSITIVE_INFINITY;
  }

  /** What comes in now. By an earlier measure, segments would be begun only to be given up as too late, again and again. */
  private getByteRate(): number {
    const { bandwidthEstimator } = this.loader;
    const { arrivals } = bandwidthEstimator;
    // Answers may come too quickly to be measured while they arrive.
    return Math.max(arrivals.getByteRate(), arrivals.getLatestByteRate()) || bandwidthEstimator.getPredictedByteRate();
  }

  /** Where the first segment begins that the format can still replace in time; infinite when there is none. */
  findStart(format: MediaFormat): MediaTime {
    const { videoTrack, currentTime, bandwidthEstimator, formatSelector } = this.loader;
    // All formats have their segments in the same places, mostly.
    const { representation } = videoTrack;
    const { index } = representation.isInitialized() ? representation : formatSelector.currentVideo!;
    const bufferedEnd = this.getBufferedEnd();
    const byteRate = this.getByteRate();
    for (let n = index.getSegmentNumberAt(currentTime) + 1; n <= index.getLastSegmentNumber(); n++) {
      const start = index.getSegmentStartTime(n);
      if (!(start + TIME_TOLERANCE < bufferedEnd)) break;
      const seconds = bandwidthEstimator.getDelayEstimate() + (index.getDuration(n) * format.byteRate) / byteRate;
      const isInTime = start > currentTime + DECODED_AHEAD_SECONDS + seconds;
      if (isInTime && this.getByteRateAt(start + TIME_TOLERANCE) < format.byteRate) return start;
    }
    return Number.POSITIVE_INFINITY;
  }

  /** NaN when playback has nothing. */
  private getBufferedEnd(): MediaTime {
    const { videoTrack, currentTime } = this.loader;
    return videoTrack.buffered.getPlayableEnd(currentTime);
  }

  /** That of the media which waits to be appended there, else of what is there. */
  private getByteRateAt(time: MediaTime): number {
    const { processor, appendedFormats } = this.loader.videoTrack;
    const queued = processor
      .getQueuedInfos()
      .find((info) => info.startTime <= time && time < info.startTime + info.duration);
    return (queued?.stream.info ?? appendedFormats.getFormatAt(time))?.byteRate ?? Number.POSITIVE_INFINITY;
  }

  /** The next request begins with the segment of this time. */
  private goTo(time: MediaTime): void {
    const { videoTrack: track } = this.loader;
    const { representation, nextFragment } = track;
    if (!track.requests.length || !this.isNearlyThere() || isInsideSegment(nextFragment!)) {
      track.dropAllRequests();
      this.clearWay(time);
    }
    [track.nextFragment] = representation.getRequestForTime(time + TIME_TOLERANCE).fragments;
  }

  /** Nothing is being fetched, or only the last bytes of the chosen format: the next request may go out. */
  private isNearlyThere(): boolean {
    const { requests, representation } = this.loader.videoTrack;
    return requests.every(
      ({ state, info }) => state >= RequestState.NearlyDone && info.fragments[0].stream === representation,
    );
  }

  /** What is lower, or was left in the middle, would keep what is needed sooner from being appended. */
  private clearWay(time: MediaTime): void {
    const { processor, representation } = this.loader.videoTrack;
    const { output } = processor;
    const last = processor.peekLastOutput()?.info;
    const isInTheWay = (info: FragmentInfo) =>
      info.startTime > time - TIME_TOLERANCE &&
      (info.stream.info.byteRate < representation.info.byteRate || (!last!.endsSegment && info.isSameFragment(last)));
    while (output.length && isInTheWay(output[output.length - 1].info)) output.pop();
  }
}

function isInsideSegment({ range, offset, length }: FragmentInfo): boolean {
  return !!range && length > 0 && offset + length < range.length;
}
