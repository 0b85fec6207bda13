const isThenable = <T>(value: unknown): value is PromiseLike<T> =>
  typeof (value as PromiseLike<T> | undefined)?.then === 'function';

/** Like a promise, but it has its result from the start. So its callbacks run at once, not in a later task. */
export class SyncPromise<T> implements PromiseLike<T> {
  constructor(
    private readonly isRejected: boolean,
    private readonly value: unknown,
  ) {}

  /**
   * Calls back at once with the result. Unlike with a real promise, a handled rejection stays a rejection, with the
   * handler's result as its reason.
   */
  // biome-ignore lint/suspicious/noThenProperty: platform promises take it as one of theirs.
  then<Resolved = T, Rejected = never>(
    onResolved?: ((value: T) => Resolved | PromiseLike<Resolved>) | null,
    onRejected?: ((reason: unknown) => Rejected | PromiseLike<Rejected>) | null,
    context?: unknown,
  ): PromiseLike<Resolved | Rejected> {
    const callback = this.isRejected ? onRejected : onResolved;
    if (!callback) return this as unknown as SyncPromise<Resolved>;
    const result: unknown = (callback as (value: unknown) => unknown).call(context, this.value);
    return isThenable<Resolved | Rejected>(result) ? result : new SyncPromise(this.isRejected, result);
  }

  getValue(): T {
    return this.value as T;
  }
}

export function makeResolvedSyncPromise<T = null>(value: T = null as T): SyncPromise<T> {
  return new SyncPromise(false, value);
}

export function makeRejectedSyncPromise<T = never>(reason: unknown = null): SyncPromise<T> {
  return new SyncPromise(true, reason);
}
