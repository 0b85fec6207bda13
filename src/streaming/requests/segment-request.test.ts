/*
 * Drives requests through their states with fake servers and a fake clock, and checks what the
 * outcome leaves behind in the request, its stream and the host statistics. Most tests start a
 * request, pick its transfer with lastXhr, and then answer it or let time pass in silence. Sending
 * a request again creates another fake, so lastXhr must be called anew after start. One test
 * replaces fetch instead, for data that is read while it arrives.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { type EarlyPicture, setEarlyPicture } from '../../media/early-picture';
import { MediaUrl } from '../../media/media-url';
import { bytes } from '../../media/test-bytes';
import { LoaderPolicy } from '../loader-policy';
import { makeFileStream, makeLiveStream, makeRequest } from '../test-streams';
import { HostStatsMap } from './host-stats';
import { RequestState } from './segment-request';

/** A request that is answered when the test calls `answer`. */
class FakeXhr {
  static sent: FakeXhr[] = [];
  url = '';
  readyState = 0;
  status = 0;
  response: ArrayBuffer | null = null;
  headers: Record<string, string> = {};
  onload = () => {};
  onreadystatechange = () => {};
  onerror = () => {};
  onprogress = (_: Partial<ProgressEvent>) => {};
  abort = vi.fn();
  open(_: string, url: string) {
    this.url = url;
  }
  send() {
    FakeXhr.sent.push(this);
  }
  getResponseHeader(name: string) {
    return this.headers[name] ?? null;
  }
  progress(loaded: number) {
    // Progress with a status from 400 on would be ignored, so the status must be set before the
    // handler runs.
    this.status = 206;
    this.onprogress({ timeStamp: 5, loaded });
  }
  answer(status: number, body: number | string, contentType = 'video/mp4') {
    const data = typeof body === 'string' ? bytes(body) : new Uint8Array(body);
    this.headers['content-type'] = contentType;
    // The request judges the answer within this call, so all fields must be filled before a
    // handler runs. Status 0 stands for a failed connection.
    Object.assign(this, { readyState: 4, status, response: data.buffer });
    if (status) this.onload();
    else this.onerror();
  }
}

const HOST = 'r1.zuviovideo.com';
const lastXhr = () => FakeXhr.sent[FakeXhr.sent.length - 1];
const hosts = () => new HostStatsMap();

/** Starts a request for one whole segment of 1000 bytes. */
function startRequest(policy = new LoaderPolicy(), hostStats = hosts()) {
  const file = makeFileStream();
  // Time 5 falls into segment 1, which fills bytes 1180 to 2179.
  const marker = file.getRequestForTime(5).fragments[0];
  const request = makeRequest(file.getContinuationRequest(marker, 1000), policy, hostStats);
  const states: number[] = [];
  // Must be set before the start, which reports the Sent state at once.
  request.setStateCallback(({ state }) => states.push(state));
  request.start(2.5);
  return { file, request, states, host: hostStats.getHostStats(HOST) };
}

