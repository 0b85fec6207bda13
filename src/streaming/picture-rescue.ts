import type { MediaFormat } from '../media/media-format';
import { isLocked } from '../media/quality-constraint';
import { getRepresentation } from '../media/representations/representation';
import type { LoaderContext } from './loader-context';
import type { RequestScheduler } from './request-scheduler';
import { RequestState } from './segment-request';

/** Seconds of measurement that outweigh what was assumed about the network. */
const MEASURED_WEIGHT = 5;

/**
 * Leaves a format that the network turns out not to carry while its first answer is still arriving: the picture would
 * come late, and stop at once. A lower format then begins where the segment does.
 */
export class PictureRescue {
  constructor(
    private readonly loader: LoaderContext,
    private readonly scheduler: RequestScheduler,
  ) {}

  /** A picture is awaited whose format can still be changed. */
  isWatching(): boolean {
    const { awaitsPicture, paused, manifest, videoTrack, formatSelector } = this.loader;
    const [request] = videoTrack.requests;
    const isArriving = request?.state >= RequestState.Sent && request.state < RequestState.Complete;
    return awaitsPicture && !paused && !manifest.isLive && isArriving && !isLocked(formatSelector.constraint);
  }

  /** Due in every pass while it watches. */
  leaveTooLargeFormat(): void {
    const format = this.isWatching() && this.findLowerFormat();
    if (!format || !this.isQuicker(format)) return;
    const { videoTrack, formatSelector, bandwidthEstimator, currentTime } = this.loader;
    if (format !== formatSelector.targetVideo!.info) {
      formatSelector.switchTo(format);
      bandwidthEstimator.addByteRateSample(MEASURED_WEIGHT, bandwidthEstimator.arrivals.getByteRate());
    }
    videoTrack.restartSegment();
    this.scheduler.updateFormatSelection();
    if (!videoTrack.nextFragment && !currentTime) {
      this.scheduler.requestHeaders(videoTrack, videoTrack.representation, true);
    }
  }

  /** Null while the network may carry what is being fetched. */
  private findLowerFormat(): MediaFormat | null {
    const { videoTrack, formatSelector, bandwidthEstimator, requestSizer } = this.loader;
    const fetched = videoTrack.requests[0].info.fragments[0].stream.info;
    const chosen = formatSelector.targetVideo!.info;
    if (chosen !== fetched) return chosen.byteRate < fetched.byteRate ? chosen : null;
    const { arrivals } = bandwidthEstimator;
    const capacity = arrivals.getCapacity() / requestSizer.playbackRate;
    if (!(capacity > 0) || formatSelector.isCarriedBy(capacity)) return null;
    return formatSelector.findFormatBelow(arrivals.getByteRate() / requestSizer.playbackRate);
  }

  /** Nothing of the segment is with the platform, and the rest of it is more than all of it in the other format. */
  private isQuicker({ byteRate }: MediaFormat): boolean {
    const { requests, lastAppended } = this.loader.videoTrack;
    const { fragments, range } = requests[0].info;
    const last = fragments[fragments.length - 1];
    const representation = getRepresentation(last);
    if (!range || !representation.isRangeIndexed()) return false;
    if (!representation.isInitialized()) return true;
    const position = range.start + requests[0].timing.bytesLoaded;
    const [piece] = representation.getFragmentsInRange(last.sliceFragmentInfo(position - last.range!.start, 0, false));
    return !piece.isSameFragment(lastAppended) && piece.range!.length - piece.offset > byteRate * piece.duration;
  }
}
