import type { MediaFormat } from '../../media/media-format';
import type { AppendGate } from '../buffers/append-gate';
import type { LoaderContext } from '../loader-context';
import type { PictureReplacement } from './picture-replacement';
import type { SegmentRestart } from './segment-restart';

/** Until the first data of another format is there. */
const RESERVE_SECONDS = 1.5;
/** With so much at hand, or on a steady network, a picture will do that the network only just carries. */
const AMPLE_SECONDS = 5;

/** While the video plays: down as late as a lower picture still comes in time, up as soon as the network carries more. */
export class PlayingPictureRule {
  constructor(
    private readonly loader: LoaderContext,
    private readonly gate: AppendGate,
    private readonly restart: SegmentRestart,
    private readonly replacement: PictureReplacement,
  ) {}

  /** Due while a picture is arriving. */
  stepDown(): void {
    const format = this.findLowerFormat();
    if (!format) return;
    const { formatSelector, bandwidthEstimator } = this.loader;
    // What follows this answer can be of the other format, also when the rest of it comes sooner than a new one.
    const isQuicker = this.restart.isQuicker(format);
    if (format !== formatSelector.targetVideo!.info) {
      formatSelector.switchTo(format);
      bandwidthEstimator.restartAt(bandwidthEstimator.arrivals.getLeastByteRate());
    }
    if (isQuicker) this.restart.beginAnew();
  }

  /** None while the network may carry what is being fetched, or what is there to play lasts. */
  private findLowerFormat(): MediaFormat | undefined {
    const { videoTrack, formatSelector, bandwidthEstimator, requestSizer } = this.loader;
    const [{ stream, duration }] = videoTrack.requests[0].info.fragments;
    const fetched = stream.info;
    const chosen = formatSelector.targetVideo!.info;
    const { arrivals } = bandwidthEstimator;
    const capacity = arrivals.getCapacityAfterDrop() / requestSizer.playbackRate;
    if (!(capacity > 0) || formatSelector.isCarriedBy(capacity, fetched)) return undefined;
    const byteRate = arrivals.getLeastByteRate() / requestSizer.playbackRate;
    const seconds = this.gate.getSecondsLeft();
    // The later, the smaller must be what is to be there in time.
    const format =
      chosen.byteRate < fetched.byteRate && formatSelector.isCarriedBy(byteRate, chosen)
        ? chosen
        : formatSelector.findFormatBelow(fetched, byteRate * Math.min(1, seconds / duration));
    return format && seconds < (duration * format.byteRate) / byteRate + RESERVE_SECONDS ? format : undefined;
  }

  /** The next segment gets the best picture that comes in time, and those after it perhaps a better one. */
  stepUp(): void {
    const { formatSelector, bandwidthEstimator, requestSizer } = this.loader;
    const byteRate = bandwidthEstimator.arrivals.getCapacityAfterRise();
    const hasReserve = bandwidthEstimator.arrivals.isSteady() || this.gate.getSecondsLeft() > AMPLE_SECONDS;
    const candidates = formatSelector.getFormatsAbove(byteRate / requestSizer.playbackRate, hasReserve);
    if (!candidates.length) return;
    // What was chosen just now and not yet asked for is to come first.
    const { targetVideo, currentVideo } = formatSelector;
    let soonest =
      targetVideo === currentVideo ? Number.POSITIVE_INFINITY : this.replacement.findStart(targetVideo!.info);
    let better: MediaFormat | undefined;
    for (const candidate of candidates) {
      const start = this.replacement.findStart(candidate);
      if (start > soonest) break;
      soonest = start;
      better = candidate;
    }
    if (!better) return;
    formatSelector.switchTo(better);
    bandwidthEstimator.restartAt(byteRate);
  }
}
