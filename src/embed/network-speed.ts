import { getPageGlobal, setPageGlobal } from '../base/page/page-globals';

/** Milliseconds. If the core takes longer to load, the network counts as slow. */
const SLOW_LOAD = 500;
/** Milliseconds. If the core takes less than this to load, it probably comes from the browser's cache. */
const CACHE_LOAD = 100;
const pictureSpeedName = 'zv.player.firstPictureSpeed_';

/**
 * Notes how fast the first picture's media arrives: 1 means as fast as it is played. 0 means that this isn't known yet,
 * and undefined that no media is awaited.
 */
export const notePictureSpeed = (speed: number | undefined) => setPageGlobal(pictureSpeedName, speed);

/** Returns the speed that was noted last. */
export const getPictureSpeed = () => getPageGlobal<number>(pictureSpeedName);

/**
 * The share of the network's speed that the first picture gets while other files load at the same time: the sound, and
 * the player's scripts unless they are cached.
 */
export const getPictureShare = () => (isCoreCached() ? 2 / 3 : 1 / 3);

/**
 * Whether the network may be too slow for the first quality: the video doesn't play yet, and its media or the core
 * arrived slowly. If media was requested, the network also counts as slow until its speed is known or a picture shows.
 */
export function isNetworkSlow(): boolean {
  const { readyState = 0, currentTime = 0, src = '' } = document.querySelector('video') ?? {};
  if (currentTime) return false;
  const hasPicture = readyState >= HTMLMediaElement.HAVE_CURRENT_DATA;
  // Without an early picture, the player requests the first media. If that is a single file, such as an ad, its quality
  // can't change.
  const isSingleFile = src.startsWith('http');
  const speed = getPictureSpeed() ?? (isSingleFile ? Number.POSITIVE_INFINITY : 0);
  // A hidden page shows no picture, and its timers run too late to judge the media.
  const isMediaSlow = speed < 1 && !document.hidden;
  if (isCoreCached()) return isMediaSlow && (speed > 0 || !hasPicture);
  if (hasPicture) return false;
  const loads = getCoreLoads();
  // The core counts as slow only if all of its scripts took long. If only some did, their server was busy.
  const isCoreSlow = loads.length > 0 && loads.every(({ duration }) => duration > SLOW_LOAD);
  // Also known in a hidden page: the media arrived so slowly that the first quality is surely too high.
  const isMediaTooSlow = speed > 0 && speed < getPictureShare();
  return isCoreSlow || isMediaSlow || isMediaTooSlow;
}

const getCoreLoads = () =>
  performance.getEntriesByType('resource').filter(({ name }) => /\/(base|core-\w+)\.js/.test(name));

/** Whether the core seems to come from the browser's cache. False while it is still loading. */
export function isCoreCached(): boolean {
  const loads = getCoreLoads();
  // The core is one script, or three. `core-player` is the largest of these, and usually arrives last.
  const isLoaded = loads.some(({ name }) => /\/(base|core-player)\.js/.test(name));
  return isLoaded && loads.every(({ duration }) => duration < CACHE_LOAD);
}
