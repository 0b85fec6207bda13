/*
 * Runs the request functions against a fake transport and fake timers, and checks bodies,
 * callbacks, time-outs and retries. A fake class replaces `XMLHttpRequest` before each test and
 * records its instances in a shared list when they are sent. A test starts a request, takes the
 * latest one from that list and answers it by hand, which fires `loadend`. The list is emptied
 * before each test, so that counts start at zero.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { setConfigValues } from '../page/config-registry';
import {
  type PromiseAjaxError,
  RequestCancelledError,
  sendPromiseRequest,
  sendPromiseRequestWithRetry,
} from './promise-requests';
import { buildRequestBody, buildRequestUrl } from './request-content';
import { sendAjaxRequest, sendFetchRequest, sendLastRequest, sendPostRequest } from './requests';

/** A request that ends when the test calls `answer`. */
class FakeRequest extends EventTarget {
  static sent: FakeRequest[] = [];
  onloadend = null;
  readyState = 1;
  status = 0;
  responseText = '';
  headers: Record<string, string> = {};
  body: unknown;
  responseXML: Document | null = null;
  open() {}
  setRequestHeader(name: string, value: string) {
    this.headers[name] = value;
  }
  getResponseHeader() {
    return 'application/json; charset=utf-8';
  }
  send(body: unknown) {
    this.body = body;
    FakeRequest.sent.push(this);
  }
  /**
   * Aborting fires `loadend` with status 0 before `abort` returns. Code that aborts must therefore
   * have settled its own result first, or it would report a failed request instead of a time-out
   * or a cancellation.
   */
  abort = vi.fn(() => this.answer(0));
  answer(status: number, text = '') {
    // The fields must be set before the event is dispatched, because listeners read the status and
    // the text at once.
    Object.assign(this, { readyState: 4, status, responseText: text });
    if (text.startsWith('<')) this.responseXML = new DOMParser().parseFromString(text, 'text/xml');
    this.dispatchEvent(new Event('loadend'));
  }
}

/**
 * Looks at the list anew at each call, so after a retry it returns the newer request.
 */
const lastRequest = () => FakeRequest.sent[FakeRequest.sent.length - 1];

