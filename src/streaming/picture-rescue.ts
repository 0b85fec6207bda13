import type { MediaFormat } from '../media/media-format';
import { isLocked } from '../media/quality-constraint';
import { getRepresentation } from '../media/representations/representation';
import type { AppendGate } from './append-gate';
import type { LoaderContext } from './loader-context';
import type { RequestScheduler } from './request-scheduler';
import { RequestState } from './segment-request';

/** Until the first data of another format is there. */
const RESERVE_SECONDS = 1.5;

/**
 * Leaves a format that the network turns out not to carry while its answer is still arriving: the picture would come
 * late, and stop at once, or a playing one would stop. A lower format then begins where the segment does.
 */
export class PictureRescue {
  constructor(
    private readonly loader: LoaderContext,
    private readonly gate: AppendGate,
    private readonly scheduler: RequestScheduler,
  ) {}

  /** A picture is arriving whose format can still be changed. */
  isWatching(): boolean {
    const { paused, manifest, videoTrack, formatSelector } = this.loader;
    const [request] = videoTrack.requests;
    const isArriving = request?.state >= RequestState.Sent && request.state < RequestState.Complete;
    return !paused && !manifest.isLive && isArriving && !isLocked(formatSelector.constraint);
  }

  /** Due in every pass while it watches. */
  leaveTooLargeFormat(): void {
    const format = this.isWatching() && this.findLowerFormat();
    if (!format) return;
    const { awaitsPicture, videoTrack, formatSelector, bandwidthEstimator, currentTime } = this.loader;
    const isQuicker = this.isQuicker(format);
    // What follows this answer can be of the other format even so.
    if (awaitsPicture && !isQuicker) return;
    if (format !== formatSelector.targetVideo!.info) {
      formatSelector.switchTo(format);
      bandwidthEstimator.restartAt(bandwidthEstimator.arrivals.getByteRate(!awaitsPicture));
    }
    if (!isQuicker) return;
    videoTrack.restartSegment();
    this.scheduler.updateFormatSelection();
    if (!videoTrack.nextFragment && !currentTime) {
      this.scheduler.requestHeaders(videoTrack, videoTrack.representation, true);
    }
  }

  /** None while the network may carry what is being fetched, or what is there to play lasts. */
  private findLowerFormat(): MediaFormat | undefined {
    const { awaitsPicture, videoTrack, formatSelector, bandwidthEstimator, requestSizer } = this.loader;
    const [{ stream, duration }] = videoTrack.requests[0].info.fragments;
    const fetched = stream.info;
    const chosen = formatSelector.targetVideo!.info;
    const isLeft = chosen.byteRate < fetched.byteRate;
    if (awaitsPicture && chosen !== fetched) return isLeft ? chosen : undefined;
    const { arrivals } = bandwidthEstimator;
    const capacity = arrivals.getCapacity(!awaitsPicture) / requestSizer.playbackRate;
    if (!(capacity > 0) || formatSelector.isCarriedBy(capacity, fetched)) return undefined;
    const byteRate = arrivals.getByteRate(!awaitsPicture) / requestSizer.playbackRate;
    if (awaitsPicture) return formatSelector.findFormatBelow(fetched, byteRate);
    const seconds = this.gate.getSecondsLeft();
    // The later, the smaller must be what is to be there in time.
    const format =
      isLeft && formatSelector.isCarriedBy(byteRate, chosen)
        ? chosen
        : formatSelector.findFormatBelow(fetched, byteRate * Math.min(1, seconds / duration));
    return format && seconds < (duration * format.byteRate) / byteRate + RESERVE_SECONDS ? format : undefined;
  }

  /** The rest of the segment is more than all of it in the other format. Before the first picture the platform has none of it. */
  private isQuicker({ byteRate }: MediaFormat): boolean {
    const { awaitsPicture, videoTrack } = this.loader;
    const { requests, lastAppended } = videoTrack;
    const { fragments, range } = requests[0].info;
    const last = fragments[fragments.length - 1];
    const representation = getRepresentation(last);
    if (!range || !representation.isRangeIndexed()) return false;
    if (!representation.isInitialized()) return true;
    const position = range.start + requests[0].timing.bytesLoaded;
    const [piece] = representation.getFragmentsInRange(last.sliceFragmentInfo(position - last.range!.start, 0, false));
    if (awaitsPicture && piece.isSameFragment(lastAppended)) return false;
    return piece.range!.length - piece.offset > byteRate * piece.duration;
  }
}
