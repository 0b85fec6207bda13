import type { LoaderContext } from '../loader-context';

/** For each second that others would take alone. */
const SHARED_MS = 3000;
/** What takes longer meets the moods of the network, too: then there must be more at hand. */
const SHORT_SECONDS = 1;
const LONG_SHARE = 1.35;
const RESERVE_SECONDS = 0.8;
/** In which a slow processor makes a picture of its media, if it has nothing else to do. */
const DECODING_MS = 2000;

/**
 * Lets the page fetch so many bytes of something else, unless playback would have to wait. The share that these take for a
 * moment then isn't mistaken for a drop of the network.
 */
export function grantRoomFor(bytes: number, loader: LoaderContext): boolean {
  const { bandwidthEstimator, mediaSource, currentTime, manifest } = loader;
  const { arrivals } = bandwidthEstimator;
  const [pictureAhead, soundAhead] = [loader.videoTrack, loader.audioTrack].map(({ buffered }) =>
    buffered.getSecondsAfter(currentTime),
  );
  // A picture that doesn't come any nearer needn't be waited for.
  if (loader.awaitsPicture) return arrivals.isQuiet(pictureAhead > 0 ? DECODING_MS : undefined);
  const byteRate = bandwidthEstimator.getPredictedByteRate();
  const seconds = bytes / byteRate;
  const isShort = seconds < SHORT_SECONDS;
  const ample = LONG_SHARE * seconds + RESERVE_SECONDS;
  // The next picture is asked for when the sound that is on its way has come.
  const soundSeconds = loader.audioTrack.getExpectedBytes() / byteRate;
  const isAmple = soundAhead > ample && pictureAhead > ample + soundSeconds;
  const hasRoom =
    isAmple ||
    mediaSource?.mediaSource.readyState === 'ended' ||
    manifest.isLive ||
    // Media goes on to arrive meanwhile, but late.
    (isShort && (Math.min(pictureAhead, soundAhead) > seconds || arrivals.isQuiet()));
  if (hasRoom) arrivals.othersEnd = Date.now() + SHARED_MS * seconds;
  if (isAmple && !isShort && !manifest.isLive) arrivals.restEnd = Date.now() + 1000 * seconds;
  return hasRoom;
}
