import { pageWindow } from '../page/page-globals';
import { getStoredValue, removeStoredValue, setStoredValue, THIRTY_DAYS } from './stored-values';

const PREFERRED_QUALITY = 'zv-player-quality';
const PENDING_WATCH_LATER = 'zv-player-watch-later-pending';

export function storeBandwidthEstimate(estimate: object): void {
  setStoredValue('zv-player-bandwidth', estimate, THIRTY_DAYS);
}

/** Matches all quality names in `../../media/quality-names`. */
const qualityPattern = /^(auto|tiny|light|small|medium|large|hd(720|1080|1440|2160|2880)|highres)$/;

/**
 * Returns the quality that the page presets for every playback. If there is none, returns the one in the address of the
 * player's frame, or undefined. An app's "default" is returned as "auto".
 */
export function getPresetQuality(): string | undefined {
  return getPageQuality() ?? getFrameQuality();
}

/**
 * Returns the quality that the page presets in a global variable. An element with this name as its id would also appear
 * as such a variable, so `readQuality` ignores anything but text.
 */
const getPageQuality = () => readQuality(pageWindow.presetting_video_quality);

/** Returns the quality in the address of the player's frame. Any site can write there, so unknown words are ignored. */
function getFrameQuality(): string | undefined {
  const { pathname, search } = location;
  return pathname.startsWith('/embed/') ? readQuality(/[?&]vq=([^&]*)/.exec(search)?.[1]) : undefined;
}

/**
 * Returns the quality's name, or undefined if the word is none. Pages write the names in any case, and "default" for
 * "auto".
 */
function readQuality(word: unknown): string | undefined {
  const name = typeof word === 'string' ? word.toLowerCase() : '';
  if (name === 'default') return 'auto';
  return qualityPattern.test(name) ? name : undefined;
}

/** Returns the preset quality. If there is none, returns the one that the viewer has chosen, or "auto". */
export function getPreferredQuality(): string {
  return getPresetQuality() ?? readQuality(getStoredValue(PREFERRED_QUALITY)) ?? 'auto';
}

/**
 * Stores the quality for later pages. If the page presets a quality, stores the preset one instead. If only the address
 * of the player's frame presets a quality, stores nothing, because that quality is only for this frame.
 */
export function storePreferredQuality(quality: string): void {
  if (!getPageQuality() && getFrameQuality()) return;
  setStoredValue(PREFERRED_QUALITY, getPresetQuality() ?? quality, THIRTY_DAYS);
}

/** Stores the preset quality for later pages, if there is one. Called once per player. */
export function storePresetQuality(): void {
  const preset = getPresetQuality();
  if (!preset) return;
  console.log(`Preset quality: ${preset}`, PREFERRED_QUALITY);
  storePreferredQuality(preset);
}

/**
 * Stores until after the sign-in which video the viewer wants to watch later. Without `request`, removes the stored
 * one.
 */
export function storeWatchLaterPending(request?: { videoId: string }): void {
  if (request) setStoredValue(PENDING_WATCH_LATER, request);
  else removeStoredValue(PENDING_WATCH_LATER);
}

export function getWatchLaterPending(): { videoId?: string } | null {
  return getStoredValue(PENDING_WATCH_LATER);
}

/** Whether the player has ever been able to read the headers of media answers. */
export function areHeadersReadable(): boolean {
  return getStoredValue<boolean>('zv-player-headers-readable') || false;
}

export function storeHeadersReadable(): void {
  setStoredValue('zv-player-headers-readable', true, THIRTY_DAYS);
}
