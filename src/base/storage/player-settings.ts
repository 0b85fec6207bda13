import { pageWindow } from '../page/page-globals';
import { getStoredValue, removeStoredValue, setStoredValue, THIRTY_DAYS } from './stored-values';

const PREFERRED_QUALITY = 'zv-player-quality';
const PENDING_WATCH_LATER = 'zv-player-watch-later-pending';

export function storeBandwidthEstimate(estimate: object): void {
  setStoredValue('zv-player-bandwidth', estimate, THIRTY_DAYS);
}

/**
 * Returns the quality that the page presets for every playback, or else the one in the address of the player's frame.
 * Undefined if there is none. Apps write "default" instead of "auto".
 */
export function getPresetQuality(): string | undefined {
  const quality: string | undefined = pageWindow.presetting_video_quality ?? getFrameQuality();
  return quality === 'default' ? 'auto' : quality || undefined;
}

/** Returns the quality in the address of the player's frame. Any site can write there, so unknown words are ignored. */
function getFrameQuality(): string | undefined {
  const { pathname, search } = location;
  const [, quality] = /[?&]vq=(auto|default|tiny|small|medium|large|hd\d+|highres)(?=&|$)/.exec(search) ?? [];
  return pathname.startsWith('/embed/') ? quality : undefined;
}

/** Returns the preset quality, or else the one that the viewer has chosen. */
export function getPreferredQuality(): string {
  return getPresetQuality() ?? (getStoredValue<string>(PREFERRED_QUALITY) || 'auto');
}

/**
 * Stores the quality for later pages, or instead the one that the page presets. If the address of the player's frame
 * presets one, nothing is stored: it is only for this frame.
 */
export function storePreferredQuality(quality: string): void {
  if (pageWindow.presetting_video_quality === undefined && getFrameQuality()) return;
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
