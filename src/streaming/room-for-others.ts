import type { MediaSourceBuffer } from '../media/source-buffers';
import { getBufferedAhead } from '../media/time-ranges';
import type { LoaderContext } from './loader-context';

/** Playback doesn't miss the network for so long. */
const UNNOTICED_SECONDS = 0.75;
/** A segment comes as a whole, and later than without the others. */
const RESERVE_SECONDS = 2;

/** Whether the page can fetch so many bytes of something else without making playback wait. */
export function hasRoomFor(bytes: number, loader: LoaderContext): boolean {
  const { bandwidthEstimator, mediaSource, currentTime, manifest } = loader;
  // A picture that doesn't come any nearer needn't be waited for.
  if (loader.awaitsPicture) return bandwidthEstimator.arrivals.isQuiet();
  const seconds = bytes / bandwidthEstimator.getPredictedByteRate();
  const isAllFetched = mediaSource?.mediaSource.readyState === 'ended';
  if (seconds < UNNOTICED_SECONDS || isAllFetched || manifest.isLive) return true;
  // Media goes on to arrive meanwhile, but late.
  const isLasting = (buffer?: MediaSourceBuffer | null) =>
    getBufferedAhead(buffer?.getBuffered(), currentTime) > 1.5 * seconds + RESERVE_SECONDS;
  return isLasting(mediaSource?.videoBuffer) && isLasting(mediaSource?.audioBuffer);
}
