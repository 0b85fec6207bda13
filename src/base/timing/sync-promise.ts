const PENDING = 0;
const RESOLVED = 1;
const REJECTED = 2;
type State = typeof PENDING | typeof RESOLVED | typeof REJECTED;

const isThenable = <T>(value: unknown): value is PromiseLike<T> =>
  typeof (value as PromiseLike<T> | undefined)?.then === 'function';

/**
 * A promise-like value that is settled when it is made, so that its callbacks run at once. It may also stand for a real
 * promise, which then does the work.
 */
export class SyncPromise<T> implements PromiseLike<T> {
  constructor(
    private readonly state: State,
    private readonly value?: unknown,
    private readonly promise?: PromiseLike<T>,
  ) {}

  /** Unlike with a standard promise, a handled rejection stays a rejection, now with the handler's answer. */
  // biome-ignore lint/suspicious/noThenProperty: platform promises take it as one of theirs.
  then<Resolved = T, Rejected = never>(
    onResolved?: ((value: T) => Resolved | PromiseLike<Resolved>) | null,
    onRejected?: ((reason: unknown) => Rejected | PromiseLike<Rejected>) | null,
    context?: unknown,
  ): PromiseLike<Resolved | Rejected> {
    if (this.promise) return this.promise.then(onResolved?.bind(context), onRejected?.bind(context));
    const callback = this.state === RESOLVED ? onResolved : this.state === REJECTED ? onRejected : undefined;
    if (!callback) return this as unknown as SyncPromise<Resolved>;
    const result: unknown = (callback as (value: unknown) => unknown).call(context, this.value);
    return isThenable<Resolved | Rejected>(result) ? result : new SyncPromise(this.state, result);
  }

  getValue(): T {
    return this.value as T;
  }
}

export function makeResolvedSyncPromise<T = null>(value: T = null as T): SyncPromise<T> {
  return new SyncPromise(RESOLVED, value);
}

export function makeRejectedSyncPromise<T = never>(reason: unknown = null): SyncPromise<T> {
  return new SyncPromise(REJECTED, reason);
}
