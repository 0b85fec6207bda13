import { wrapWithErrorLogging } from '../logging/error-log';
import { buildRequestHeaders, type HeaderRecord } from './request-headers';

const OK_STATUSES = [200, 201, 202, 203, 204, 205, 206, 304];

/** Returns the request's status, or -1 if it has none. */
export function getXhrStatus(request: XMLHttpRequest): number {
  return request && 'status' in request ? request.status : -1;
}

export function isOkXhrStatus(request: XMLHttpRequest): boolean {
  return OK_STATUSES.includes(getXhrStatus(request));
}

/**
 * Whether the server refuses the request for good. The statuses 408 (too slow) and 429 (too many requests) are
 * temporary: phones that share an address with many others get them, too.
 */
export function isRefusal(status: number): boolean {
  return status >= 400 && status < 500 && status !== 408 && status !== 429;
}

/** Returns a new request, or undefined if the page has no `XMLHttpRequest`. */
export function createXhr(): XMLHttpRequest | undefined {
  const request = typeof XMLHttpRequest === 'function' ? new XMLHttpRequest() : undefined;
  return request && 'open' in request ? request : undefined;
}

/** Sends a request. `onDone` runs when it has ended, successfully or not. */
export function sendXhr(
  url: string,
  onDone?: (request: XMLHttpRequest) => void,
  method = 'GET',
  body: XMLHttpRequestBodyInit = '',
  headers?: HeaderRecord,
  responseType?: XMLHttpRequestResponseType,
  withCredentials = false,
): XMLHttpRequest | undefined {
  const request = createXhr();
  if (!request) return undefined;
  if (onDone) {
    const handleChange = wrapWithErrorLogging(() => request.readyState === 4 && onDone(request));
    request.addEventListener('onloadend' in request ? 'loadend' : 'readystatechange', handleChange);
  }
  request.open(method, url, true);
  if (responseType) request.responseType = responseType;
  if (withCredentials) request.withCredentials = true;
  // Copies the headers before adding others: the caller may use `headers` again for a URL that must not get these.
  const allHeaders = buildRequestHeaders(url, { ...headers });
  if (method === 'POST' && !(body instanceof FormData) && !hasContentType(allHeaders)) {
    allHeaders['Content-Type'] = 'application/x-www-form-urlencoded';
  }
  for (const name of Object.keys(allHeaders)) request.setRequestHeader(name, allHeaders[name]);
  request.send(body);
  return request;
}

function hasContentType(headers: HeaderRecord): boolean {
  return Object.keys(headers).some((name) => name.toLowerCase() === 'content-type');
}
