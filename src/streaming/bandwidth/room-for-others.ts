import type { MediaSourceBuffer } from '../../media/source-buffers';
import { getBufferedAhead } from '../../media/time-ranges';
import type { LoaderContext } from '../loader-context';

/** Playback doesn't miss the network for so long. */
const UNNOTICED_SECONDS = 1;
/** For each second that others would take alone. */
const SHARED_MS = 3000;
/** A segment comes as a whole, and later than without the others. */
const RESERVE_SECONDS = 1;

/**
 * Lets the page fetch so many bytes of something else, unless playback would have to wait. The share that these take for a
 * moment then isn't mistaken for a drop of the network.
 */
export function grantRoomFor(bytes: number, loader: LoaderContext): boolean {
  const { bandwidthEstimator, mediaSource, currentTime, manifest } = loader;
  // A picture that doesn't come any nearer needn't be waited for.
  if (loader.awaitsPicture) return bandwidthEstimator.arrivals.isQuiet();
  const seconds = bytes / bandwidthEstimator.getPredictedByteRate();
  const isAllFetched = mediaSource?.mediaSource.readyState === 'ended';
  // Media goes on to arrive meanwhile, but late.
  const isLasting = (buffer?: MediaSourceBuffer | null) =>
    getBufferedAhead(buffer?.getBuffered(), currentTime) > 1.5 * seconds + RESERVE_SECONDS;
  const hasRoom =
    seconds < UNNOTICED_SECONDS ||
    isAllFetched ||
    manifest.isLive ||
    (isLasting(mediaSource?.videoBuffer) && isLasting(mediaSource?.audioBuffer));
  if (hasRoom) bandwidthEstimator.arrivals.othersEnd = Date.now() + SHARED_MS * seconds;
  return hasRoom;
}
