import type { MediaFormat } from '../../media/media-format';
import type { LoaderContext } from '../loader-context';
import type { SegmentRestart } from './segment-restart';

/**
 * Before a picture is there, at the beginning and after a seek: a format that the network turns out not to carry is left
 * while its answer still arrives. The picture would come late, and stop at once.
 */
export class FirstPictureRule {
  constructor(
    private readonly loader: LoaderContext,
    private readonly restart: SegmentRestart,
  ) {}

  apply(): void {
    const format = this.findLowerFormat();
    if (!format || !this.restart.isQuicker(format)) return;
    const { formatSelector, bandwidthEstimator } = this.loader;
    if (format !== formatSelector.targetVideo!.info) {
      formatSelector.switchTo(format);
      bandwidthEstimator.restartAt(bandwidthEstimator.arrivals.getByteRate());
    }
    this.restart.beginAnew();
  }

  /** None while the network may carry what is being fetched. */
  private findLowerFormat(): MediaFormat | undefined {
    const { videoTrack, formatSelector, bandwidthEstimator, requestSizer } = this.loader;
    const fetched = videoTrack.requests[0].info.fragments[0].stream.info;
    const chosen = formatSelector.targetVideo!.info;
    if (chosen !== fetched) return chosen.byteRate < fetched.byteRate ? chosen : undefined;
    const { arrivals } = bandwidthEstimator;
    const capacity = arrivals.getCapacity() / requestSizer.playbackRate;
    if (!(capacity > 0) || formatSelector.isCarriedBy(capacity, fetched)) return undefined;
    return formatSelector.findFormatBelow(fetched, arrivals.getByteRate() / requestSizer.playbackRate);
  }
}
