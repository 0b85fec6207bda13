/*
 * Checks that handlers of a settled sync promise run inside `then` itself, so the results can be
 * compared without awaiting.
 */
import { expect, test } from 'vitest';
import { makeRejectedSyncPromise, makeResolvedSyncPromise } from './sync-promise';

test('callbacks run at once, and a handled rejection stays one', async () => {
  const seen: unknown[] = [];
  makeResolvedSyncPromise(1)
    .then((value) => value + 1)
    .then((value) => seen.push(value));
  // Without a rejection handler, the first `then` returns the same object.
  makeRejectedSyncPromise('reason')
    .then(() => seen.push('never'))
    .then(null, (reason) => `${reason} handled`)
    .then(null, (reason) => seen.push(reason));
  expect(seen).toEqual([2, 'reason handled']);
  expect(await makeResolvedSyncPromise(3).then((value) => Promise.resolve(value))).toBe(3);
});
