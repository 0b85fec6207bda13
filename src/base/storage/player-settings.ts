import { pageWindow } from '../page/page-globals';
import { getStoredValue, removeStoredValue, setStoredValue, THIRTY_DAYS } from './stored-values';

const PREFERRED_QUALITY = 'zv-player-quality';
const PENDING_WATCH_LATER = 'zv-player-watch-later-pending';

export function storeBandwidthEstimate(estimate: object): void {
  setStoredValue('zv-player-bandwidth', estimate, THIRTY_DAYS);
}

/** All names of `../../media/quality-names`. */
const qualityPattern = /^(auto|tiny|light|small|medium|large|hd(720|1080|1440|2160|2880)|highres)$/;

/**
 * Returns the quality that the page presets for every playback, or else the one in the address of the player's frame.
 * Undefined if there is none. Apps write "default" instead of "auto".
 */
export function getPresetQuality(): string | undefined {
  return getPageQuality() ?? getFrameQuality();
}

/** An element with this id also becomes a global variable of the page: `readQuality` only takes text. */
const getPageQuality = () => readQuality(pageWindow.presetting_video_quality);

/** Returns the quality in the address of the player's frame. Any site can write there, so unknown words are ignored. */
function getFrameQuality(): string | undefined {
  const { pathname, search } = location;
  return pathname.startsWith('/embed/') ? readQuality(/[?&]vq=([^&]*)/.exec(search)?.[1]) : undefined;
}

/** Pages write the names in any case, and "default" for "auto". Whatever is no quality counts as none. */
function readQuality(word: unknown): string | undefined {
  const name = typeof word === 'string' ? word.toLowerCase() : '';
  if (name === 'default') return 'auto';
  return qualityPattern.test(name) ? name : undefined;
}

/** Returns the preset quality, or else the one that the viewer has chosen. */
export function getPreferredQuality(): string {
  return getPresetQuality() ?? readQuality(getStoredValue(PREFERRED_QUALITY)) ?? 'auto';
}

/**
 * Stores the quality for later pages, or instead the one that the page presets. If the address of the player's frame
 * presets one, nothing is stored: it is only for this frame.
 */
export function storePreferredQuality(quality: string): void {
  if (!getPageQuality() && getFrameQuality()) return;
  setStoredValue(PREFERRED_QUALITY, getPresetQuality() ?? quality, THIRTY_DAYS);
}

/** Stores the preset quality, if there is one. Called once per player. */
export function storePresetQuality(): void {
  const preset = getPresetQuality();
  if (!preset) return;
  console.log(`Preset quality: ${preset}`, PREFERRED_QUALITY);
  storePreferredQuality(preset);
}

/** Stores a watch-later request until the viewer has signed in. Without `request`, removes the stored one. */
export function storeWatchLaterPending(request?: { videoId: string }): void {
  if (request) setStoredValue(PENDING_WATCH_LATER, request);
  else removeStoredValue(PENDING_WATCH_LATER);
}

export function getWatchLaterPending(): { videoId?: string } | null {
  return getStoredValue(PENDING_WATCH_LATER);
}

/** Whether the player was able to read the headers of media answers before. */
export function areHeadersReadable(): boolean {
  return getStoredValue<boolean>('zv-player-headers-readable') || false;
}

export function storeHeadersReadable(): void {
  setStoredValue('zv-player-headers-readable', true, THIRTY_DAYS);
}
