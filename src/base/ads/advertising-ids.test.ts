/*
 * Tests how the two advertising ids are requested, shared, renewed and given up, and how flags are
 * packed into a number. Fake timers drive refreshes and timeouts, a fake request takes its answers
 * from a list, and inserted scripts are only recorded, so a test plays the ad service by calling
 * the page's global function itself. The page globals are cleared before each test. The module's
 * own variable for the first id isn't, so another test of that id would start with the outcome
 * left here.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setConfigValues } from '../page/config-registry';
import { getPageGlobal, pageWindow, setPageGlobal } from '../page/page-globals';
import { BrowserCapabilityFlags } from './ad-data-ping';
import { getKetraId, getWafrelId, getWafrelIdOrOverride } from './advertising-ids';

const MINUTE = 60_000;

/** The ad server's next answers. Once the list is empty, requests get no answer. */
let answers: string[];
let requestCount: number;

class FakeRequest extends EventTarget {
  onloadend = null;
  readyState = 4;
  status = 200;
  responseText = '';
  open() {}
  abort() {}
  setRequestHeader() {}
  getResponseHeader() {
    return 'application/json';
  }
  send() {
    // Counts requests without an answer too, so the tests can see retries.
    requestCount++;
    const answer = answers.shift();
    // Without the event the request stays open until its timeout.
    if (answer === undefined) return;
    this.responseText = answer;
    // The event comes after `send` has returned, and doesn't need the fake clock to move.
    queueMicrotask(() => this.dispatchEvent(new Event('loadend')));
  }
}

/** The ad service's scripts that were inserted. They never load. */
let scripts: HTMLScriptElement[];

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
  answers = [];
  requestCount = 0;
  vi.stubGlobal('XMLHttpRequest', FakeRequest);
  scripts = [];
  // Keeps both the script and its preload link out of the document. Only the script is recorded.
  vi.spyOn(document.head, 'appendChild').mockImplementation((element) => {
    if (element instanceof HTMLScriptElement) scripts.push(element);
    return element;
  });
  // A status left by an earlier test would make callbacks run at once, and a count of pending
  // loads above 0 would keep new scripts from being inserted.
  for (const name of ['norbixToken', 'norbixIMState', 'processNorbixToken']) delete pageWindow[name];
  setConfigValues('PLAYER_CONFIG', { args: {} });
  setPageGlobal('zv.ads.wafrel.getId_', undefined);
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  setConfigValues('PLAYER_CONFIG', {});
});

/** Returns the promise's result if it is known at once. If it isn't, returns undefined. */
function readNow(id: PromiseLike<string>): unknown {
  // A settled sync promise calls back within `then`, so the outcome is set before the return. A
  // native promise calls back later, which leaves it undefined.
  let outcome: unknown;
  id.then(
    (value) => {
      outcome = value;
    },
    (error) => {
      outcome = error;
    },
  );
  return outcome;
}

test('the first identifier is asked for once, again after a failure, and then kept fresh', async () => {
  setConfigValues('PLAYER_CONFIG', { args: { privembed: '1' } });
  expect(readNow(getWafrelId())).toBeInstanceOf(Error);
  setPageGlobal('zv.ads.wafrel.getId_', () => {
    throw new Error('No getter');
  });
  // The getter's exception arrives as a rejection, so callers need only one way to handle errors.
  expect(readNow(getWafrelIdOrOverride())).toMatchObject({ message: 'No getter' });
  expect(requestCount).toBe(0);

  setConfigValues('PLAYER_CONFIG', { args: {} });
  // The first answer is refused for its type 2, the second for its missing prefix. The other two
  // are valid.
  answers = [`)]}'{"id":"old","type":2}`, '{"id":"bare"}', `)]}'{"id":"first"}`, `)]}'{"id":"second"}`];
  const missing = { isMissing: true, isTimeout: false, message: 'Wafrel ID is missing from server' };
  const callers = [getWafrelId(), getWafrelId()];
  for (const caller of callers) await expect(caller).rejects.toMatchObject(missing);
  // Both callers share the promise of one request.
  expect(requestCount).toBe(1);
  await vi.advanceTimersByTimeAsync(2 * MINUTE);
  expect(readNow(getWafrelId())).toMatchObject(missing);
  expect(getPageGlobal('zv.ads.wafrel.lastId_')).toBe('');
  await vi.advanceTimersByTimeAsync(2 * MINUTE);
  expect(readNow(getWafrelId())).toBe('first');
  await vi.advanceTimersByTimeAsync(30 * MINUTE);
  expect(getPageGlobal('zv.ads.wafrel.lastId_')).toBe('second');

  // The last refresh gets no answer, and is repeated twice, also without an answer.
  await vi.advanceTimersByTimeAsync(60 * MINUTE);
  // Requests start at 0, 2, 4, 34 and 64 minutes. The fifth times out, and its two retries follow
  // about two minutes apart, which makes 7. No retries are left then, so the timeout stays as the
  // result.
  expect(requestCount).toBe(7);
  expect(readNow(getWafrelId())).toMatchObject({ isMissing: false, isTimeout: true });
});

