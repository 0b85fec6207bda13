import type { MediaSourceBuffer } from '../../media/source-buffers';
import { getBufferedAhead } from '../../media/time-ranges';
import type { LoaderContext } from '../loader-context';

/** For each second that others would take alone. */
const SHARED_MS = 3000;
/** What takes longer meets the moods of the network, too: then there must be more at hand. */
const SHORT_SECONDS = 1;
const LONG_SHARE = 1.35;
const RESERVE_SECONDS = 1;

/**
 * Lets the page fetch so many bytes of something else, unless playback would have to wait. The share that these take for a
 * moment then isn't mistaken for a drop of the network.
 */
export function grantRoomFor(bytes: number, loader: LoaderContext): boolean {
  const { bandwidthEstimator, mediaSource, currentTime, manifest } = loader;
  const { arrivals } = bandwidthEstimator;
  // A picture that doesn't come any nearer needn't be waited for.
  if (loader.awaitsPicture) return arrivals.isQuiet();
  const seconds = bytes / bandwidthEstimator.getPredictedByteRate();
  const isShort = seconds < SHORT_SECONDS;
  const needed = isShort ? seconds : LONG_SHARE * seconds + RESERVE_SECONDS;
  // Media goes on to arrive meanwhile, but late.
  const isLasting = (buffer?: MediaSourceBuffer | null) =>
    getBufferedAhead(buffer?.getBuffered(), currentTime) > needed;
  const hasRoom =
    mediaSource?.mediaSource.readyState === 'ended' ||
    manifest.isLive ||
    (isShort && arrivals.isQuiet()) ||
    (isLasting(mediaSource?.videoBuffer) && isLasting(mediaSource?.audioBuffer));
  if (hasRoom) arrivals.othersEnd = Date.now() + SHARED_MS * seconds;
  return hasRoom;
}