beforeEach(() => {
  vi.useFakeTimers();
  FakeXhr.sent = [];
  vi.stubGlobal('XMLHttpRequest', FakeXhr);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

describe('SegmentRequest', () => {
  test('fetches its range and cuts it at the segments', () => {
    const { request, states, file } = startRequest();
    // Starts at 1 so that the reset to 0 after a success can be seen.
    file.urlFallback.failureCount = 1;
    const query = new URL(lastXhr().url).searchParams;
    expect([query.get('range'), query.get('rbuf')]).toEqual(['1180-2179', '2500']);
    lastXhr().answer(206, 1000);
    expect([states, file.urlFallback.failureCount]).toEqual([[RequestState.Sent, RequestState.Complete], 0]);
    const [{ info }] = request.slicer!.slices;
    expect(info).toMatchObject({ sequenceNumber: 1, length: 1000, endsSegment: true });
  });

  test.each([
    ['a refusal', 404, 50, 'net.badstatus', { errors: 1, timeouts: 0 }, 1],
    ['no content', 204, 0, 'net.nocontent', { errors: 1, timeouts: 0 }, 1],
    ['no connection', 0, 0, 'net.connect', { errors: 0, timeouts: 1 }, 1],
    ['a success without a body', 200, 0, 'net.connect', { errors: 0, timeouts: 1 }, 1],
    ['a body cut short', 206, 900, 'net.closed', { errors: 1, timeouts: 0 }, 1],
    ['a text that is no trusted address', 200, 'https://evil.example/videoplayback', 'net.closed', { errors: 1 }, 1],
  ])('%s ends it with an error code', (_, status, body, errorCode, counters, failures) => {
    const { request, host, file } = startRequest();
    // As plain text, the address in the last row is tried as a redirect. Its host isn't trusted,
    // so it counts as 34 bytes of media where 1000 were requested, and ends as a body cut short.
    lastXhr().answer(status, body, 'text/plain');
    expect([request.state, request.errorCode]).toEqual([RequestState.Failed, errorCode]);
    // The codes net.timeout and net.connect count as timeouts of the host, the other ones as
    // errors.
    expect(host).toMatchObject(counters);
    expect([file.urlFallback.failureCount, request.isHostHealthy()]).toEqual([failures, true]);
  });

  test.each([
    [206, 600, 1780],
    // If the file ended here, its last segment would be empty, so the player ignores this end.
    [416, 20, Number.POSITIVE_INFINITY],
  ])(
    'an answer with status %i and %i bytes tells that a file without a known end has it at %i',
    (status, bytes, end) => {
      const { file } = startRequest();
      file.index.count = 2;
      file.index.cap(Number.POSITIVE_INFINITY, 100);
      Reflect.set(file, 'isEndOpen', true);
      // The requested range starts at 1180, so 600 bytes of video put the end at 1180 + 600 =
      // 1780. Status 416 gives 1180 + 0 instead, whatever the length of its body.
      lastXhr().answer(status, bytes);
      expect([file.index.getEndOffset(), file.index.getEndTime()]).toEqual([end, 10]);
    },
  );

  test('a trusted address as the body sends it on; servers that go round in circles end it', () => {
    const { request, file } = startRequest();
    const target = (host: string) => `https://${host}.zuviovideo.com/videoplayback?id=1&range=1180-2179`;
    const firstNumber = request.requestNumber;
    lastXhr().answer(200, target('r7'), 'text/plain');
    // The address was never cut as media. Without a slicer, the next start asks for the whole
    // range again.
    expect([request.state, request.slicer]).toEqual([RequestState.Redirected, null]);
    expect(file.urlFallback.primary.toUrlString()).toBe('https://r7.zuviovideo.com/videoplayback?id=1');

    // A negative value leaves out rbuf, so the address ends with rn.
    request.start(-1);
    expect(lastXhr().url).toMatch(/^https:\/\/r7\..*range=1180-2179&rn=\d+$/);
    expect(request.requestNumber).toBe(firstNumber + 1);
    // One redirect was followed above. Rounds 0 to 3 raise the count to 5, which is still allowed;
    // round 4 makes it 6, and the request fails.
    for (let i = 0; i < 6 && !request.errorCode; i++) {
      lastXhr().answer(200, target(`r${i % 2}`), 'text/plain');
      if (!request.errorCode) request.start(-1);
    }
    expect(request.errorCode).toBe('net.connect');
  });

  test('once the other host has answered a request of the page, later ones go there', async () => {
    const file = makeFileStream(false);
    const [info] = file.getHeaderRequests(100);
    // This promise never settles, so the early request stays without an answer.
    const early = { sentTime: Date.now(), response: new Promise<Response>(() => {}) };
    const answers = new Map([[`https://${HOST}/videoplayback?signature=a&range=${info.range}`, early]]);
    setEarlyPicture({ answers } as unknown as EarlyPicture);
    const asked: string[] = [];
    vi.stubGlobal('fetch', async (url: string) => {
      const { host } = new URL(url);
      asked.push(host);
      // The first host refuses, so the request can only complete with data from the other one.
      return host === HOST ? new Response('', { status: 403 }) : new Response(new Uint8Array(info.range!.length));
    });
    const stats = hosts();
    const request = makeRequest(info, new LoaderPolicy(), stats);
    // Must be set before the start, which chooses the transport by it.
    request.isAwaited = true;
    request.start(0);
    // The async form also lets promises settle between timers, as the answers of fetch require.
    await vi.advanceTimersByTimeAsync(1100);
    setEarlyPicture(undefined);
    expect([request.state, asked]).toEqual([RequestState.Complete, [HOST, request.getRequestHost()]]);
    const next = makeRequest(file.getHeaderRequests(0)[0], new LoaderPolicy(), stats);
    // This request shares the statistics, in which the switch has added a timeout to the first
    // host and the completion a success to the other.
    next.start(0);
    expect(next.getRequestHost()).toBe(request.getRequestHost());
  });

  test('a live segment that is not made yet is asked for again soon, and nobody is to blame', () => {
    const live = makeLiveStream();
    const request = makeRequest(live.buildSegmentRequest(7), new LoaderPolicy());
    request.start(0);
    lastXhr().answer(204, 0);
    // For a file, status 204 counts as a failure. Here there is a time to wait for, so only the
    // time of the next attempt is set.
    expect([request.isTooEarly, live.urlFallback.failureCount, live.urlFallback.isBackoffOver()]).toEqual([
      true,
      0,
      false,
    ]);
    vi.advanceTimersByTime(500);
    expect(live.urlFallback.isBackoffOver()).toBe(true);
  });

  test('an untrusted address is never fetched and not tried again', () => {
    const file = makeFileStream();
    file.urlFallback.primary = new MediaUrl('https://evil.example/videoplayback');
    const request = makeRequest(file.getHeaderRequests(0)[0], new LoaderPolicy());
    request.start(0);
    // The request fails in a later task, not within the start, so the timers must run first.
    vi.runAllTimers();
    expect([request.state, request.errorCode]).toEqual([RequestState.Failed, 'net.ssl']);
    expect([request.isHostHealthy(), FakeXhr.sent.length]).toEqual([false, 0]);
  });

  test('without any answer it times out soon after the first bytes were due', () => {
    const { request, host } = startRequest();
    vi.advanceTimersByTime(2 * 1800);
    // Checks run every 1800 ms. The second one still finds the delay acceptable, and the third, at
    // 5400 ms, gives up.
    expect(request.state).toBe(RequestState.Sent);
    vi.advanceTimersByTime(1800);
    expect([request.errorCode, host.timeouts]).toEqual(['net.timeout', 1]);
    expect(lastXhr().abort).toHaveBeenCalled();
  });

  test('after a late answer, all requests have more time', () => {
    const stats = hosts();
    startRequest(undefined, stats);
    vi.advanceTimersByTime(4000);
    // Headers after 4000 ms are more than 2500 ms late, which marks the hosts as slow in the
    // shared statistics. The next request has a file of its own, so only this mark can move its
    // timeout from 5400 to 9000 ms.
    Object.assign(lastXhr(), { readyState: 2 }).onreadystatechange();
    const { request } = startRequest(undefined, stats);
    vi.advanceTimersByTime(4 * 1800);
    expect(request.state).toBe(RequestState.Sent);
    vi.advanceTimersByTime(1800);
    expect(request.errorCode).toBe('net.timeout');
  });

  test('a transfer that stands still times out at the fifth look', () => {
    const file = makeFileStream();
    const info = file.getContinuationRequest(file.getRequestForTime(0).fragments[0], 4000);
    const request = makeRequest(info, new LoaderPolicy());
    request.start(0);
    vi.advanceTimersByTime(100);
    // These 2500 bytes are fewer than the 4096 that count as movement, so even the first check is
    // a miss. The fifth check comes at 9000 ms, between the steps below, which end at 8900 and
    // 9100.
    lastXhr().progress(2500);
    vi.advanceTimersByTime(5 * 1800 - 200);
    expect([request.state, request.watchdogMisses]).toEqual([RequestState.Sent, 4]);
    vi.advanceTimersByTime(200);
    expect(request.errorCode).toBe('net.timeout');
  });

  test('headers of a request that was given up can be asked for again', () => {
    const file = makeFileStream(false);
    file.headersRequested = true;
    const request = makeRequest(file.getHeaderRequests(0)[0], new LoaderPolicy());
    request.start(0);
    request.dispose();
    // An answer that arrives after the disposal must not bring the request to another state.
    lastXhr().answer(200, 180);
    expect([file.headersRequested, request.state]).toEqual([false, RequestState.Disposed]);
  });
});
