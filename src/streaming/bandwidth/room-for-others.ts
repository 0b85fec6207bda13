import { nowMs } from '../../base/page/page-clock';
import type { LoaderContext } from '../loader-context';

/** Milliseconds reserved for each second that a download would take without media beside it. */
const SHARED_MS = 3000;
/** A short download may start if the buffered media lasts for this share of its time: more arrives meanwhile. */
const SHORT_SHARE = 0.9;
/** Downloads that take longer need more buffered media, as the network may change meanwhile. */
const SHORT_SECONDS = 1;
const LONG_SHARE = 1.35;
const RESERVE_SECONDS = 0.8;
/** A slow processor needs this long to decode the first picture, if it has nothing else to do. */
const DECODING_MS = 2000;
/** A page that is waiting for room asks again within this time. */
const WAITING_MS = 250;
/** While an answer is arriving, this share of the needed media is enough. The answer brings the rest. */
const NEARLY_AMPLE = 0.85;

/**
 * Allows the page to fetch this many bytes of something else, unless playback would have to wait for that. Media that
 * arrives more slowly meanwhile isn't taken for a drop of the network.
 */
export function grantRoomFor(bytes: number, loader: LoaderContext): boolean {
  const { bandwidthEstimator, mediaSource, manifest, videoTrack, currentTime } = loader;
  const { arrivals } = bandwidthEstimator;
  // The page waits for the first picture only while its media is arriving or being decoded.
  if (loader.awaitsPicture) {
    return arrivals.isQuiet(videoTrack.buffered.getSecondsAfter(currentTime) > 0 ? DECODING_MS : undefined);
  }
  const seconds = bytes / bandwidthEstimator.getPredictedByteRate();
  const isShort = seconds < SHORT_SECONDS;
  const isAmple = hasAmpleMedia(seconds, loader);
  const hasRoom =
    isAmple ||
    mediaSource?.mediaSource.readyState === 'ended' ||
    manifest.isLive ||
    // Media delayed by a short download catches up before the next one is allowed.
    (isShort &&
      ((nowMs() > arrivals.othersEnd && getSecondsLeft(loader) > SHORT_SHARE * seconds) || arrivals.isQuiet()));
  arrivals.waiting = hasRoom ? undefined : { seconds, end: nowMs() + WAITING_MS };
  if (hasRoom) arrivals.othersEnd = Math.max(nowMs(), arrivals.othersEnd) + SHARED_MS * seconds;
  if (isAmple && !isShort && !manifest.isLive) arrivals.restEnd = nowMs() + 1000 * seconds;
  return hasRoom;
}

/**
 * Whether the page waits for another download that can start now, or when the media on its way has arrived. If so, no
 * more media is requested before it.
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
 * Seconds that are left to play. The next picture is requested after the audio on its way, so that time is deducted.
 */
function getSecondsLeft({ videoTrack, audioTrack, currentTime, bandwidthEstimator }: LoaderContext): number {
  const [picture, sound] = [videoTrack, audioTrack].map(({ buffered }) => buffered.getSecondsAfter(currentTime));
  return Math.min(picture - audioTrack.getExpectedBytes() / bandwidthEstimator.getPredictedByteRate(), sound);
}
