import type { MediaFormat } from '../../media/media-format';
import { getRepresentation } from '../../media/representations/representation';
import { isFetchStreamingSupported } from '../requests/streamed-responses';
import { type ArrivingSegment, PictureKind } from './picture-kind';

/**
 * At the video's start, the network must be fast enough for the segments that begin within this many seconds. Later ones
 * can still get a lower format in time.
 */
const START_SECONDS = 10;
/** So much stays buffered even on fast networks, because they may drop. */
const LEAST_RESERVE_SECONDS = 3;
/** The network may become slower by this factor without a stop. */
const RESERVE_FACTOR = 2;
/** If the buffer has so much less than its reserve, a format that isn't carried is left at once. */
const LACKING_SECONDS = 2;

/** The buffered media must last this many times as long as another download takes, and for some time more. */
const DOWNLOAD_FACTOR = 1.35;
const DOWNLOAD_RESERVE_SECONDS = 0.5;

/** The picture of a recorded video. It is played while it arrives, and can be replaced later. */
export class RecordedPicture extends PictureKind {
  readonly startShare = 1;
  readonly restsForDownloads = true;
  readonly spendingSeconds = 10;

  /** The first request fetches as much as the picture needs. */
  mayChoose(): boolean {
    return false;
  }

  getStartByteRate(format: MediaFormat): number {
    const { currentTime, formatSelector, videoTrack } = this.loader;
    const { index } = videoTrack.requests[0].info.fragments[0].stream;
    const isAtStart = !currentTime && index.hasSegments();
    return (isAtStart && index.getPeakByteRate(0, START_SECONDS)) || formatSelector.getFormatByteRate(format);
  }

  getArrivingSegment(): ArrivingSegment | undefined {
    const { awaitsPicture, currentTime, formatSelector, videoTrack } = this.loader;
    const { requests, lastAppended } = videoTrack;
    const [request] = requests;
    const { info, timing } = request;
    const last = info.fragments[info.fragments.length - 1];
    const representation = getRepresentation(last);
    if (!info.range || !representation.isRangeIndexed()) return undefined;
    // The file's index hasn't arrived yet, so nothing is lost.
    if (!representation.isInitialized()) {
      return {
        byteRate: representation.info.byteRate,
        missingBytes: Number.POSITIVE_INFINITY,
        seconds: 0,
        missingSeconds: 0,
      };
    }
    // Some answers can be read only once they have arrived as a whole. Until then, nothing of them can be played.
    const isWhole = !request.isStreamingTransport();
    // Data that has arrived may not be passed on yet. If that is the end of a segment, nothing is fetched again.
    const passedOn = isWhole ? 0 : (request.slicer?.consumed ?? 0);
    const position = info.range.start + passedOn;
    const [piece] = representation.getFragmentsInRange(last.sliceFragmentInfo(position - last.range!.start, 0, false));
    // Browsers wouldn't show what replaces the segment with which the picture begins. After a seek beyond what has been
    // appended of a segment, nothing of it is shown yet.
    const isBegun = piece.isSameFragment(lastAppended) && currentTime < lastAppended!.pieceEnd;
    if (awaitsPicture && isBegun) return undefined;
    const { duration, offset, range } = piece;
    if (isWhole) {
      const byteRate = formatSelector.getFormatByteRate(representation.info);
      const missingBytes = info.range.length - timing.bytesLoaded;
      // Browsers that can't read answers while they arrive get all media this way. There, only the network's speed counts.
      return { byteRate, missingBytes, seconds: duration, missingSeconds: 0, isBundle: isFetchStreamingSupported() };
    }
    const byteRate = range!.length / duration;
    const missingBytes = Math.max(0, range!.length - offset - (timing.bytesLoaded - passedOn));
    // The first part of the segment may be buffered in another format. Fetching that again doesn't lengthen the buffer.
    const newSeconds = piece.startTime + duration - videoTrack.buffered.getPlayableEnd(currentTime);
    const missingSeconds = Math.min(missingBytes / byteRate, newSeconds > 0 ? newSeconds : Number.POSITIVE_INFINITY);
    return { byteRate, missingBytes, seconds: duration, missingSeconds };
  }

  /**
   * If the headers of the format are missing, requests them. Until they are there, the old picture goes on arriving, and
   * is played.
   */
  override isReadyFor(format: MediaFormat): boolean {
    const { manifest, videoTrack } = this.loader;
    const representation = manifest.streams[format.id];
    this.scheduler.requestHeaders(videoTrack, representation);
    return representation.isInitialized();
  }

  /** Requested sound arrives before the next part of the picture. */
  getSecondsUntilStop(pictureSeconds: number, soundSeconds: number, byteRate: number): number {
    return Math.min(pictureSeconds - this.loader.audioTrack.getExpectedBytes() / byteRate, soundSeconds);
  }

  getSecondsForDownload(seconds: number): number {
    return DOWNLOAD_FACTOR * seconds + DOWNLOAD_RESERVE_SECONDS;
  }

  /** If the network becomes slower, the arriving segment is fetched again in the lowest format, from its beginning. */
  getReserveSeconds(): number {
    const { formatSelector, requestSizer, videoTrack } = this.loader;
    const bytes = (videoTrack.nextFragment?.duration ?? 0) * formatSelector.getNeededByteRate(formatSelector.ladder[0]);
    const seconds = 1 + (RESERVE_FACTOR * bytes) / requestSizer.getCurrentByteRate();
    return requestSizer.playbackRate * Math.max(LEAST_RESERVE_SECONDS, seconds);
  }

  isRunningOut(format: MediaFormat, byteRate: number): boolean {
    return this.spareSeconds < -LACKING_SECONDS && !this.loader.formatSelector.isCarriedBy(byteRate, format);
  }

  replaceLowerPicture(): void {
    if (!this.loader.awaitsPicture && !this.loader.seeking) this.replacement.update();
  }
}
