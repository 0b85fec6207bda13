import { getConfigValue } from '../page/config-registry';
import { isStellinRuntime } from '../page/user-agent';
import type { HeaderRecord } from './request-headers';
import { isSafeUrl } from './safe-urls';
import { sendXhr } from './xhr';

/** Called when a ping has ended, well or badly. */
export type PingCallback = (request?: XMLHttpRequest) => void;

/** Sends an address that counts something. Nobody waits for the answer. */
export function sendPing(url: string, onDone?: PingCallback, inFrame = false, headers?: HeaderRecord, body = ''): void {
  if (!url) return;
  if (inFrame && !isStellinRuntime()) sendFramePing(url);
  else if (body) sendXhr(url, onDone, 'POST', body, headers);
  else if (headers || getConfigValue('USE_NET_AJAX_FOR_PING_TRANSPORT', false))
    sendXhr(url, onDone, 'GET', '', headers);
  else sendImagePing(url, onDone);
}

/** What is sent offline is lost: runs the action at once, or when the browser is back. */
export function whenOnline(action: () => void): void {
  if (navigator.onLine === false) window.addEventListener('online', action, { once: true });
  else action();
}

export function sendPings(urls: readonly (string | undefined)[]): void {
  for (const url of urls) if (url) sendPing(url);
}

/** Prefers the transport that survives the page's end. */
export function sendBeaconPing(url: string, onDone?: PingCallback, body = ''): void {
  if (sendBeacon(url, body)) onDone?.();
  else sendPing(url, onDone, false, undefined, body);
}

/** Answers whether the browser has taken it. */
export function sendBeacon(url: string, body = ''): boolean {
  try {
    return Boolean(navigator.sendBeacon?.(url, body));
  } catch {
    // Some browsers refuse addresses by throwing.
    return false;
  }
}

/** The browser may drop an image that nobody holds before it has loaded. */
const pendingImages = /* @__PURE__ */ new Set<HTMLImageElement>();

export function sendImagePing(url: string, onDone?: PingCallback, referrerPolicy = ''): void {
  const image = new Image();
  if (referrerPolicy) image.referrerPolicy = referrerPolicy;
  pendingImages.add(image);
  image.onload = image.onerror = () => {
    if (pendingImages.delete(image)) onDone?.();
  };
  image.src = url;
}

/** Goes like an image, but survives the page's end wherever the browser can let it. */
export function sendLastPing(url: string): void {
  if ('keepalive' in Request.prototype) {
    fetch(url, { mode: 'no-cors', credentials: 'include', keepalive: true }).catch(() => {});
  } else {
    sendImagePing(url);
  }
}

/** The ping comes from a document of its own, as outside measurement companies ask for. */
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
