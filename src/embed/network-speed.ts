import { getPageGlobal, setPageGlobal } from '../base/page/page-globals';

/** Milliseconds. If the core takes longer to load, the network counts as slow. */
const SLOW_LOAD = 500;
const slowMediaName = 'zv.player.isFirstMediaSlow_';

/** Call if the media that the page has requested arrives more slowly than it would be played. */
export const noteSlowMedia = () => setPageGlobal(slowMediaName, true);

/**
 * Whether the network may be too slow for the first quality: there is no picture yet, and the first media or the core
 * arrived slowly.
 */
export function isNetworkSlow(): boolean {
  const { readyState = 0 } = document.querySelector('video') ?? {};
  if (readyState >= HTMLMediaElement.HAVE_CURRENT_DATA) return false;
  const scripts = performance.getEntriesByType('resource').filter(({ name }) => /\/(base|core-\w+)\.js/.test(name));
  // The core counts as slow only if all of its scripts took long. If only some did, their server was busy.
  const isCoreSlow = scripts.length > 0 && scripts.every(({ duration }) => duration > SLOW_LOAD);
  return isCoreSlow || Boolean(getPageGlobal(slowMediaName));
}
