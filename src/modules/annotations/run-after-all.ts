import { clearGuardedTimeout, setGuardedTimeout } from '../../base/timing/timers';

/**
 * Runs `callback` once, when everything that was started has ended, but after `limit` at the latest. Each
 * call of the answer gives the function by which one of the started things tells its end.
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
