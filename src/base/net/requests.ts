import { getBrisaMajorVersion } from '../page/user-agent';
import { clearGuardedTimeout, setGuardedTimeout, type TimerHandle } from '../timing/timers';
import { sendBeacon, sendLastPing } from './pings';
import type { QueryValues } from './query-strings';
import { buildRequestBody, buildRequestUrl } from './request-content';
import { buildRequestHeaders, type HeaderRecord, isSameOriginUrl } from './request-headers';
import { parseResponseBody, type ResponseFormat } from './response-bodies';
import { getXhrStatus, isOkXhrStatus, sendXhr } from './xhr';

/**
 * What to send, and what to do with the answer. The callbacks are declared as methods, so that callers may declare a
 * more specific type for `body`.
 */
export interface RequestOptions {
  method?: string;
  format?: ResponseFormat;
  headers?: HeaderRecord;
  postBody?: string;
  /** Parameters that are sent as the body. */
  formParams?: QueryValues;
  /** "JSON" sends the body as JSON text instead of a query text. */
  formEncoding?: 'JSON';
  /** Parameters that are added to the URL's query. */
  queryParams?: QueryValues;
  /** Whether the page's scheme, host and port are put before the URL. */
  absoluteUrl?: boolean;
  /** Whether the anti-forgery token is left out. */
  skipXsrf?: boolean;
  /** Whether the answer's HTML fields are turned into `TrustedMarkup`. */
  sanitizeHtml?: boolean;
  responseType?: XMLHttpRequestResponseType;
  withCredentials?: boolean;
  /** Milliseconds until the request counts as failed. Has no effect without a time-out callback. */
  timeout?: number;
  /** The value of `this` in all callbacks. */
  context?: unknown;
  onSuccess?(request: XMLHttpRequest, body: unknown): void;
  onError?(request: XMLHttpRequest, body: unknown): void;
  onTimedOut?(request: XMLHttpRequest): void;
  onFetchSuccess?(body: unknown, response: Response): void;
  /** Called after a failure. If the network failed, `response` is undefined. */
  onFetchError?(body: unknown, response?: Response): void;
  onFetchTimedOut?(): void;
  /** Called after the success or error callback, with the same arguments. */
  onComplete?(...args: unknown[]): void;
}

/** The first Chromium that accepts `keepalive` for a request with headers for another site. */
const KEEPALIVE_VERSION = 81;

const isClientError = (status: number) => status >= 400 && status < 500;

/** Lets only one of two events pass: the answer or the time-out, whichever comes first. */
class ResponseGate {
  private isOver = false;
  private timer: TimerHandle | undefined;

  startTimeout(delay: number | undefined, onTimedOut: () => void): void {
    if (!delay || delay < 0) return;
    this.timer = setGuardedTimeout(() => {
      if (this.pass()) onTimedOut();
    }, delay);
  }

  pass(): boolean {
    if (this.isOver) return false;
    this.isOver = true;
    clearGuardedTimeout(this.timer);
    return true;
  }
}

/** Sends an `XMLHttpRequest` and returns it. Undefined if the page can't create one. */
export function sendAjaxRequest(url: string, options: RequestOptions): XMLHttpRequest | undefined {
  const requestUrl = buildRequestUrl(url, options);
  const gate = new ResponseGate();
  const request = sendXhr(
    requestUrl,
    (ended) => {
      if (gate.pass()) deliverResponse(ended, options);
    },
    options.method,
    buildRequestBody(requestUrl, options),
    options.headers,
    options.responseType,
    options.withCredentials,
  );
  if (request && options.onTimedOut) {
    gate.startTimeout(options.timeout, () => {
      request.abort();
      options.onTimedOut?.call(options.context ?? window, request);
    });
  }
  return request;
}

