import type { MediaFormat } from '../../media/media-format';
import type { BandwidthEstimator } from '../bandwidth/bandwidth-estimator';
import type { LoaderPolicy } from '../loader-policy';

export const MIN_REQUEST_BYTES = 65_536;
/** So much media comes with the headers of a format. The page asks for it early, too. */
export const FIRST_REQUEST_SECONDS = 2;
/** Keeps a delay of nothing from being divided by. */
const TINY_DELAY_SECONDS = 1e-9;

/** Turns the measured bandwidth into what the loader may count on and into the size of its next request. */
export class RequestSizer {
  /** Never below 1; the player sets it when the playback rate changes. */
  playbackRate = 1;

  constructor(
    readonly bandwidthEstimator: BandwidthEstimator,
    readonly policy: LoaderPolicy,
  ) {}

  /** Bytes per second, discounted for request delays and unsteady networks. */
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

  getByteRatePerMediaSecond(): number {
    return this.getUsableByteRate() / this.playbackRate;
  }

  /**
   * Size of a track's next request, so that it arrives well before the buffered media is played.
   * @param otherByteRate rate of the other track, which shares the connection
   * @param horizonSeconds buffered media
   * @param atLowest the lowest format has already run dry: ask for longer pieces
   */
  getRequestBytes(byteRate: number, otherByteRate: number, horizonSeconds: number, atLowest = false): number {
    const { requestPaddingSeconds, requestSizingMultiplier, clampWithPadding, minRequestSecondsAtLowest } = this.policy;
    const predictedRate = this.bandwidthEstimator.getPredictedByteRate();
    const horizon = horizonSeconds / this.playbackRate;
    const delay = this.bandwidthEstimator.getDelayEstimate();
    const shortestRequest = delay + this.bandwidthEstimator.policy.minStallBytes / predictedRate;
    const transferSeconds = Math.max(0.9 * (horizon - requestPaddingSeconds), shortestRequest);

    const fittingSeconds = (transferSeconds * predictedRate * requestSizingMultiplier) / (byteRate + otherByteRate);
    const longestRequest = clampWithPadding ? horizon - requestPaddingSeconds : horizon;
    // Sound and picture take turns: less than is played in both their waits would never fill the buffer.
    let seconds = Math.min(fittingSeconds, Math.max(longestRequest, 3 * delay));
    if (atLowest) seconds = Math.max(seconds, minRequestSecondsAtLowest);
    return this.clampRequestBytes(seconds, byteRate);
  }

  /** The lower bound wins when the bounds cross. */
  clampRequestBytes(seconds: number, byteRate: number): number {
    const { minRequestSeconds, maxRequestSeconds, maxRequestBytes } = this.policy;
    const least = Math.max(MIN_REQUEST_BYTES, minRequestSeconds * byteRate);
    const most = Math.min(maxRequestBytes, maxRequestSeconds * byteRate);
    return Math.ceil(Math.max(least, Math.min(most, Math.ceil(seconds * byteRate))));
  }

  /** Media fetched together with the header of a format. */
  getFirstRequestBytes(format: MediaFormat): number {
    const { videoRequestSeconds, audioRequestSeconds, minVideoRequestBytes } = this.policy;
    if (!format.video) return this.clampRequestBytes(audioRequestSeconds, format.byteRate);
    return Math.max(this.clampRequestBytes(videoRequestSeconds, format.byteRate), minVideoRequestBytes);
  }

  /** After this many bytes the next request can be sent without leaving the connection idle. */
  getRequestElbowBytes(expectedBytes: number): number {
    return expectedBytes - Math.min(2.5, this.bandwidthEstimator.getDelayEstimate()) * this.getUsableByteRate();
  }
}
