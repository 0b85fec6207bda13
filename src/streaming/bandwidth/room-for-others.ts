import { nowMs } from '../../base/page/page-clock';
import type { LoaderContext } from '../loader-context';

/** How many milliseconds a download is expected to take beside the media, for each second that it would take alone. */
const SHARED_MS = 3000;
/**
 * A short download may start if the buffered media lasts for this many times the download's time. With less, playback
 * would stop on a network that only just carries the media: what the download has cost is never made up for.
 */
const SHORT_SHARE = 1.3;
/**
 * Downloads that take longer than this need more buffered media, as the network may change meanwhile. Live streams never
 * buffer that much, so all downloads beside them count as short.
 */
const SHORT_SECONDS = 1;
const LONG_SHARE = 1.35;
const RESERVE_SECONDS = 0.8;
/**
 * A slow processor needs this long to decode the first picture, if it has nothing else to do. A far server needs up to
 * this long before its answer begins to arrive.
 */
const PICTURE_PATIENCE_MS = 2000;
/** A page that may not start its download yet asks again within this time. */
const WAITING_MS = 250;
/**
 * A download of the page has to wait until a certain amount of media is buffered. Once this share of the amount is
 * there, and more media is arriving, the player requests no more media before that download.
 */
const NEARLY_AMPLE = 0.85;

/**
 * Returns whether the page may now fetch this many bytes of something else. False if playback would have to wait for
 * that. If the media then arrives more slowly for a while, the network doesn't count as slower.
 */
export function grantRoomFor(bytes: number, loader: LoaderContext): boolean {
  const { bandwidthEstimator, mediaSource, manifest, videoTrack, audioTrack, currentTime } = loader;
  const { arrivals } = bandwidthEstimator;
  // Until the first picture shows, other downloads are allowed only if no media is arriving or being decoded.
  if (loader.awaitsPicture) {
    const isRequested = videoTrack.requests.length + audioTrack.requests.length > 0;
    const isComing = isRequested || videoTrack.buffered.getSecondsAfter(currentTime) > 0;
    return arrivals.isQuiet(isComing ? PICTURE_PATIENCE_MS : undefined);
  }
  const seconds = bytes / bandwidthEstimator.getPredictedByteRate();
  const isShort = manifest.isLive || seconds < SHORT_SECONDS;
  const isAmple = hasAmpleMedia(seconds, loader);
  const hasRoom =
    isAmple ||
    mediaSource?.mediaSource.readyState === 'ended' ||
    // After a short download, the media that it has delayed must catch up before the next download is allowed.
    (isShort &&
      ((nowMs() > arrivals.othersEnd && getSecondsLeft(loader) > SHORT_SHARE * seconds) || arrivals.isQuiet()));
  arrivals.waiting = hasRoom ? undefined : { seconds, end: nowMs() + WAITING_MS };
  if (hasRoom) arrivals.othersEnd = Math.max(nowMs(), arrivals.othersEnd) + SHARED_MS * seconds;
  if (isAmple && !isShort) arrivals.restEnd = nowMs() + 1000 * seconds;
  return hasRoom;
}

/**
 * Whether the page is waiting for another download that can start now, or once the requested media has arrived. If so,
 * the player requests no more media before that download.
 */
export function areOthersDue(loader: LoaderContext): boolean {
  const { bandwidthEstimator, videoTrack, audioTrack } = loader;
  const { waiting } = bandwidthEstimator.arrivals;
  if (!waiting || nowMs() > waiting.end) return false;
  const isMoreComing = videoTrack.requests.length + audioTrack.requests.length > 0;
  return hasAmpleMedia((isMoreComing ? NEARLY_AMPLE : 1) * waiting.seconds, loader);
}

const hasAmpleMedia = (seconds: number, loader: LoaderContext) =>
  getSecondsLeft(loader) > LONG_SHARE * seconds + RESERVE_SECONDS;

/**
 * How many seconds playback can go on with the buffered media. Requested audio arrives before the next part of the
 * picture, so the time for that audio is deducted. A live segment can be played only as a whole, so the time for all of
 * it is deducted.
 */
function getSecondsLeft(loader: LoaderContext): number {
  const { videoTrack, audioTrack, currentTime, bandwidthEstimator, manifest, formatSelector } = loader;
  const [picture, sound] = [videoTrack, audioTrack].map(({ buffered }) => buffered.getSecondsAfter(currentTime));
  const byteRate = bandwidthEstimator.getPredictedByteRate();
  const soundSeconds = audioTrack.getExpectedBytes() / byteRate;
  const delay = bandwidthEstimator.getDelayEstimate();
  if (!manifest.isLive) return Math.min(picture - soundSeconds, sound) - delay;
  const neededRate = formatSelector.getNeededByteRate(videoTrack.representation.info);
  const segmentSeconds = (manifest.getAverageSegmentDuration() * neededRate) / byteRate;
  const arrivingSeconds = soundSeconds + videoTrack.getExpectedBytes() / byteRate;
  return Math.min(picture, sound) - Math.max(arrivingSeconds, segmentSeconds) - delay;
}
