import { clearGuardedTimeout, type TimerHandle } from './timers';

type Callback = (this: unknown, value: never) => unknown;

interface ChainEntry {
  callback: Callback | null | undefined;
  errorCallback: Callback | null | undefined;
  context: unknown;
}

export class DeferredAlreadyFiredError extends Error {}

/**
 * A result that arrives later, and passes through a chain of callbacks. Each of them may replace the result. Only for
 * modules outside this repository: all other code uses promises.
 */
export class Deferred {
  private readonly chain: ChainEntry[] = [];
  private fired = false;
  private result: unknown;
  private isError = false;
  /** Whether the chain waits for a promise that one of its callbacks has returned. */
  private blocked = false;
  private rethrowTimer: TimerHandle = 0;

  constructor(private readonly defaultContext?: unknown) {}

  addDeferredCallback(callback: Callback, context?: unknown): void {
    this.addDeferredCallbacks(callback, null, context);
  }

  addDeferredCallbacks(callback?: Callback | null, errorCallback?: Callback | null, context?: unknown): void {
    this.chain.push({ callback, errorCallback, context });
    if (this.fired) this.runChain();
  }

  callback(value?: unknown): void {
    this.assertDeferredNotFired();
    this.fireDeferred(true, value);
  }

  /** Throws if there is already a result. Must be called before `fireDeferred`. */
  assertDeferredNotFired(): void {
    if (this.fired) throw new DeferredAlreadyFiredError();
  }

  fireDeferred(success: boolean, value: unknown): void {
    this.fired = true;
    this.settle(success, value);
  }

  private settle(success: boolean, value: unknown): void {
    this.result = value;
    this.isError = !success;
    this.runChain();
  }

  private runChain(): void {
    if (this.rethrowTimer && this.hasErrorCallback()) {
      clearGuardedTimeout(this.rethrowTimer);
      this.rethrowTimer = 0;
    }
    while (this.chain.length && !this.blocked) this.runEntry(this.chain.shift()!);
  }

  private runEntry({ callback, errorCallback, context }: ChainEntry): void {
    const chosen = this.isError ? errorCallback : callback;
    if (!chosen) return;
    try {
      const returned = chosen.call(context ?? this.defaultContext, this.result as never);
      if (returned !== undefined) {
        this.isError = this.isError && (returned === this.result || returned instanceof Error);
        this.result = returned;
      }
    } catch (error) {
      this.result = error;
      this.isError = true;
      if (!this.hasErrorCallback()) this.rethrowLater(error);
      return;
    }
    this.waitIfPending(this.result);
  }

  private waitIfPending(result: unknown): void {
    const resume = (success: boolean) => (value: unknown) => {
      this.blocked = false;
      this.settle(success, value);
    };
    if (result instanceof Deferred) {
      this.blocked = true;
      result.addDeferredCallbacks(resume(true), resume(false));
    } else if (typeof (result as PromiseLike<unknown> | undefined)?.then === 'function') {
      this.blocked = true;
      (result as PromiseLike<unknown>).then(resume(true), resume(false));
    }
  }

  private hasErrorCallback(): boolean {
    return this.chain.some((entry) => entry.errorCallback);
  }

  /**
   * Throws the error in the next task, so that the page's error handling gets it. Throws nothing if an error callback
   * is added before the next task.
   */
  private rethrowLater(error: unknown): void {
    this.rethrowTimer = window.setTimeout(() => {
      this.rethrowTimer = 0;
      throw error;
    }, 0);
  }
}
