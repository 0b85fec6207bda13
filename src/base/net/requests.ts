import { clearGuardedTimeout, setGuardedTimeout, type TimerHandle } from '../timing/timers';
import type { QueryValues } from './query-strings';
import { buildRequestBody, buildRequestUrl } from './request-content';
import { buildRequestHeaders, type HeaderRecord } from './request-headers';
import { parseResponseBody, type ResponseFormat } from './response-bodies';
import { getXhrStatus, isOkXhrStatus, sendXhr } from './xhr';

/** Callbacks are written as methods, so that a caller's callback may name the type of the body that it expects. */
export interface RequestOptions {
  method?: string;
  format?: ResponseFormat;
  headers?: HeaderRecord;
  postBody?: string;
  /** Parameters sent as the body. */
  formParams?: QueryValues;
  /** "JSON": the body is JSON text instead of a query text. */
  formEncoding?: 'JSON';
  /** Parameters merged into the URL's query. */
  queryParams?: QueryValues;
  /** Puts the page's scheme, host and port before the URL. */
  absoluteUrl?: boolean;
  /** Never adds the anti-forgery token. */
  skipXsrf?: boolean;
  /** Turns markup fields of the response into trusted markup. */
  sanitizeHtml?: boolean;
  responseType?: XMLHttpRequestResponseType;
  withCredentials?: boolean;
  /** Milliseconds; counts only together with a time-out callback. */
  timeout?: number;
  /** Receiver of every callback. */
  context?: unknown;
  onSuccess?(request: XMLHttpRequest, body: unknown): void;
  onError?(request: XMLHttpRequest, body: unknown): void;
  onTimedOut?(request: XMLHttpRequest): void;
  onFetchSuccess?(body: unknown, response: Response): void;
  /** Without a response when the network failed. */
  onFetchError?(body: unknown, response?: Response): void;
  onFetchTimedOut?(): void;
  /** Called after the success or error callback, with the same arguments. */
  onComplete?(...args: unknown[]): void;
}

const isClientError = (status: number) => status >= 400 && status < 500;

/** Lets only the first of response and time-out through. */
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

/** Sends through the page's request object and answers it; undefined where the page can make none. */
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

/** Survives the page's end wherever the browser can let it. Nobody hears how it went. */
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
  fetch(requestUrl, { method, headers, body, credentials, keepalive: true }).catch(() => {});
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

/** Sends through the page's fetch function, which gets none of the headers of the page's configuration. */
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
