import type { MediaFormat } from '../../media/media-format';
import type { AppendGate } from '../buffers/append-gate';
import type { LoaderContext } from '../loader-context';
import type { PictureReplacement } from './picture-replacement';
import type { SegmentRestart } from './segment-restart';

/** Seconds that it takes until the first data of another format has arrived. */
const RESERVE_SECONDS = 1.5;
/** With more than this many seconds buffered, a better format needs hardly any spare bandwidth. */
const AMPLE_SECONDS = 5;

/**
 * Adapts the format while the video plays. Switches to a lower one as late as possible, when it can still arrive in
 * time, and to a better one as soon as the network is fast enough.
 */
export class PlayingPictureRule {
  constructor(
    private readonly loader: LoaderContext,
    private readonly gate: AppendGate,
    private readonly restart: SegmentRestart,
    private readonly replacement: PictureReplacement,
  ) {}

  /** Call while a picture is arriving. Switches to a lower format if this one would come too late. */
  stepDown(): void {
    const format = this.findLowerFormat();
    if (!format) return;
    const { formatSelector, bandwidthEstimator } = this.loader;
    const isQuicker = this.restart.isQuicker(format);
    // The next request uses the lower format, even if the running one isn't restarted.
    if (format !== formatSelector.targetVideo!.info) {
      formatSelector.switchTo(format);
      bandwidthEstimator.restartAt(bandwidthEstimator.arrivals.getLeastByteRate());
    }
    if (isQuicker) this.restart.beginAnew();
  }

  /**
   * Returns the lower format to which to switch. Undefined if the network may be fast enough, or if enough is buffered.
   */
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
    // The less is buffered, the smaller a format must be to arrive in time.
    const format =
      chosen.byteRate < fetched.byteRate && formatSelector.isCarriedBy(byteRate, chosen)
        ? chosen
        : formatSelector.findFormatBelow(fetched, byteRate * Math.min(1, seconds / duration));
    return format && seconds < (duration * format.byteRate) / byteRate + RESERVE_SECONDS ? format : undefined;
  }

  /**
   * Call while a segment of a live stream is arriving. That can be played only once all of it is there. If the buffered
   * media runs out before, fetches the segment again in the best format that the network carries now.
   */
  replaceLateSegment(): void {
    const { videoTrack, formatSelector, bandwidthEstimator, requestSizer } = this.loader;
    const { playbackRate } = requestSizer;
    const [{ info, timing, fedData }] = videoTrack.requests;
    const [{ stream, length }] = info.fragments;
    const { arrivals } = bandwidthEstimator;
    const capacity = arrivals.getCapacityAfterDrop();
    const isLate = (length - timing.bytesLoaded) / capacity > this.gate.getSecondsLeft() / playbackRate;
    if (fedData || !isLate || formatSelector.isCarriedBy(capacity / playbackRate, stream.info)) return;
    const byteRate = arrivals.getRecentByteRate();
    const format = formatSelector.findFormatBelow(stream.info, byteRate / playbackRate);
    if (!format || !this.restart.isQuicker(format)) return;
    formatSelector.switchTo(format);
    bandwidthEstimator.restartAt(byteRate);
    this.restart.beginAnew();
  }

  /** Chooses the best format that still arrives in time for the next segment. Later segments may get a better one. */
  stepUp(): void {
    const { formatSelector, bandwidthEstimator, requestSizer } = this.loader;
    const byteRate = bandwidthEstimator.arrivals.getCapacityAfterRise();
    const hasReserve = bandwidthEstimator.arrivals.isSteady() || this.gate.getSecondsLeft() > AMPLE_SECONDS;
    const candidates = formatSelector.getFormatsAbove(byteRate / requestSizer.playbackRate, hasReserve);
    if (!candidates.length) return;
    // If a better format was just chosen, but not requested yet, an even better one must not delay it.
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
