/** What an owner can release. */
export interface DisposableLike {
  dispose(): void;
}

/** Base of every object that owns timers, listeners, children or DOM nodes. */
export class Disposable implements DisposableLike {
  private disposed = false;
  private partOf: Disposable | undefined;
  /** What goes with this object. */
  private owned: Set<DisposableLike | (() => void)> | undefined;

  /** Releases the object; later calls do nothing. */
  dispose(): void {
    if (this.disposed) return;
    this.disposed = true;
    // One that goes first isn't kept in memory by its owner.
    this.partOf?.owned?.delete(this);
    this.releaseResources();
  }

  isDisposed(): boolean {
    return this.disposed;
  }

  /** Disposes `child` together with this object. Answers the child, so that a field can be set in one line. */
  registerDisposable<T extends DisposableLike>(child: T): T {
    if (this.disposed) child.dispose();
    else this.own(child);
    if (child instanceof Disposable) child.partOf = this;
    return child;
  }

  /** Runs `callback` when this object is disposed; at once when it already is. */
  addDisposeCallback(callback: () => void): void {
    if (this.disposed) callback();
    else this.own(callback);
  }

  private own(part: DisposableLike | (() => void)): void {
    this.owned ??= new Set();
    this.owned.add(part);
  }

  /** Runs once, inside the first `dispose`. Subclasses release what they hold and call this one. */
  protected releaseResources(): void {
    const { owned } = this;
    this.owned = undefined;
    owned?.forEach((part) => {
      if (typeof part === 'function') part();
      else part.dispose();
    });
  }
}

export function disposeIfDisposable(value: unknown): void {
  if (value && typeof (value as Partial<DisposableLike>).dispose === 'function') (value as DisposableLike).dispose();
}

/** Disposes every argument; lists are walked item by item. */
export function disposeAll(...values: unknown[]): void {
  for (const value of values) {
    if (Array.isArray(value)) disposeAll(...value);
    else disposeIfDisposable(value);
  }
}

/** Gives a getter that makes the single instance of `type` on its first call. */
export function makeSingleton<T>(type: new () => T): () => T {
  let instance: T | undefined;
  return () => (instance ??= new type());
}
