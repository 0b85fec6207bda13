/*
 * Tests event logging from the logging call to the request body, with fake timers and a stubbed
 * `fetch` that records what is sent. They cover batching and numbering, credential tokens,
 * payloads that can't be serialized, retries, and two helpers for screens and elements. The
 * batcher and the page's settings outlive a single test, so each test must leave the queue empty
 * for the next one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CorewireClient, setRequestStore } from '../net/internal-api-client';
import { setConfigValues } from '../page/config-registry';
import { logGenericEvent } from './event-log';
import { LogRetryStore } from './event-log-retry';
import { logAttachChild } from './screen-logging';
import { getCurrentCsn } from './screen-state';
import { serializeVisualElement } from './visual-elements';

// biome-ignore lint/suspicious/noExplicitAny: the bodies are read as JSON.
let sent: { endpoint: string; body: any }[];

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  sent = [];
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    // Keeps only the part of the path after the version and before the query, such as `log_event`.
    sent.push({ endpoint: url.replace(/^.*\/zvi\/v1\/|\?.*$/g, ''), body: JSON.parse(String(init.body)) });
    // The delay gives the request a measurable duration. With 0 ms, the next batch would carry no
    // `previousBatchInfo`.
    await new Promise((resolve) => setTimeout(resolve, 30));
    return { ok: true, status: 200, json: async () => ({}) };
  });
  setConfigValues({
    COREWIRE_API_VERSION: 'v1',
    VISITOR_DATA: 'visitor',
    EVENT_ID: 'page-view',
    EXPERIMENT_FLAGS: { use_fetch_for_op_xhr: true, log_gel_rtt_web: true, retry_web_logging_batches: true },
  });
});
// Takes away the store that the retry test sets, so that it doesn't collect requests of other
// tests.
afterEach(() => {
  vi.useRealTimers();
  setRequestStore(undefined);
});

test('events wait for quiet or a full batch, and batches are numbered within the page view', async () => {
  // Nineteen events stay one below the default batch size of 20. Each restarts the 10-second
  // timer, and the loop ends one second after the last event, so 9000 ms more make it fire.
  for (let i = 0; i < 19; i++) {
    logGenericEvent('adNotify', { i });
    vi.advanceTimersByTime(1000);
  }
  expect(sent).toHaveLength(0);
  vi.advanceTimersByTime(9000);
  expect(sent).toHaveLength(1);
  expect(sent[0].body.events).toHaveLength(19);
  expect(sent[0].body.serializedClientEventId).toEqual({ serializedEventId: 'page-view', clientCounter: 1 });
  expect(sent[0].body.previousBatchInfo).toBeUndefined();

  // Lets the first request's answer arrive after its 30 ms, so that its duration is known to the
  // next batch.
  await vi.advanceTimersByTimeAsync(50);
  logAttachChild('screen', { veType: 1 }, { trackingParams: 'abc', veType: 2 });
  // The twentieth event fills its group and sends at once, without the timer. The flush covers
  // both endpoints, so the waiting interaction goes out too.
  for (let i = 0; i < 20; i++) logGenericEvent('adNotify', { i }, 1234.4);
  expect(
    sent
      .slice(1)
      .map(({ endpoint }) => endpoint)
      .sort(),
  ).toEqual(['log_event', 'log_interaction']);
  const events = sent.find(({ body }) => body.events?.length === 20)!.body.events;
  // A time given by the caller is rounded, and the last activity is then logged as -1.
  expect(events[0]).toEqual({ eventTimeMs: 1234, adNotify: { i: 0 }, context: { lastActivityMs: '-1' } });
  const { interactions } = sent.find(({ endpoint }) => endpoint === 'log_interaction')!.body;
  expect(interactions[0]).toMatchObject({
    attachChild: { csn: 'screen', parentVisualElement: { veType: 1 }, visualElements: [{ trackingParams: 'abc' }] },
    lactMs: -1,
  });
  // The duration of batch 1 is reported once. The second request of the same flush finds it
  // already reset.
  expect(sent[1].body.previousBatchInfo.serializedClientEventId.clientCounter).toBe(1);
  expect(sent[2].body.previousBatchInfo).toBeUndefined();
});

test('each credential token has a batch of its own', () => {
  logGenericEvent('play', {}, undefined, { token: 'one', videoId: 'v' });
  logGenericEvent('play', {}, undefined, { token: 'two', playlistId: 'p' });
  vi.advanceTimersByTime(10000);
  const tokens = sent.map(({ body }) => [
    body.context.user.credentialTransferTokens,
    body.credentialTransferTokenTargetId,
  ]);
  expect(tokens).toEqual([
    [[{ token: 'one', scope: 'VIDEO' }], { videoId: 'v' }],
    [[{ token: 'two', scope: 'PLAYLIST' }], { playlistId: 'p' }],
  ]);
  // One flush reads the clock once for all groups of an endpoint.
  expect(sent[0].body.requestTimeMs).toBe(sent[1].body.requestTimeMs);
});

test('a payload that can’t be sent doesn’t hold up the later ones', () => {
  const circular: Record<string, unknown> = {};
  circular.self = circular;
  logGenericEvent('play', circular);
  // Serializing the circular object throws out of the timer's callback. Its group had already left
  // the queue, so the next flush sends only the later event.
  expect(() => vi.advanceTimersByTime(10000)).toThrow(TypeError);
  logGenericEvent('play', { i: 1 });
  vi.advanceTimersByTime(10000);
  expect(sent.map(({ body }) => body.events[0].play)).toEqual([{ i: 1 }]);
});

test('a batch that nobody acknowledged is sent once more, by the same viewer only', async () => {
  const store = new LogRetryStore();
  const client = new CorewireClient();
  setRequestStore(store);
  vi.stubGlobal(
    'fetch',
    vi.fn(() => new Promise(() => {})),
  );
  // Makes two batches whose answers never come: one that may be stored, and one with a token that
  // must not be.
  const lose = () => {
    logGenericEvent('play', {}, undefined);
    logGenericEvent('play', {}, undefined, { token: 'secret', videoId: 'v' });
    vi.advanceTimersByTime(10000);
  };
  lose();
  expect(JSON.stringify(localStorage)).not.toContain('secret');

  const resend = vi.fn(() => new Promise(() => {}));
  vi.stubGlobal('fetch', resend);
  // One second short of the retry age. The next step reaches exactly 60000 ms, which is enough.
  vi.advanceTimersByTime(59000);
  store.retryStoredRequests(client);
  expect(resend).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1000);
  store.retryStoredRequests(client);
  // The pass before has already taken the request out of the store, so this one sends nothing.
  store.retryStoredRequests(client);
  expect(resend).toHaveBeenCalledTimes(1);

  lose();
  // `lose` sent its batches through the same mock, so those calls are cleared before the check.
  resend.mockClear();
  // Another visitor changes the fingerprint. The batch is old enough by then, so only the mismatch
  // can stop it.
  setConfigValues('VISITOR_DATA', 'another');
  vi.advanceTimersByTime(60000);
  store.retryStoredRequests(client);
  expect(resend).not.toHaveBeenCalled();
});

test('the main screen falls back to the event id; other screens have their own nonce', () => {
  expect([getCurrentCsn(), getCurrentCsn(1)]).toEqual(['page-view', null]);
  setConfigValues({ 'client-screen-nonce': 'main', 'client-screen-nonce.1': 'second' });
  expect([getCurrentCsn(), getCurrentCsn(1)]).toEqual(['main', 'second']);
});

test('an element’s type numbers are logged only without tracking text', () => {
  // The inner element loses its numbers because it has tracking text. The outer one has none and
  // keeps both, even a counter of 0.
  const inner = { trackingParams: 'abc', veType: 3, veCounter: 1 };
  expect(serializeVisualElement({ veType: 5, veCounter: 0, dataElement: inner })).toEqual({
    ...{ veType: 5, veCounter: 0 },
    dataElement: { trackingParams: 'abc' },
  });
});