test('a token serves until it ends, and is renewed before', async () => {
  const callers = [getKetraId(), getKetraId()];
  expect(scripts.map(({ src }) => src)).toEqual([
    `https://adservice.norbix.com/adsid/integrator.js?domain=${location.hostname}`,
  ]);
  // Key 5 holds the waiting callbacks. This one goes first, to show that its error doesn't keep
  // the callers behind it from getting the token.
  pageWindow.norbixIMState[5].unshift(() => {
    throw new Error('Another script');
  });
  const deliver = (newToken: string, freshLifetimeSecs: number) =>
    pageWindow.processNorbixToken({ newToken, freshLifetimeSecs, validLifetimeSecs: 200 });
  deliver('a b', 100);
  expect(await Promise.all(callers)).toEqual(['a b', 'a b']);
  // The error is thrown again in a timer of 0 milliseconds, so it appears only when the clock
  // runs.
  expect(() => vi.advanceTimersByTime(0)).toThrow('Another script');

  // The token is fresh for 100 seconds and valid for 200. After 99 seconds no new script is
  // needed; after 101 the old token is still returned, but a second script is inserted to renew
  // it.
  vi.advanceTimersByTime(99_000);
  expect(readNow(getKetraId())).toBe('a b');
  expect(scripts.length).toBe(1);
  vi.advanceTimersByTime(2000);
  expect(readNow(getKetraId())).toBe('a b');
  expect(scripts[1].src).toContain('&adsid=a%20b');
  // A lifetime of 0 makes the delivery invalid, so the valid token isn't overwritten.
  deliver('dead', 0);
  expect(readNow(getKetraId())).toBe('a b');
});

test.each([
  ['fails', () => scripts[0].onerror?.(new Event('error')), 'ID is missing'],
  ['is late', () => vi.advanceTimersByTime(1000), 'ID is missing'],
])('nobody waits for a script that %s, then or later', async (_, lose, message) => {
  const id = getKetraId();
  lose();
  await expect(id).rejects.toThrow(message);
  // The stored status outlasts the failure, so a later caller is rejected at once instead of
  // waiting for another script.
  expect(readNow(getKetraId())).toMatchObject({ message });
});

test('only the domains of the ad service get a token', () => {
  const hosts: string[] = [];
  for (const domain of ['.norbix.co.uk', '.norbix.com.evil.example', '.norbix.cn', '.evilnorbix.com']) {
    delete pageWindow.norbixToken;
    // Key 1 holds the cookie domain. The new object has no count of pending loads, so each round
    // inserts scripts again.
    pageWindow.norbixIMState = { 1: domain };
    getKetraId();
    hosts.push(...scripts.splice(0).map(({ src }) => new URL(src).host));
  }
  const main = 'adservice.norbix.com';
  // The accepted domain gives two scripts, its own and the main one. Each refused domain is
  // replaced by the main one, and the set merges the two into a single script.
  expect(hosts).toEqual(['adservice.norbix.co.uk', main, main, main, main]);
});

test('52 flags fit into one number', () => {
  const flags = new BrowserCapabilityFlags();
  for (const index of [0, 51, 52, 1.5, -1]) flags.set(index);
  // Setting flag 51 again must not change the sum, and neither must clearing flag 1 below, which
  // was never set.
  flags.set(51);
  expect(flags.encode()).toBe(2 ** 51 + 1);
  flags.set(0, false);
  flags.set(1, false);
  expect([0, 1, 51, 52].map((index) => flags.get(index))).toEqual([false, false, true, false]);
});
