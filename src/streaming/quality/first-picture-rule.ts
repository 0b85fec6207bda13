import type { MediaFormat } from '../../media/media-format';
import type { LoaderContext } from '../loader-context';

/**
 * If the best format for the network wouldn't arrive sooner than the rest of the requested one, an even lower one is
 * chosen, but only if it arrives sooner by this many seconds.
 */
const SAVED_SECONDS = 0.75;

/**
 * Works until the first picture shows, at the start and after each seek. If the network is too slow for the requested
 * format, finds a lower one while the answer still arrives: the requested picture would come late, and then stall.
 */
export class FirstPictureRule {
  constructor(private readonly loader: LoaderContext) {}

  /** Call while a picture is arriving. Returns the format in which to fetch it again; undefined if it may go on. */
  findFormat(): MediaFormat | undefined {
    const { formatSelector, bandwidthEstimator, picture, requestSizer } = this.loader;
    const segment = picture.getArrivingSegment();
    if (!segment) return undefined;
    const byteRate = bandwidthEstimator.arrivals.getByteRate();
    const isQuicker = (format: MediaFormat, savedBytes: number) =>
      segment.missingBytes > segment.seconds * formatSelector.getFormatByteRate(format) + savedBytes;
    let format = this.findLowerFormat();
    for (let bytes = 0; format && !isQuicker(format, bytes); bytes = SAVED_SECONDS * byteRate) {
      format = formatSelector.findFormatBelow(format, byteRate / requestSizer.playbackRate);
    }
    return format;
  }

  /** Returns the best format for the network. Undefined if the network may be fast enough for the requested one. */
  private findLowerFormat(): MediaFormat | undefined {
    const { videoTrack, formatSelector, bandwidthEstimator, picture, requestSizer } = this.loader;
    const { info: fetched } = videoTrack.requests[0].info.fragments[0].stream;
    const chosen = formatSelector.targetVideo!.info;
    if (chosen !== fetched) return chosen.byteRate < fetched.byteRate ? chosen : undefined;
    const { arrivals } = bandwidthEstimator;
    const capacity = picture.getStartCapacity() / requestSizer.playbackRate;
    const startRate = picture.getStartByteRate(fetched);
    const isCarried = formatSelector.isCarriedBy(capacity, fetched, startRate);
    if (!(capacity > 0) || isCarried) return undefined;
    // After a drop, the mean of the last second still counts what had arrived before.
    const byteRate = Math.min(arrivals.getByteRate(), arrivals.getLatestByteRate());
    // If the beginning is larger than the rest, it is so in each format.
    const size = Math.max(1, startRate / formatSelector.getFormatByteRate(fetched));
    return formatSelector.findFormatBelow(fetched, byteRate / requestSizer.playbackRate / size);
  }
}
