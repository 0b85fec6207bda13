import { getStoredValue, removeStoredValue, setStoredValue } from './stored-values';

const THIRTY_DAYS = 2_592_000;

export function storeBandwidthEstimate(estimate: object): void {
  setStoredValue('zv-player-bandwidth', estimate, THIRTY_DAYS);
}

/** The page's preset quality where it has one. */
export function getPreferredQuality(): string {
  return getStoredValue<string>('zv-player-quality') || 'auto';
}

/** Remembers a watch-later request until the viewer has signed in; without a value it forgets it. */
export function storeWatchLaterPending(request?: { videoId: string }): void {
  if (request) setStoredValue('zv-player-watch-later-pending', request);
  else removeStoredValue('zv-player-watch-later-pending');
}

/** Whether the headers of media responses have proved readable. */
export function areHeadersReadable(): boolean {
  return getStoredValue<boolean>('zv-player-headers-readable') || false;
}
