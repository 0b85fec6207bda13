import type { MediaFormat } from '../../media/media-format';
import { FRAME_STEP } from '../loader-context';
import type { SegmentRequest } from '../requests/segment-request';
import { type ArrivingSegment, PictureKind } from './picture-kind';

/** So much stays buffered, because answers may come a little late. */
const RESERVE_SECONDS = 1;
/** Live streams have little buffered, so that is used up sooner than that of recorded videos. */
const LEAST_SPENDING_SECONDS = 5;
/** Spare media is used up over at least so many segments. With fewer, the quality would go up and down with each. */
const SPENDING_SEGMENTS = 3;
/** A lower picture is better than a stop that lasts longer than this. */
const LONGEST_STOP_SECONDS = 1;
/** A quality that is shown for no longer than this looks like a fault. */
export const FLICKER_SECONDS = 1;
/**
 * The second segment must arrive before the first one ends. So that it surely does, its answer is expected to begin so
 * many times later than others.
 */
const SECOND_DELAY = 1.2;
/** Even the lowest format can't make up for a server that is farther away. */
const LEAST_SHARE = 0.3;
/**
 * The buffered media must last this many times as long as another download takes: the next segment may be larger than
 * expected.
 */
const DOWNLOAD_FACTOR = 2;

/** The picture of a live stream. Its segments can be played only once they have arrived as a whole. */
export class LivePicture extends PictureKind {
  /** The second segment can already get a lower format. */
  readonly startShare = 0.65;
  readonly restsForDownloads = false;
  private replacementRequest: SegmentRequest | undefined;

  get spendingSeconds(): number {
    const segmentSeconds = this.loader.manifest.getAverageSegmentDuration() || 0;
    return Math.max(LEAST_SPENDING_SECONDS, SPENDING_SEGMENTS * segmentSeconds);
  }

  /** While a live stream plays, a request mostly waits for the encoder. */
  override isMeasurable(): boolean {
    const { awaitsPicture, policy, videoTrack } = this.loader;
    return !policy.subfragmentedFmp4 && (awaitsPicture || videoTrack.requests[0].timing.bytesLoaded > 0);
  }

  /** The second segment may get another format. Then that stays for some seconds, or the picture would flicker. */
  mayChoose(): boolean | undefined {
    const { bandwidthEstimator, lastSeekTime, videoTrack } = this.loader;
    // If that segment arrived too quickly to be measured, the network is fast, and the format stays.
    const hasFirstSegment = videoTrack.lastAnswerTime > lastSeekTime && bandwidthEstimator.arrivals.getByteRate() > 0;
    return hasFirstSegment && videoTrack.requests.length ? undefined : hasFirstSegment;
  }

  /** The picture shows only once its whole segment is there. If that is too large, each moment of doubt costs seconds. */
  override getStartCapacity(): number {
    return this.loader.bandwidthEstimator.arrivals.getCapacity(true);
  }

  /** The more of the segment has arrived, the slower the network may be for the rest. */
  getStartByteRate(): number {
    const { missingBytes, seconds } = this.getArrivingSegment()!;
    return (this.startShare * missingBytes) / seconds;
  }

  getArrivingSegment(): ArrivingSegment | undefined {
    const isKept = this.loader.videoTrack.requests[0].fedData || this.isReplacing();
    return isKept ? undefined : this.measureArriving();
  }

  private measureArriving(): ArrivingSegment {
    const { formatSelector, videoTrack } = this.loader;
    const [{ info, timing, transport }] = videoTrack.requests;
    const [{ length, stream }] = info.fragments;
    const seconds = length / stream.info.byteRate;
    const bytes = transport?.getContentLength() || seconds * formatSelector.getFormatByteRate(stream.info);
    return { byteRate: bytes / seconds, missingBytes: bytes - timing.bytesLoaded, seconds, missingSeconds: 0 };
  }

  override learnSize(): void {
    const { formatSelector, videoTrack } = this.loader;
    const { info } = videoTrack.requests[0].info.fragments[0].stream;
    const { byteRate } = this.getArrivingSegment()!;
    if (byteRate > formatSelector.getFormatByteRate(info)) formatSelector.rates.noteSegment(info, byteRate, 1);
  }

  /** The next segment can be played only as a whole. Once its answer begins, it may turn out to be larger than expected. */
  getSecondsUntilStop(pictureSeconds: number, soundSeconds: number, byteRate: number): number {
    const { audioTrack, formatSelector, manifest, videoTrack } = this.loader;
    const { info } = videoTrack.requests[0]?.info.fragments[0].stream ?? videoTrack.representation;
    const segmentBytes = manifest.getAverageSegmentDuration() * formatSelector.getNeededByteRate(info);
    const arrivingBytes = videoTrack.getArrivingBytes() + audioTrack.getArrivingBytes();
    return Math.min(pictureSeconds, soundSeconds) - Math.max(arrivingBytes, segmentBytes) / byteRate;
  }

