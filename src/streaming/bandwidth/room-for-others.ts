import { nowMs } from '../../base/page/page-clock';
import type { LoaderContext } from '../loader-context';

/** For each second that others would take alone. */
const SHARED_MS = 3000;
/** What a short one needs at hand: media goes on to arrive beside it. */
const SHORT_SHARE = 0.9;
/** What takes longer meets the moods of the network, too: then there must be more at hand. */
const SHORT_SECONDS = 1;
const LONG_SHARE = 1.35;
const RESERVE_SECONDS = 0.8;
/** In which a slow processor makes a picture of its media, if it has nothing else to do. */
const DECODING_MS = 2000;
/** Who waits for room asks again within this time. */
const WAITING_MS = 250;
/** The rest comes with the last answer. */
const NEARLY_AMPLE = 0.85;

/**
 * Lets the page fetch so many bytes of something else, unless playback would have to wait. The share that these take for a
 * moment then isn't mistaken for a drop of the network.
 */
export function grantRoomFor(bytes: number, loader: LoaderContext): boolean {
  const { bandwidthEstimator, mediaSource, manifest, videoTrack, currentTime } = loader;
  const { arrivals } = bandwidthEstimator;
  // A picture that doesn't come any nearer needn't be waited for.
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
    // What media comes late meanwhile, it makes up for before the next may come.
    (isShort &&
      ((nowMs() > arrivals.othersEnd && getSecondsLeft(loader) > SHORT_SHARE * seconds) || arrivals.isQuiet()));
  arrivals.waiting = hasRoom ? undefined : { seconds, end: nowMs() + WAITING_MS };
  if (hasRoom) arrivals.othersEnd = Math.max(nowMs(), arrivals.othersEnd) + SHARED_MS * seconds;
  if (isAmple && !isShort && !manifest.isLive) arrivals.restEnd = nowMs() + 1000 * seconds;
  return hasRoom;
}

/** Somebody waits, and there is room, or will be when the last answer has ended: no more media is asked for before. */
export function areOthersDue(loader: LoaderContext): boolean {
  const { bandwidthEstimator, videoTrack, audioTrack } = loader;
  const { waiting } = bandwidthEstimator.arrivals;
  if (!waiting || nowMs() > waiting.end) return false;
  const isMoreComing = videoTrack.requests.length + audioTrack.requests.length > 0;
  return hasAmpleMedia((isMoreComing ? NEARLY_AMPLE : 1) * waiting.seconds, loader);
}

const hasAmpleMedia = (seconds: number, loader: LoaderContext) =>
  getSecondsLeft(loader) > LONG_SHARE * seconds + RESERVE_SECONDS;

/** The next picture is asked for when the sound that is on its way has come. */
function getSecondsLeft({ videoTrack, audioTrack, currentTime, bandwidthEstimator }: LoaderContext): number {
  const [picture, sound] = [videoTrack, audioTrack].map(({ buffered }) => buffered.getSecondsAfter(currentTime));
  return Math.min(picture - audioTrack.getExpectedBytes() / bandwidthEstimator.getPredictedByteRate(), sound);
}
