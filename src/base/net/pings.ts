import { getConfigValue } from '../page/config-registry';
import { isStellinRuntime } from '../page/user-agent';
import { hashString } from '../values/string-hash';
import type { HeaderRecord } from './request-headers';
import { isSafeUrl } from './safe-urls';
import { sendXhr } from './xhr';

/** Called when a ping has ended, successfully or not. */
export type PingCallback = (request?: XMLHttpRequest) => void;

/** Requests an address by which a server counts something. The answer is ignored. */
export function sendPing(url: string, onDone?: PingCallback, inFrame = false, headers?: HeaderRecord, body = ''): void {
  if (!url) return;
  if (inFrame && !isStellinRuntime()) sendFramePing(url);
  else if (body) sendXhr(url, onDone, 'POST', body, headers);
  else if (headers || getConfigValue('USE_NET_AJAX_FOR_PING_TRANSPORT', false))
    sendXhr(url, onDone, 'GET', '', headers);
  else sendImagePing(url, onDone);
}

/** Runs the action at once. If the browser is offline, runs it as soon as it is online again. */
export function whenOnline(action: () => void): void {
  if (navigator.onLine === false) window.addEventListener('online', action, { once: true });
  else action();
}

export function sendPings(urls: readonly (string | undefined)[]): void {
  for (const url of urls) if (url) sendPing(url);
}

/**
 * Sends the ping as a beacon, which arrives even if the page ends now. If the browser refuses it, sends a usual ping.
 */
export function sendBeaconPing(url: string, onDone?: PingCallback, body = ''): void {
  if (sendBeacon(url, body)) onDone?.();
  else sendPing(url, onDone, false, undefined, body);
}

/** Returns whether the browser has accepted the beacon. */
export function sendBeacon(url: string, body = ''): boolean {
  try {
    return Boolean(navigator.sendBeacon?.(url, body));
  } catch {
    // Some browsers throw, instead of returning false, if they refuse an address.
    return false;
  }
}

/**
 * Images that are still loading. This set keeps them in memory, because browsers may drop an unused image before it has
 * loaded.
 */
const pendingImages = /* @__PURE__ */ new Set<HTMLImageElement>();

/**
 * Hashes of the addresses whose image has loaded in this page. Browsers don't request such an image again, whatever its
 * server says about caching.
 */
const loadedImages = /* @__PURE__ */ new Set<number>();

/** With these settings, `fetch` sends the same cookies as an image, and the request survives the end of the page. */
const pingSettings = { mode: 'no-cors', credentials: 'include', keepalive: true } as const;

export function sendImagePing(url: string, onDone?: PingCallback, referrerPolicy: ReferrerPolicy = ''): void {
  const hash = hashString(url);
  const loadImage = () => {
    const image = new Image();
    if (referrerPolicy) image.referrerPolicy = referrerPolicy;
    pendingImages.add(image);
    const end = () => {
      if (pendingImages.delete(image)) onDone?.();
    };
    image.onerror = end;
    image.onload = () => {
      loadedImages.add(hash);
      end();
    };
    image.src = url;
  };
  if (!loadedImages.has(hash) || typeof fetch !== 'function') loadImage();
  // The page's content policy may refuse `fetch` where it allows images.
  else fetch(url, { ...pingSettings, cache: 'no-store', referrerPolicy }).then(() => onDone?.(), loadImage);
}

/** Like `sendImagePing`, but in most browsers the ping also arrives if the page ends now. */
export function sendLastPing(url: string): void {
  if ('keepalive' in Request.prototype) {
    fetch(url, pingSettings).catch(() => {});
  } else {
    sendImagePing(url);
  }
}

/** Sends the ping from a hidden frame, as measurement companies require. */
function sendFramePing(url: string): void {
  if (!isSafeUrl(url)) return;
  const frame = document.createElement('iframe');
  frame.style.display = 'none';
  frame.onload = () => {
    const frameDocument = frame.contentDocument!;
    const image = frameDocument.createElement('img');
    image.onload = image.onerror = () => frame.remove();
    image.src = url;
    frameDocument.body.appendChild(image);
  };
  document.body.appendChild(frame);
}
