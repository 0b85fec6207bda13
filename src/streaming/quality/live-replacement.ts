import { SegmentListRepresentation } from '../../media/representations/segment-list';
import { FRAME_STEP, type LoaderContext } from '../loader-context';
import { DECODED_AHEAD_SECONDS } from './picture-replacement';

/**
 * Replaces buffered segments of a live stream that have a lower quality than the preset one, as soon as the network
 * carries that again. Without this, viewers who seek back would see the lower quality again.
 */
export class LiveReplacement {
  constructor(private readonly loader: LoaderContext) {}

  /**
   * Makes the next request fetch the first segment that can be replaced in time. If there is none, the next request
   * continues behind the buffered media.
   */
  update(): void {
    const { awaitsPicture, currentTime, seeking, videoTrack: track } = this.loader;
    const { headPending, nextFragment, processor, representation, requests } = track;
    const isBusy = awaitsPicture || seeking || headPending || requests.length > 0 || processor.output.length > 0;
    const bufferedEnd = track.buffered.getPlayableEnd(currentTime);
    if (isBusy || !nextFragment || !bufferedEnd || !(representation instanceof SegmentListRepresentation)) return;
    const last = representation.index.getSegmentNumberAt(bufferedEnd - FRAME_STEP);
    const lower = this.findLowerSegment(representation, last);
    if (lower) [track.nextFragment] = representation.buildSegmentRequest(lower, true).fragments;
    else if (nextFragment.sequenceNumber + Number(nextFragment.length > 0) <= last) {
      [track.nextFragment] = representation.buildSegmentRequest(last).fragments;
      // The next segment may not be listed yet, so its time is unknown.
      processor.pendingStartTime = track.nextFragment.pieceEnd;
    }
  }

  /** Returns the number of the first segment to replace. `last` is the last buffered one. */
  private findLowerSegment({ index, info }: SegmentListRepresentation, last: number): number | undefined {
    const { bandwidthEstimator, currentTime, formatSelector, requestSizer, videoTrack } = this.loader;
    const { appendedFormats, buffered } = videoTrack;
    const byteRate = bandwidthEstimator.arrivals.getByteRate() || bandwidthEstimator.getPredictedByteRate();
    const isCarried = formatSelector.isCarriedBy(byteRate / requestSizer.playbackRate, info);
    // Only the best format replaces others. So no segment is replaced twice.
    if (!isCarried || formatSelector.isLowered()) return undefined;
    for (let n = index.getSegmentNumberAt(currentTime) + 1; n <= last; n++) {
      const start = index.getSegmentStartTime(n);
      const seconds =
        bandwidthEstimator.getDelayEstimate() +
        (index.getDuration(n) * formatSelector.getFormatByteRate(info)) / byteRate;
      // The newest segments have to wait meanwhile, so enough must be buffered.
      const isInTime = start > currentTime + DECODED_AHEAD_SECONDS + seconds && seconds < formatSelector.spareSeconds;
      const time = start + FRAME_STEP;
      // Lost segments have left holes.
      const isThere = buffered.findMedia(time) === time;
      if (isInTime && isThere && appendedFormats.getFormatAt(time)!.byteRate < info.byteRate) return n;
    }
    return undefined;
  }
}
