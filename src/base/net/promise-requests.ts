import { RetryTimer } from '../timing/retry-timer';
import { type RequestOptions, sendAjaxRequest } from './requests';
import { isOkXhrStatus } from './xhr';

export type AjaxErrorCode = 'net.badstatus' | 'net.unknown' | 'net.timeout' | 'net.retryexhausted';

export class PromiseAjaxError extends Error {
  override readonly name = 'PromiseAjaxError';

  constructor(
    message: string,
    readonly errorCode: AjaxErrorCode,
    readonly request?: XMLHttpRequest,
  ) {
    super(`${message}, errorCode=${errorCode}`);
  }
}

export class RequestCancelledError extends Error {
  override readonly name = 'RequestCancelledError';
}

export interface CancellablePromise<T> extends Promise<T> {
  /** Aborts the request. The promise then rejects with a `RequestCancelledError`. */
  cancel(): void;
}

const makeStatusError = (request: XMLHttpRequest) =>
  new PromiseAjaxError(`Request failed, status=${request.status}`, 'net.badstatus', request);

/** Resolves with the finished request. */
export function sendPromiseRequest(url: string, options: RequestOptions): CancellablePromise<XMLHttpRequest> {
  return makeCancellable((resolve, reject) => {
    const request = sendAjaxRequest(url, {
      ...options,
      onSuccess: resolve,
      onError: (failed) => {
        if (isOkXhrStatus(failed)) reject(new PromiseAjaxError('Unknown request error', 'net.unknown', failed));
        else reject(makeStatusError(failed));
      },
      onTimedOut: (late) => reject(new PromiseAjaxError('Request timed out', 'net.timeout', late)),
    });
    return () => request?.abort();
  });
}

/** Waits for the end of a request that was sent elsewhere. Also works if the request has already ended. */
export function awaitRequest(request: XMLHttpRequest): Promise<XMLHttpRequest> {
  return new Promise((resolve, reject) => {
    const settle = () => {
      if (isOkXhrStatus(request)) resolve(request);
      else reject(makeStatusError(request));
    };
    if (request.readyState === 4) settle();
    else request.addEventListener('loadend', settle);
  });
}

/**
 * Sends a request. After any failure except status 403, sends it again, until it was sent `attempts` times. The pauses
 * are 1, 4, 32 and 512 times `firstDelay`.
 */
export function sendPromiseRequestWithRetry(
  url: string,
  options: RequestOptions,
  attempts: number,
  firstDelay: number,
): CancellablePromise<XMLHttpRequest> {
  return makeCancellable((resolve, reject) => {
    let current: CancellablePromise<XMLHttpRequest>;
    let next = () => {};
    const timer = new RetryTimer(() => next());
    const send = (attempt: number, delay: number) => {
      current = sendPromiseRequest(url, options);
      current.then(resolve, (error: Error) => {
        if (error instanceof RequestCancelledError) return;
        const { request } = error as PromiseAjaxError;
        if (attempt >= attempts || request?.status === 403) {
          reject(new PromiseAjaxError('Request retried too many times', 'net.retryexhausted', request));
          return;
        }
        next = () => send(attempt + 1, delay * 2 ** (attempt + 1));
        timer.start(delay);
      });
    };
    send(1, firstDelay);
    return () => {
      timer.stop();
      current.cancel();
    };
  });
}

/** Returns a promise that can be cancelled. `start` begins the work, and returns a function that stops it. */
function makeCancellable<T>(
  start: (resolve: (value: T) => void, reject: (reason: Error) => void) => () => void,
): CancellablePromise<T> {
  let cancel = () => {};
  const promise = new Promise<T>((resolve, reject) => {
    const stop = start(resolve, reject);
    cancel = () => {
      reject(new RequestCancelledError('Request cancelled'));
      stop();
    };
  });
  return Object.assign(promise, { cancel });
}
