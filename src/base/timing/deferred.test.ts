/*
 * Checks how a `Deferred` passes a result or an error along its chain, whether the callbacks are
 * added before or after it fires.
 */
import { expect, test, vi } from 'vitest';
import { Deferred, DeferredAlreadyFiredError } from './deferred';

test('each callback may replace the result, also by one that comes later', () => {
  const outer = new Deferred();
  const inner = new Deferred();
  const received = vi.fn();
  outer.addDeferredCallback((value: number) => value + 1);
  outer.addDeferredCallback(() => inner);
  outer.addDeferredCallback(received);
  // The first callback turns 1 into 2. The second returns `inner`, which has no result yet, so the
  // chain stops before `received`.
  outer.callback(1);
  expect(received).not.toHaveBeenCalled();
  inner.callback('late');
  expect(received).toHaveBeenCalledWith('late');
  expect(() => outer.callback(2)).toThrow(DeferredAlreadyFiredError);
});

test('an error goes to the next error callback, whose value clears it', () => {
  const deferred = new Deferred();
  const received = vi.fn();
  // From here on, each added callback runs at once, because the deferred has already fired.
  deferred.callback();
  // No callback handles this error yet. If none were added below, the error would reach the page in the next task.
  deferred.addDeferredCallback(() => {
    throw new Error('broken');
  });
  // Returning a string, not an `Error`, ends the error state, so the next entry takes its success
  // callback.
  deferred.addDeferredCallbacks(null, (error: Error) => `handled ${error.message}`);
  deferred.addDeferredCallbacks(received, () => expect.unreachable());
  expect(received).toHaveBeenCalledWith('handled broken');
});
