import { PromiseAjaxError, sendPromiseRequestWithRetry } from '../../base/net/promise-requests';
import type { RequestOptions } from '../../base/net/requests';
import { isSecureUrl } from '../../base/page/service-settings';
import { bytesToText } from '../untrusted-data';

const MAX_REDIRECTS = 5;
const MAX_URL_LENGTH = 2048;
/**
 * How many times a manifest is requested. The waits between the requests are 0.3, 1.2 and 9.6 s, so the last one ends
 * within a minute even if the server never answers.
 */
const ATTEMPTS = 4;
const FIRST_RETRY_DELAY_MS = 300;

type SendRequest = (url: string, options: RequestOptions) => Promise<XMLHttpRequest>;

export function sendManifestRequest(
  url: string,
  options: RequestOptions,
  attempts = ATTEMPTS,
): Promise<XMLHttpRequest> {
  const send: SendRequest = (target) => sendPromiseRequestWithRetry(target, options, attempts, FIRST_RETRY_DELAY_MS);
  return fetchFollowingRedirects(send, url, options);
}

/** Sends a request. If the body of the answer is just another address, requests that address instead. */
export async function fetchFollowingRedirects(
  send: SendRequest,
  url: string,
  options: RequestOptions,
): Promise<XMLHttpRequest> {
  let request = await send(url, options);
  for (let count = 0; ; count++) {
    const target = getRedirectUrl(request);
    if (!target) return request;
    if (count === MAX_REDIRECTS) throw new PromiseAjaxError('Too many redirects', 'net.badstatus', request);
    request = await send(target, options);
  }
}

/** Returns the address in the body of a finished request. Empty if the body is anything else. */
export function getRedirectUrl(request: XMLHttpRequest): string {
  const text = readBodyText(request);
  return text.length <= MAX_URL_LENGTH && isSecureUrl(text) ? text : '';
}

function readBodyText({ responseType, response }: XMLHttpRequest): string {
  if (responseType === '' || responseType === 'text') return response ?? '';
  const isShort = responseType === 'arraybuffer' && response?.byteLength <= MAX_URL_LENGTH;
  return isShort ? bytesToText(new Uint8Array(response)) : '';
}
