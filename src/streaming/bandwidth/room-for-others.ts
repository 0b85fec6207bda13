import { nowMs } from '../../base/page/page-clock';
import type { LoaderContext } from '../loader-context';

/** How many milliseconds a download is expected to take beside the media, for each second that it would take alone. */
const SHARED_MS = 3000;
/** The speed of the media counts again after this time: a network that has recovered carries the download sooner. */
const MOST_SHARED_MS = 10_000;
/**
 * A download may start if the buffered media lasts for this many times the download's time. With less, playback would
 * stop on a network that only just carries the media: what the download has cost is never made up for.
 */
const LONG_ENOUGH = 1.35;
/** The same for a live stream, whose next segment may be larger than expected. */
const LONG_ENOUGH_LIVE = 2;
/** This much of a recorded video must be buffered in addition. */
const RESERVE_SECONDS = 0.5;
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
  const { bandwidthEstimator, requestSizer, mediaSource, manifest, videoTrack, audioTrack, currentTime } = loader;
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
  if (isAmple && !manifest.isLive) arrivals.restEnd = Math.max(nowMs(), arrivals.restEnd) + 1000 * seconds;
  return hasRoom;
}

/** Whether playback can go on with the buffered media while this many bytes of something else arrive. */
export function isBufferAmple(bytes: number, loader: LoaderContext): boolean {
  const { bandwidthEstimator, requestSizer, manifest } = loader;
  const seconds = bytes / requestSizer.getCurrentByteRate();
  // An earlier download may still be running.
  const restSeconds = Math.max(0, bandwidthEstimator.arrivals.othersEnd - nowMs()) / SHARED_MS;
  const [factor, reserve] = manifest.isLive ? [LONG_ENOUGH_LIVE, 0] : [LONG_ENOUGH, RESERVE_SECONDS];
  return getSecondsLeft(loader) > factor * (seconds + restSeconds) + reserve;
}

/**
 * How many seconds playback can go on with the buffered media. Requested audio arrives before the next part of the
 * picture, so the time for that audio is deducted. A live segment can be played only as a whole, so the time for all of
 * it is deducted.
 */
function getSecondsLeft(loader: LoaderContext): number {
  const { videoTrack, audioTrack, currentTime, bandwidthEstimator, requestSizer, manifest, formatSelector } = loader;
  const [picture, sound] = [videoTrack, audioTrack].map(
    ({ buffered }) => buffered.getSecondsAfter(currentTime) / requestSizer.playbackRate,
  );
  const byteRate = requestSizer.getCurrentByteRate();
  const soundSeconds = audioTrack.getExpectedBytes() / byteRate;
  const delay = bandwidthEstimator.getDelayEstimate();
  if (!manifest.isLive) return Math.min(picture - soundSeconds, sound) - delay;
  const arriving = videoTrack.requests[0]?.info.fragments[0].stream ?? videoTrack.representation;
  const neededRate = formatSelector.getNeededByteRate(arriving.info);
  const segmentSeconds = (manifest.getAverageSegmentDuration() * neededRate) / byteRate;
  // Once the answers begin, the arriving segments may turn out to be larger than expected.
  const arrivingBytes = videoTrack.getArrivingBytes() + audioTrack.getArrivingBytes();
  return Math.min(picture, sound) - Math.max(arrivingBytes / byteRate, segmentSeconds) - delay;
}