/** Sends a request that arrives in most browsers even if the page ends now. The callbacks may never be called. */
export function sendLastRequest(url: string, options: RequestOptions): void {
  if (!('keepalive' in Request.prototype)) {
    sendAjaxRequest(url, options);
    return;
  }
  const { method = 'GET', withCredentials } = options;
  const requestUrl = buildRequestUrl(url, options);
  const headers = buildRequestHeaders(requestUrl, { ...options.headers });
  if (method === 'POST') headers['Content-Type'] ??= 'application/x-www-form-urlencoded';
  const body = buildRequestBody(requestUrl, options) || undefined;
  const credentials = withCredentials ? 'include' : 'same-origin';
  const isPageEnding = window.event?.type === 'pagehide';
  const sendWithoutKeepalive = () => {
    if (!isPageEnding) sendAjaxRequest(url, options);
    // The page is ending. Sends the request without the headers: for these, browsers would first ask the server (a
    // preflight), and the page's end would cancel that.
    else if (method === 'POST') sendBeacon(requestUrl, body);
    else sendLastPing(requestUrl);
  };
  // Old Chromium would refuse the request. While a frame is being removed, nothing could react to that, because no more
  // promise callbacks run. So the request is sent in another way from the start.
  if (isPageEnding && getBrisaMajorVersion() < KEEPALIVE_VERSION && !isSameOriginUrl(requestUrl)) {
    sendWithoutKeepalive();
    return;
  }
  const request = fetch(requestUrl, { method, headers, body, credentials, keepalive: true });
  // Sends the request in another way if the browser refuses it, which old Chromium does at once. A request that fails
  // later isn't sent again, because it may have arrived.
  Promise.race([request, undefined]).catch(sendWithoutKeepalive);
}

function deliverResponse(request: XMLHttpRequest, options: RequestOptions): void {
  const format = options.format ?? 'JSON';
  const isOk = isOkXhrStatus(request);
  const isReadable = isOk || isClientError(getXhrStatus(request));
  const body = isReadable ? parseResponseBody(format, request, options.sanitizeHtml) : undefined;
  const callback = isOk && isExpectedBody(format, request, body) ? options.onSuccess : options.onError;
  const context = options.context ?? window;
  callback?.call(context, request, body || {});
  options.onComplete?.call(context, request, body || {});
}

function isExpectedBody(format: ResponseFormat, request: XMLHttpRequest, body: unknown): boolean {
  if (format === 'RAW' || request.status === 204) return true;
  if (format === 'XML')
    return Number.parseInt((body as Record<string, string> | undefined)?.return_code ?? '', 10) === 0;
  return Boolean(body);
}

export function sendPostRequest(url: string, options: RequestOptions): XMLHttpRequest | undefined {
  return sendAjaxRequest(url, { ...options, method: 'POST', formParams: options.formParams ?? {} });
}

/** Sends a request by `fetch`, without the headers that the service expects from its own pages. */
export function sendFetchRequest(url: string, options: RequestOptions): void {
  if (typeof fetch !== 'function' || options.format === 'XML') {
    sendAjaxRequest(url, options);
    return;
  }
  const requestUrl = buildRequestUrl(url, options);
  const gate = new ResponseGate();
  fetch(requestUrl, {
    method: options.method ?? 'GET',
    credentials: options.withCredentials ? 'include' : 'same-origin',
    headers: options.headers,
    body: buildRequestBody(requestUrl, options) || undefined,
  }).then(
    (response) => {
      if (gate.pass()) deliverFetchResponse(response, options);
    },
    () => {
      if (gate.pass()) finishFetch(options.onFetchError, options, {});
    },
  );
  if (options.onFetchTimedOut) {
    gate.startTimeout(options.timeout, () => options.onFetchTimedOut?.call(options.context ?? window));
  }
}

async function deliverFetchResponse(response: Response, options: RequestOptions): Promise<void> {
  const isJson = (options.format ?? 'JSON') === 'JSON' && (response.ok || isClientError(response.status));
  const body = isJson ? await response.json().catch(() => undefined) : undefined;
  finishFetch(response.ok ? options.onFetchSuccess : options.onFetchError, options, body || {}, response);
}

function finishFetch(
  callback: ((body: unknown, response: Response) => void) | undefined,
  { context = window, onComplete }: RequestOptions,
  ...args: [body: unknown, response?: Response]
): void {
  callback?.apply(context, args as [unknown, Response]);
  onComplete?.apply(context, args);
}