  getSecondsForDownload(seconds: number): number {
    return DOWNLOAD_FACTOR * seconds;
  }

  /** If little is buffered, the next segment must arrive in less time than it lasts. */
  override getUsableShare(): number {
    const { awaitsPicture, manifest, seeking, videoTrack } = this.loader;
    const { nextFragment, representation, requests } = videoTrack;
    const arrivingShare = this.getArrivingShare();
    // The newest segments come when they are made, not sooner in a lower format.
    const isMade = nextFragment && nextFragment.sequenceNumber + 1 < representation.index.getLastSegmentNumber();
    if (awaitsPicture || seeking || !isMade || requests.length) return arrivingShare;
    const secondsLeft = this.spareSeconds + RESERVE_SECONDS + manifest.getAverageSegmentDuration();
    const timelyShare = (secondsLeft + LONGEST_STOP_SECONDS) / manifest.getAverageSegmentDuration();
    return Math.max(LEAST_SHARE, Math.min(arrivingShare, timelyShare));
  }

  /**
   * For which share of the time media arrives. If segments are fetched by number, each request is sent after the last
   * segment has arrived. So is the second request of any live stream.
   */
  private getArrivingShare(): number {
    const { awaitsPicture, bandwidthEstimator, manifest } = this.loader;
    const { shortestDelay } = bandwidthEstimator;
    if (!(manifest.isManifestless || awaitsPicture) || !Number.isFinite(shortestDelay)) return 1;
    const delay = (awaitsPicture ? SECOND_DELAY : 1) * shortestDelay;
    return Math.max(LEAST_SHARE, 1 - delay / manifest.getAverageSegmentDuration());
  }

  /**
   * The next segment is needed as a whole before the buffered media runs out. If a manifest lists the segments, buffered
   * ones may be fetched again after a seek back, and each must arrive before playback reaches it.
   */
  getReserveSeconds(secondsLeft: number): number {
    const { currentTime, manifest, videoTrack } = this.loader;
    const { isManifestless } = manifest;
    // The track may have skipped buffered segments since the last one arrived.
    const fetchedEnd = Math.max(videoTrack.processor.getNextMediaTime(), videoTrack.getFeedTime());
    const fetchedAgain = isManifestless ? 0 : currentTime + secondsLeft - fetchedEnd;
    return RESERVE_SECONDS + manifest.getAverageSegmentDuration() + Math.max(0, fetchedAgain || 0);
  }

  isRunningOut(format: MediaFormat, byteRate: number): boolean {
    const { formatSelector, manifest } = this.loader;
    // This is how much less is buffered once the next segment has arrived.
    const arrivingRate = this.getArrivingShare() * byteRate;
    const lost = manifest.getAverageSegmentDuration() * (formatSelector.getNeededByteRate(format) / arrivingRate - 1);
    return this.spareSeconds < 0 && lost > Math.max(0, this.spareSeconds + RESERVE_SECONDS);
  }

  /** Fetches a buffered segment again in the best format. The newest segments wait meanwhile. */
  replaceLowerPicture(): void {
    const { audioTrack, videoTrack: track } = this.loader;
    if (this.isReplacing()) {
      // Returns even if the replacement is given up: the same one would begin again at once.
      this.giveUpIfSlow();
      return;
    }
    const start = this.mayReplace() ? this.replacement.findStart() : Number.POSITIVE_INFINITY;
    if (!Number.isFinite(start)) return;
    const newest = track.nextFragment;
    track.continueAt(start + FRAME_STEP);
    this.scheduler.requestNext(track, audioTrack);
    this.replacementRequest = track.requests[0];
    track.nextFragment = newest;
  }

  private isReplacing(): boolean {
    const [request] = this.loader.videoTrack.requests;
    return !!request && request === this.replacementRequest;
  }

  /** Drops the replacement if the newest segments would come late for it. */
  private giveUpIfSlow(): void {
    const { requestSizer, videoTrack } = this.loader;
    const seconds = this.measureArriving().missingBytes / requestSizer.getCurrentByteRate();
    if (seconds < this.spareSeconds) return;
    const newest = videoTrack.nextFragment;
    videoTrack.dropAllRequests();
    videoTrack.nextFragment = newest;
  }

  private mayReplace(): boolean {
    const { awaitsPicture, formatSelector, manifest, policy, seeking } = this.loader;
    const { headPending, nextFragment, processor, requests } = this.loader.videoTrack;
    if (awaitsPicture || seeking || headPending || requests.length || processor.output.length) return false;
    // The times in a manifest aren't exact enough to find a segment.
    if (!manifest.isManifestless || policy.streamingDebug || !nextFragment?.endsSegment) return false;
    // With any other than the best format, segments would be replaced again and again. A single short one would flicker.
    if (formatSelector.isLowered() || !(manifest.getAverageSegmentDuration() > FLICKER_SECONDS)) return false;
    return this.spareSeconds > 0;
  }
}
