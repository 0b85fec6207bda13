import type { MediaFormat } from '../../media/media-format';
import type { LoaderContext } from '../loader-context';
import type { SegmentRestart } from './segment-restart';

/**
 * If the best format for the network wouldn't arrive sooner than the rest of the requested one, an even lower one is
 * chosen, but only if it arrives sooner by this many seconds.
 */
const SAVED_SECONDS = 0.75;
/**
 * At the video's start, the requested format stays if the network is fast enough for the segments that begin within
 * this many seconds. Later ones can still get a lower format in time.
 */
const START_SECONDS = 10;

/**
 * Works until the first picture shows, at the start and after each seek. If the network is too slow for the requested
 * format, switches to a lower one while the answer still arrives: the requested picture would come late, and then
 * stall.
 */
export class FirstPictureRule {
  constructor(
    private readonly loader: LoaderContext,
    private readonly restart: SegmentRestart,
  ) {}

  apply(): void {
    const { formatSelector, bandwidthEstimator, requestSizer } = this.loader;
    const byteRate = bandwidthEstimator.arrivals.getByteRate();
    let format = this.findLowerFormat();
    for (let bytes = 0; format && !this.restart.isQuicker(format, bytes); bytes = SAVED_SECONDS * byteRate) {
      format = formatSelector.findFormatBelow(format, byteRate / requestSizer.playbackRate);
    }
    if (!format) return;
    if (format !== formatSelector.targetVideo!.info) {
      formatSelector.switchTo(format);
      bandwidthEstimator.restartAt(byteRate);
    }
    this.restart.beginAnew();
  }

  /**
   * Call once the first segment of a live stream has arrived. If the network is too slow for its format, the next segment
   * gets a lower one: playback would stall after the first.
   */
  lowerNextSegment(): void {
    const { formatSelector, bandwidthEstimator, policy, requestSizer } = this.loader;
    const { info } = formatSelector.targetVideo!;
    const arrivingRate = bandwidthEstimator.arrivals.getByteRate();
    const byteRate = arrivingRate / requestSizer.playbackRate;
    if (!(byteRate > 0) || formatSelector.isCarriedBy(byteRate, info)) return;
    const lower = formatSelector.findFormatBelow(info, byteRate, policy.downSwitchFactor);
    if (!lower) return;
    formatSelector.switchTo(lower);
    bandwidthEstimator.restartAt(arrivingRate);
  }

  /** Returns the lower format to which to switch. Undefined if the network may be fast enough for the requested one. */
  private findLowerFormat(): MediaFormat | undefined {
    const { videoTrack, formatSelector, bandwidthEstimator, requestSizer, currentTime } = this.loader;
    const [{ info, timing }] = videoTrack.requests;
    const [{ stream, length }] = info.fragments;
    const { index, info: fetched } = stream;
    const chosen = formatSelector.targetVideo!.info;
    if (chosen !== fetched) return chosen.byteRate < fetched.byteRate ? chosen : undefined;
    const { arrivals } = bandwidthEstimator;
    const capacity = arrivals.getCapacity() / requestSizer.playbackRate;
    // The more of a live segment has arrived, the slower the network may be for the rest.
    const liveRate = formatSelector.getLiveStartByteRate(fetched) * (1 - timing.bytesLoaded / length);
    const startRate = liveRate || (!currentTime && index.hasSegments() && index.getPeakByteRate(0, START_SECONDS));
    if (!(capacity > 0) || formatSelector.isCarriedBy(capacity, fetched, startRate || undefined)) return undefined;
    return formatSelector.findFormatBelow(fetched, arrivals.getByteRate() / requestSizer.playbackRate);
  }
}
