import type { StreamManifest } from '../../media/manifest/stream-manifest';
import type { MediaFormat } from '../../media/media-format';
import type { Representation } from '../../media/representations/representation';
import { EwmaEstimator } from '../bandwidth/ewma-estimator';

/** The buffer evens out peaks that are shorter than this. */
const PEAK_WINDOW_SECONDS = 15;

/** Knows how many bytes per second each format needs in the coming seconds. */
export class FormatRates {
  private readonly rates = new Map<string, number>();
  /** How large the received segments of a live stream were, compared with their declared size. */
  private readonly receivedSize = new EwmaEstimator(2);
  /** How large the coming segments of a recorded video are, compared with their declared size. */
  private listedSize = 1;
  /** Number of the segment that is fetched next. -1 while the video's segments aren't known. */
  private firstSegment = -1;

  constructor(private readonly manifest: StreamManifest) {}

  /**
   * Returns the byte rate of this format. If its own segments aren't known, they are as large as those of another format,
   * compared with the declared rate.
   */
  get(format: MediaFormat): number {
    const known = this.rates.get(format.id);
    if (known) return known;
    const size = format.video ? this.listedSize * (this.receivedSize.getEstimate() || 1) : 1;
    const rate = this.getPeakRate(format) || format.byteRate * size;
    this.rates.set(format.id, rate);
    return rate;
  }

  private getPeakRate({ id }: MediaFormat): number {
    const { index } = this.manifest.streams[id];
    if (this.firstSegment < 0 || !index.hasSegments()) return 0;
    return index.getPeakByteRate(this.firstSegment, PEAK_WINDOW_SECONDS);
  }

  /** Call for each segment of a live stream that has arrived. */
  noteSegment(format: MediaFormat, bytes: number, seconds: number): void {
    const declaredBytes = seconds * format.byteRate;
    if (!format.video || !(declaredBytes > 0)) return;
    this.receivedSize.addSample(1, bytes / declaredBytes);
    this.rates.clear();
  }

  /**
   * From now on, the segments from `time` on count. The first of these videos whose segments are known shows their size.
   * Returns whether the rates may have changed.
   */
  moveTo(time: number, videos: readonly (Representation | null)[]): boolean {
    const listed = videos.find((video) => video?.index.hasSegments());
    const segment = listed ? listed.index.getSegmentNumberAt(time) : -1;
    if (listed && segment === this.firstSegment) return false;
    this.rates.clear();
    this.firstSegment = segment;
    const peakRate = listed && this.getPeakRate(listed.info);
    if (peakRate) this.listedSize = peakRate / listed.info.byteRate;
    return true;
  }
}
