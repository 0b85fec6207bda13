import { pageWindow } from '../page/page-globals';
import { getStoredValue, removeStoredValue, setStoredValue, THIRTY_DAYS } from './stored-values';

const PREFERRED_QUALITY = 'zv-player-quality';
const PENDING_WATCH_LATER = 'zv-player-watch-later-pending';

export function storeBandwidthEstimate(estimate: object): void {
  setStoredValue('zv-player-bandwidth', estimate, THIRTY_DAYS);
}

/**
 * The quality that the page presets for every playback; undefined in a page without one. Where the page itself doesn't say
 * it, the address of the player's frame does. Apps say "default" for "auto".
 */
export function getPresetQuality(): string | undefined {
  const quality: string | undefined = pageWindow.presetting_video_quality ?? getFrameQuality();
  return quality === 'default' ? 'auto' : quality || undefined;
}

/** Any site writes this: unknown words count as none. */
function getFrameQuality(): string | undefined {
  const { pathname, search } = location;
  const [, quality] = /[?&]vq=(auto|default|tiny|small|medium|large|hd\d+|highres)(?=&|$)/.exec(search) ?? [];
  return pathname.startsWith('/embed/') ? quality : undefined;
}

/** The preset quality counts as the viewer's own choice. */
export function getPreferredQuality(): string {
  return getPresetQuality() ?? (getStoredValue<string>(PREFERRED_QUALITY) || 'auto');
}

/** A preset quality replaces whatever was chosen, for later pages, too. That of a frame's address is for this frame alone. */
export function storePreferredQuality(quality: string): void {
  if (pageWindow.presetting_video_quality === undefined && getFrameQuality()) return;
  setStoredValue(PREFERRED_QUALITY, getPresetQuality() ?? quality, THIRTY_DAYS);
}

/** Once per player. */
export function storePresetQuality(): void {
  const preset = getPresetQuality();
  if (!preset) return;
  console.log(`Preset quality: ${preset}`, PREFERRED_QUALITY);
  storePreferredQuality(preset);
}

/** Remembers a watch-later request until the viewer has signed in; without a value it forgets it. */
export function storeWatchLaterPending(request?: { videoId: string }): void {
  if (request) setStoredValue(PENDING_WATCH_LATER, request);
  else removeStoredValue(PENDING_WATCH_LATER);
}

export function getWatchLaterPending(): { videoId?: string } | null {
  return getStoredValue(PENDING_WATCH_LATER);
}

/** Whether the headers of media responses have proved readable. */
export function areHeadersReadable(): boolean {
  return getStoredValue<boolean>('zv-player-headers-readable') || false;
}

export function storeHeadersReadable(): void {
  setStoredValue('zv-player-headers-readable', true, THIRTY_DAYS);
}
