import type { MediaFormat } from '../../media/media-format';
import type { BandwidthEstimator } from '../bandwidth/bandwidth-estimator';
import type { LoaderPolicy } from '../loader-policy';

export const MIN_REQUEST_BYTES = 65_536;
/** Seconds of media that are fetched together with a format's headers, also by the page for its early picture. */
export const FIRST_REQUEST_SECONDS = 2;
/**
 * Received bytes are counted up to this many seconds late: only every 50 ms, and each block only once the next one has
 * arrived.
 */
const COUNTING_SECONDS = 0.1;
/** The next request is sent at most this many seconds before the last answer ends. */
const LONGEST_LEAD = 2.5;
/** The same for live streams. A single late answer raises the estimated delay to more than this for a while. */
const LONGEST_LIVE_LEAD = 1;
/** Avoids a division by 0 if there is no delay. */
const TINY_DELAY_SECONDS = 1e-9;

/** Computes from the measured bandwidth which rate the loader can rely on, and how large its next request is. */
export class RequestSizer {
  /** How many times faster than normal the video plays, but at least 1. Set by the player. */
  playbackRate = 1;

  constructor(
    readonly bandwidthEstimator: BandwidthEstimator,
    readonly policy: LoaderPolicy,
  ) {}

  /** Bytes per second that the loader can rely on: reduced for request delays and unsteady networks. */
  getUsableByteRate(): number {
    const { noBandwidthDiscount, latencyDiscountBytes, stallDiscount } = this.policy;
    const predictedRate = this.bandwidthEstimator.getPredictedByteRate();
    if (noBandwidthDiscount) return predictedRate;

    const delay = this.bandwidthEstimator.getDelayEstimate() + TINY_DELAY_SECONDS;
    const rate = Math.min(predictedRate, latencyDiscountBytes / delay);
    if (!stallDiscount) return rate;

    const worstError = this.bandwidthEstimator.predictionErrorEstimator.getPercentile(0.98);
    const unsteadiness = Math.min(1, Math.max(0, (worstError - 1) / 2));
    return rate * (1 - stallDiscount * unsteadiness);
  }

  /**
   * Bytes per second that the network carries right now. The long-term estimate counts if that can't be measured: answers
   * may arrive very quickly, or only as fast as a live segment is made.
   */
  getCurrentByteRate(): number {
    const measured = this.policy.subfragmentedFmp4 ? 0 : this.bandwidthEstimator.arrivals.getByteRate();
    return measured || this.getUsableByteRate();
  }

  getByteRatePerMediaSecond(): number {
    return this.getUsableByteRate() / this.playbackRate;
  }

  /**
   * Size of a track's next request, so that it arrives well before the buffered media is played.
   * @param otherByteRate rate of the other track, which shares the connection
   * @param horizonSeconds how many seconds are buffered
   * @param atLowest whether playback has stalled at the lowest quality; requests are longer then
   */
  getRequestBytes(byteRate: number, otherByteRate: number, horizonSeconds: number, atLowest = false): number {
    const { requestPaddingSeconds, requestSizingMultiplier, clampWithPadding } = this.policy;
    const { minRequestSeconds, minRequestSecondsAtLowest } = this.policy;
    const predictedRate = this.bandwidthEstimator.getPredictedByteRate();
    const horizon = horizonSeconds / this.playbackRate;
    const delay = this.bandwidthEstimator.getDelayEstimate();
    const shortestRequest = delay + this.bandwidthEstimator.policy.minStallBytes / predictedRate;
    const transferSeconds = Math.max(0.9 * (horizon - requestPaddingSeconds), shortestRequest);

    const fittingSeconds = (transferSeconds * predictedRate * requestSizingMultiplier) / (byteRate + otherByteRate);
    const longestRequest = clampWithPadding ? horizon - requestPaddingSeconds : horizon;
    // Audio and video are requested in turn. So a request may always fetch as much media as is played during three
    // waits for an answer: with less, the buffer would never fill.
    let seconds = Math.min(fittingSeconds, Math.max(longestRequest, 3 * delay));
    // A faster video uses up more media during each wait for an answer.
    seconds = Math.max(seconds, this.playbackRate * minRequestSeconds);
    if (atLowest) seconds = Math.max(seconds, minRequestSecondsAtLowest);
    return this.clampRequestBytes(seconds, byteRate);
  }

  /**
   * Returns the bytes for this many seconds, limited by the policy. If the lower limit is above the upper one, the
   * lower one counts.
   */
  clampRequestBytes(seconds: number, byteRate: number): number {
    const { minRequestSeconds, maxRequestSeconds, maxRequestBytes } = this.policy;
    const least = Math.max(MIN_REQUEST_BYTES, minRequestSeconds * byteRate);
    const most = Math.min(maxRequestBytes, maxRequestSeconds * byteRate);
    return Math.ceil(Math.max(least, Math.min(most, Math.ceil(seconds * byteRate))));
  }

  /** Bytes of media that are fetched together with the header of a format. */
  getFirstRequestBytes(format: MediaFormat): number {
    const { videoRequestSeconds, audioRequestSeconds, minVideoRequestBytes } = this.policy;
    if (!format.video) return this.clampRequestBytes(audioRequestSeconds, format.byteRate);
    return Math.max(this.clampRequestBytes(videoRequestSeconds, format.byteRate), minVideoRequestBytes);
  }

  /** Returns after how many received bytes the next request can be sent, so that its answer follows without a pause. */
  getRequestElbowBytes(expectedBytes: number): number {
    const { arrivals } = this.bandwidthEstimator;
    // The usable rate may still come from an earlier visit, over a faster network.
    const byteRate = Math.min(this.getUsableByteRate(), arrivals.getByteRate() || 0);
    // Live segments can be played only as a whole, so a second answer must not slow the first one down.
    const [longest, counting] = this.policy.isLiveStream ? [LONGEST_LIVE_LEAD, 0] : [LONGEST_LEAD, COUNTING_SECONDS];
    return expectedBytes - Math.min(longest, this.bandwidthEstimator.getDelayEstimate() + counting) * byteRate;
  }
}
