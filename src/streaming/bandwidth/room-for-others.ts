import { nowMs } from '../../base/page/page-clock';
import type { LoaderContext } from '../loader-context';

/** How many milliseconds a download is expected to take beside the media, for each second that it would take alone. */
const SHARED_MS = 3000;
/** The speed of the media counts again after this time: a network that has recovered carries the download sooner. */
const MOST_SHARED_MS = 10_000;
/**
 * A slow processor needs this long to decode the first picture, if it has nothing else to do. A far server needs up to
 * this long before its answer begins to arrive.
 */
const PICTURE_PATIENCE_MS = 2000;

/**
 * Returns whether the page may now fetch this many bytes of something else. False if playback would have to wait for
 * that. If the media then arrives more slowly for a while, the network doesn't count as slower.
 */
export function grantRoomFor(bytes: number, loader: LoaderContext): boolean {
  const { bandwidthEstimator, requestSizer, mediaSource, picture, videoTrack, audioTrack, currentTime } = loader;
  const { arrivals } = bandwidthEstimator;
  // Until the first picture shows, other downloads are allowed only if no media is arriving or being decoded.
  if (loader.awaitsPicture) {
    const isRequested = videoTrack.requests.length + audioTrack.requests.length > 0;
    const isComing = isRequested || videoTrack.buffered.getSecondsAfter(currentTime) > 0;
    return arrivals.isQuiet(isComing ? PICTURE_PATIENCE_MS : undefined);
  }
  const seconds = bytes / requestSizer.getCurrentByteRate();
  const isAmple = isBufferAmple(bytes, loader);
  const isQuiet = nowMs() >= arrivals.othersEnd && arrivals.isQuiet();
  const hasRoom = isAmple || isQuiet || mediaSource?.mediaSource.readyState === 'ended';
  const sharedMs = 1000 * bandwidthEstimator.getDelayEstimate() + Math.min(MOST_SHARED_MS, SHARED_MS * seconds);
  if (hasRoom) arrivals.othersEnd = Math.max(nowMs(), arrivals.othersEnd) + sharedMs;
  if (isAmple && picture.restsForDownloads) arrivals.restEnd = Math.max(nowMs(), arrivals.restEnd) + 1000 * seconds;
  return hasRoom;
}

/** Whether playback can go on with the buffered media while this many bytes of something else arrive. */
export function isBufferAmple(bytes: number, loader: LoaderContext): boolean {
  const { audioTrack, bandwidthEstimator, currentTime, picture, requestSizer, videoTrack } = loader;
  const byteRate = requestSizer.getCurrentByteRate();
  const [pictureSeconds, soundSeconds] = [videoTrack, audioTrack].map(
    ({ buffered }) => buffered.getSecondsAfter(currentTime) / requestSizer.playbackRate,
  );
  const secondsLeft = picture.getSecondsUntilStop(pictureSeconds, soundSeconds, byteRate);
  // An earlier download may still be running.
  const restSeconds = Math.max(0, bandwidthEstimator.arrivals.othersEnd - nowMs()) / SHARED_MS;
  const neededSeconds = picture.getSecondsForDownload(bytes / byteRate + restSeconds);
  return secondsLeft - bandwidthEstimator.getDelayEstimate() > neededSeconds;
}