beforeEach(() => {
  vi.useFakeTimers();
  FakeRequest.sent = [];
  vi.stubGlobal('XMLHttpRequest', FakeRequest);
  setConfigValues({ XSRF_FIELD_NAME: 'session_token', XSRF_TOKEN: 'T' });
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

describe('request bodies', () => {
  test.each([
    ['a form to the own host', '/p', {}, 'a=1&session_token=T'],
    ['another host', '//other.example/p', {}, 'a=1'],
    ['another host with credentials', '//other.example/p', { withCredentials: true }, 'a=1&session_token=T'],
    ['a body of another type', '/p', { headers: { 'Content-Type': 'application/json' } }, 'a=1'],
    ['a caller who refuses', '/p', { skipXsrf: true }, 'a=1'],
  ])('the anti-forgery token for %s', (_case, url, options, body) => {
    const formParams = { a: 1 };
    expect(buildRequestBody(url, { method: 'POST', formParams, ...options })).toBe(body);
    expect(formParams).toEqual({ a: 1 });
  });

  test('a ready body goes out as it is, and the token never gets into an address', () => {
    // `sendPostRequest` sets empty form parameters, so even this body passes through
    // `mergeQueryString`. No added key matches its only piece, so it comes out unchanged,
    // including the bare "%".
    sendPostRequest('/p', { postBody: '{"q":"a=b%"}', skipXsrf: true });
    expect(lastRequest().body).toBe('{"q":"a=b%"}');
    expect(buildRequestUrl('/p', { queryParams: { session_token: 'T', b: 2 } })).toBe('/p?b=2');
  });
});

describe('sendAjaxRequest', () => {
  // Bodies are read for good statuses and for 400 to 499, which is why 404 delivers `{ a: 1 }` but
  // 500 only `{}`. Status 204 succeeds without a body, whereas unreadable JSON turns a 200 into an
  // error. XML succeeds only if its return code is 0.
  test.each([
    ['JSON', 200, '{"a":1}', 'success', { a: 1 }],
    ['JSON', 200, 'no json', 'error', {}],
    ['JSON', 204, '', 'success', {}],
    ['JSON', 404, '{"a":1}', 'error', { a: 1 }],
    ['JSON', 500, '{"a":1}', 'error', {}],
    ['JSON', 0, '', 'error', {}],
    ['RAW', 200, '', 'success', {}],
    ['XML', 200, '<root><return_code>0</return_code></root>', 'success', { return_code: '0' }],
    ['XML', 200, '<root><return_code>1</return_code></root>', 'error', { return_code: '1' }],
  ] as const)('%s answer with status %i and text %j', (format, status, text, outcome, body) => {
    const calls: unknown[] = [];
    sendAjaxRequest('/p', {
      format,
      onSuccess: (_request, answer) => calls.push('success', answer),
      onError: (_request, answer) => calls.push('error', answer),
      onComplete: () => calls.push('complete'),
    });
    lastRequest().answer(status, text);
    // The flat list also proves the order: one outcome with its body, then the completion.
    expect(calls).toEqual([outcome, body, 'complete']);
  });

  test('after a time-out nothing else is reported', () => {
    const onTimedOut = vi.fn();
    sendAjaxRequest('/p', {
      timeout: 500,
      onTimedOut,
      onError: () => expect.unreachable(),
      onComplete: () => expect.unreachable(),
    });
    vi.advanceTimersByTime(500);
    // The time-out has already closed the gate, so neither the `loadend` from the abort nor this
    // late answer reaches a callback.
    lastRequest().answer(200, '{"a":1}');
    expect(lastRequest().abort).toHaveBeenCalled();
    expect(onTimedOut).toHaveBeenCalledTimes(1);
  });
});

/**
 * Chromium before version 81 can't let a request with headers to another site outlive the page. It refuses such a
 * request at once.
 */
describe('a last request with headers', () => {
  const refuse = () => Promise.reject(new TypeError('Failed to fetch'));
  const fail = async () => {
    // The delay makes the difference to `refuse`. `sendLastRequest` races the request against
    // `undefined`, which wins before a millisecond has passed, so this later failure doesn't cause
    // a second request.
    await new Promise((resolve) => setTimeout(resolve, 1));
    return refuse();
  };

  test.each([
    { outcome: 'refused', answer: refuse, type: 'click', sent: ['who'], beacons: 0 },
    { outcome: 'refused as the page ends', answer: refuse, type: 'pagehide', sent: [], beacons: 1 },
    { outcome: 'lost on the way', answer: fail, type: 'click', sent: [], beacons: 0 },
  ])('that is $outcome goes out once at most', async ({ answer, type, sent, beacons }) => {
    vi.stubGlobal('fetch', answer);
    const sendBeacon = vi.spyOn(navigator, 'sendBeacon').mockReturnValue(true);
    const options = { method: 'POST', headers: { 'X-Id': 'who' }, postBody: 'a=1' };
    // The call must happen inside a listener, because `window.event` is set only while an event is
    // being handled, and its type tells whether the page is ending.
    window.addEventListener(type, () => sendLastRequest('https://other.example/p', options), { once: true });
    window.dispatchEvent(new Event(type));
    // The asynchronous variant also lets promise callbacks run, which the fallback after a refusal
    // depends on.
    await vi.advanceTimersByTimeAsync(10);
    expect(FakeRequest.sent.map(({ headers }) => headers['X-Id'])).toEqual(sent);
    expect(sendBeacon).toHaveBeenCalledTimes(beacons);
    // Removes the spy on `sendBeacon`, which `unstubAllGlobals` wouldn't do.
    vi.restoreAllMocks();
  });
});

describe('sendFetchRequest', () => {
  test.each([
    [() => Promise.resolve(new Response('{"a":1}')), 'success', { a: 1 }],
    [() => Promise.resolve(new Response('{"a":1}', { status: 404 })), 'error', { a: 1 }],
    [() => Promise.reject(new TypeError('Failed to fetch')), 'error', {}],
  ])('%o', async (fetch, outcome, body) => {
    vi.stubGlobal('fetch', fetch);
    const result = await new Promise((resolve) => {
      sendFetchRequest('/p', {
        onFetchSuccess: (answer) => resolve(['success', answer]),
        onFetchError: (answer) => resolve(['error', answer]),
        timeout: 1000,
        onFetchTimedOut: () => expect.unreachable(),
      });
    });
    // Moves the clock to the time-out after the answer has arrived. The timer must have been
    // cleared by then, or the time-out callback would fail the test.
    vi.advanceTimersByTime(1000);
    expect(result).toEqual([outcome, body]);
  });
});

describe('promise requests', () => {
  test('retries wait d and 4d, then give up', async () => {
    // The handler is attached at once, so the later rejection is never unhandled, and `failed`
    // resolves with the error itself.
    const failed = sendPromiseRequestWithRetry('/p', {}, 3, 100).catch((error: PromiseAjaxError) => error);
    // The first failure waits 100 ms and sets the next pause to 100 * 2 ** 2 = 400 ms. The second
    // failure waits these 400 ms. The third reaches the limit of 3 attempts and rejects.
    for (const [wait, count] of [
      [100, 2],
      [400, 3],
    ]) {
      lastRequest().answer(500);
      // Stops one millisecond before the pause ends to show that nothing is sent early. The retry
      // timer starts in a promise callback, so the clock must be advanced asynchronously.
      await vi.advanceTimersByTimeAsync(wait - 1);
      expect(FakeRequest.sent).toHaveLength(count - 1);
      await vi.advanceTimersByTimeAsync(1);
      expect(FakeRequest.sent).toHaveLength(count);
    }
    lastRequest().answer(500);
    expect(await failed).toMatchObject({ errorCode: 'net.retryexhausted', request: lastRequest() });
  });

  test('status 403 ends the retries at once', async () => {
    const failed = sendPromiseRequestWithRetry('/p', {}, 3, 100).catch((error: PromiseAjaxError) => error);
    lastRequest().answer(403);
    // The code is the same as after the last attempt, although only one request was sent.
    expect(await failed).toMatchObject({ errorCode: 'net.retryexhausted' });
  });

  test('cancelling aborts and sends nothing more', async () => {
    const promise = sendPromiseRequestWithRetry('/p', {}, 3, 100);
    promise.cancel();
    // Cancelling rejects before it aborts, so the failure that the abort causes comes too late to
    // change the reason.
    await expect(promise).rejects.toBeInstanceOf(RequestCancelledError);
    // Far longer than the first pause of 100 ms, so a retry that was still planned would show up
    // in the count.
    await vi.advanceTimersByTimeAsync(10000);
    expect(FakeRequest.sent).toHaveLength(1);
    expect(lastRequest().abort).toHaveBeenCalled();
  });

  test('a bad status is told in the message', async () => {
    const promise = sendPromiseRequest('/p', {});
    lastRequest().answer(404);
    await expect(promise).rejects.toThrow('Request failed, status=404, errorCode=net.badstatus');
  });
});
