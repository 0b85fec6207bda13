/*
 * Plays out races between the page's request, the player's own and one to the other host, on a
 * simulated clock. `race` schedules the answers, notes each event with the time since the start
 * and returns the notes as one string. The tests compare that string whole, so a missing, extra,
 * late or misplaced step fails them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { EarlyMediaRequest } from './early-picture';
import { getFirstGoodAnswer } from './first-good-answer';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * When each address answers, in milliseconds after it was requested, and with which status. 0 stands for a failed
 * connection.
 */
type Answers = Partial<Record<'page' | 'own' | 'other', [delay: number, status: number]>>;

/**
 * Lists the requests, the events of the player's request and the answer that counts, each with its time. `isSame`: the
 * page has used the player's own address.
 */
async function race(answers: Answers, isSame = false, isWanted = true) {
  const start = Date.now();
  const log: string[] = [];
  const note = (text: string) => log.push(`${Date.now() - start} ${text}`);
  const send = (name: string, signal?: AbortSignal) =>
    new Promise<Response>((resolve, reject) => {
      // An address without an entry never answers: its delay is infinite, and no timer is set for
      // it.
      const [delay = Number.POSITIVE_INFINITY, status] = answers[name as keyof Answers] ?? [];
      const due = Date.now() + delay;
      // Only an abort before the answer is due is noted. When the page wins at 2000, the two
      // requests that were refused before leave no note.
      signal?.addEventListener('abort', () => Date.now() < due && note(`${name} cancelled`));
      // Status 0 rejects with a `TypeError`, as `fetch` does without a connection. The header
      // later tells whose answer counted.
      const answer = () =>
        status ? resolve(new Response('', { status, headers: { name } })) : reject(new TypeError());
      if (delay < Number.POSITIVE_INFINITY) setTimeout(answer, delay);
    });
  vi.stubGlobal('fetch', (name: string, { signal }: RequestInit) => {
    note(name);
    return send(name, signal!);
  });
  const request = {
    // Ordinary sends are left out here, because the replaced `fetch` already notes them.
    onSent: (early?: EarlyMediaRequest) => void (early && note(`sent at ${early.sentTime - start}`)),
    getOtherUrl: () => 'other',
    onOtherHost: () => void note('other host'),
  };
  const early = { sentTime: start, response: send('page') };
  // This is not awaited, because the promise stays pending if no answer is wanted.
  getFirstGoodAnswer(early, isSame ? undefined : 'own', request, () => isWanted).then(
    ({ status, headers }) => note(`${status} of ${headers.get('name')}`),
    () => note('failed'),
  );
  // The slowest case ends at 3200. The async variant also lets promise callbacks run between the
  // timers.
  await vi.advanceTimersByTimeAsync(9000);
  return log.join(', ');
}

// The own address is asked at 1000 and the other host 2000 later, unless a refusal comes first. If
// both have refused by 1100 and the page is silent, the refusal counts 1500 later, at 2600.
test.each<[string, Answers, string]>([
  ['the page is answered in time', { page: [900, 200] }, '900 200 of page'],
  [
    'the page is answered late',
    { page: [1500, 200] },
    '1000 own, 1500 sent at 0, 1500 own cancelled, 1500 200 of page',
  ],
  ['the page is refused', { page: [300, 403], own: [50, 200] }, '300 own, 350 200 of own'],
  [
    'the page is not answered, and the player is refused',
    { own: [50, 403], other: [50, 200] },
    '1000 own, 1050 other, 1100 other host, 1100 200 of other',
  ],
  [
    'the player loses its connection, and the page is answered before the other host answers',
    { page: [1500, 200], own: [50, 0], other: [800, 200] },
    '1000 own, 1050 other, 1500 sent at 0, 1500 other cancelled, 1500 200 of page',
  ],
  [
    'the first host is silent',
    { other: [50, 200] },
    '1000 own, 3000 other, 3050 other host, 3050 own cancelled, 3050 200 of other',
  ],
  [
    'the player is answered late',
    { own: [2200, 200] },
    '1000 own, 3000 other, 3200 sent at 1000, 3200 other cancelled, 3200 200 of own',
  ],
  [
    'all are refused but the page, which is answered late',
    { page: [2000, 200], own: [50, 403], other: [50, 403] },
    '1000 own, 1050 other, 2000 sent at 0, 2000 200 of page',
  ],
  [
    'all are refused but the page, which is not answered',
    { own: [50, 403], other: [50, 404] },
    '1000 own, 1050 other, 2600 404 of other',
  ],
  ['no request arrives', { page: [10, 0], own: [10, 0], other: [10, 0] }, '10 own, 20 other, 30 failed'],
])('the first good answer counts if %s', async (_, answers, log) => {
  expect(await race(answers)).toBe(log);
});

test('a host is not asked twice at the same address, and nobody is asked for an answer that is no longer wanted', async () => {
  // Without an own address, nothing is sent at 1000, and both waits add up: 1000 + 2000 = 3000.
  expect(await race({ other: [50, 200] }, true)).toBe('3000 other, 3050 other host, 3050 200 of other');
  // The refusal at 100 would otherwise lead to the own address at once.
  expect(await race({ page: [100, 403] }, false, false)).toBe('');
});
