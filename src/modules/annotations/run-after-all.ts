import { clearGuardedTimeout, setGuardedTimeout } from '../../base/timing/timers';

/**
 * Runs `callback` once, when all registered requests have ended, or after `limit` milliseconds at the latest. Each call
 * of the returned function registers a request, and returns a function to call at the request's end.
 */
export function runAfterAll(callback: () => void, limit: number): () => () => void {
  let pendingCount = 0;
  let isDone = false;
  const finish = () => {
    if (isDone) return;
    isDone = true;
    clearGuardedTimeout(timer);
    callback();
  };
  const timer = setGuardedTimeout(finish, limit);
  return () => {
    pendingCount++;
    return () => {
      if (--pendingCount === 0) finish();
    };
  };
}
