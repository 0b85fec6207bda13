import { nowMs } from '../../base/page/page-clock';
import type { MediaFormat } from '../../media/media-format';
import { LATEST_MS } from '../bandwidth/arrival-meter';
import type { AppendGate } from '../buffers/append-gate';
import type { LoaderContext } from '../loader-context';

/** A lower format must arrive this many seconds before the buffered media runs out. */
const RESERVE_SECONDS = 1;
/** The format is lowered at most this many seconds before that would be too late: the network may recover. */
const PATIENCE_SECONDS = 1;

/**
 * Works while the video plays. If the network has become so slow that the buffered media would run out before the
 * arriving segment is there, finds a lower format that comes in time.
 */
export class LatePictureRule {
  /** Number of the segment that was last fetched again, and the loader's `lastSeekTime` at that moment. */
  private restarted = { number: -1, seekTime: 0 };

  constructor(
    private readonly loader: LoaderContext,
    private readonly gate: AppendGate,
  ) {}

  /** Call before the arriving segment is fetched again. */
  noteRestart(): void {
    const { lastSeekTime, videoTrack } = this.loader;
    this.restarted = { number: videoTrack.requests[0].info.fragments[0].sequenceNumber, seekTime: lastSeekTime };
  }

  private isRestarted(sequenceNumber: number): boolean {
    const { number, seekTime } = this.restarted;
    return number === sequenceNumber && seekTime === this.loader.lastSeekTime;
  }

  /** Call while a picture is arriving. Returns the format in which to fetch it again; undefined if it may go on. */
  findFormat(): MediaFormat | undefined {
    const { audioTrack, formatSelector, picture, requestSizer, bandwidthEstimator, videoTrack } = this.loader;
    const { arrivals } = bandwidthEstimator;
    const [{ info, timing }] = videoTrack.requests;
    const [fragment] = info.fragments;
    const { info: fetched } = fragment.stream;
    const segment = picture.getArrivingSegment();
    const byteRate = arrivals.getLatestByteRate() / requestSizer.playbackRate;
    // Until an answer begins, its server may be slow, not the network. The page's scripts may have arrived more slowly than
    // media does.
    const isUnknown = !timing.bytesLoaded || !arrivals.isMediaKnown() || !(byteRate > 0);
    // After a drop, the next look sees only the new speed.
    if (!segment || isUnknown || arrivals.isSlowing()) return undefined;
    // On some networks, data comes in bursts. So an answer with a whole live segment doesn't show the speed at once.
    const isNew = !segment.missingSeconds && nowMs() < timing.firstBytesTime + LATEST_MS;
    // A network that carries the format may still be too slow for an answer with several segments.
    const isCarried = !segment.isBundle && formatSelector.isCarriedBy(byteRate, fetched, segment.byteRate);
    if (isNew || isCarried) return undefined;

    const secondsLeft = this.gate.getSecondsLeft();
    // While media that plays as it arrives comes, its sound does, too. The sound of other segments has already begun.
    const soundRate = segment.missingSeconds ? formatSelector.getAudioByteRate() : 0;
    const soundBytes = segment.missingSeconds ? 0 : audioTrack.getArrivingBytes();
    const missingBytes = segment.missingBytes + segment.missingSeconds * soundRate;
    const reserve = RESERVE_SECONDS * requestSizer.playbackRate + soundBytes / byteRate;
    const arrivalRate = segment.isBundle ? arrivals.getCapacity() / requestSizer.playbackRate : byteRate;
    const neededSeconds = reserve + missingBytes / arrivalRate - segment.missingSeconds;
    if (!(neededSeconds >= secondsLeft)) return undefined;

    // The lower format has to reach as far as the old one, and must keep ahead of playback from there on.
    const { shortestDelay } = bandwidthEstimator;
    const delay = requestSizer.playbackRate * Math.min(shortestDelay, bandwidthEstimator.getDelayEstimate());
    // A segment that is larger than usual is so in each format.
    const size = Math.max(1, segment.byteRate / formatSelector.getFormatByteRate(fetched));
    const soundRatio = soundRate / byteRate;
    const getSeconds = (format: MediaFormat) => {
      const ratio = (size * formatSelector.getFormatByteRate(format)) / byteRate;
      // What is missing of the old format plays while it arrives in the new one, together with its sound.
      const saved = segment.missingSeconds * Math.min(1 - soundRatio, ratio);
      return reserve + delay + segment.seconds * ratio - saved;
    };
    const quicker = formatSelector.ladder.filter(
      (format) => format.byteRate < fetched.byteRate && getSeconds(format) < neededSeconds,
    );
    quicker.reverse();
    // If nothing can be played until all of a segment is there, it is fetched at most three times.
    const isLastTry = !segment.missingSeconds && this.isRestarted(fragment.sequenceNumber);
    const timely = isLastTry ? undefined : quicker.find((each) => getSeconds(each) < secondsLeft);
    const format = timely ?? quicker.pop();
    return format && getSeconds(format) + PATIENCE_SECONDS > secondsLeft ? format : undefined;
  }
}
