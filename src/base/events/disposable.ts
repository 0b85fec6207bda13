/** An object that its owner can release. */
export interface DisposableLike {
  dispose(): void;
}

/** Base class of all objects that own timers, listeners, other objects or DOM nodes. */
export class Disposable implements DisposableLike {
  private disposed = false;
  private partOf: Disposable | undefined;
  /** Objects that are disposed together with this one, and callbacks that run when it is disposed. */
  private owned: Set<DisposableLike | (() => void)> | undefined;

  /** Releases the object. Later calls do nothing. */
  dispose(): void {
    if (this.disposed) return;
    this.disposed = true;
    // Removes this object from its owner's list, which would keep it in memory.
    this.partOf?.owned?.delete(this);
    this.releaseResources();
  }

  isDisposed(): boolean {
    return this.disposed;
  }

  /** Disposes `child` together with this object. Returns the child, so that a field can be set in one line. */
  registerDisposable<T extends DisposableLike>(child: T): T {
    if (this.disposed) child.dispose();
    else this.own(child);
    if (child instanceof Disposable) child.partOf = this;
    return child;
  }

  /** Runs `callback` when this object is disposed, or at once if it already is. */
  addDisposeCallback(callback: () => void): void {
    if (this.disposed) callback();
    else this.own(callback);
  }

  private own(part: DisposableLike | (() => void)): void {
    this.owned ??= new Set();
    this.owned.add(part);
  }

  /** Called once, by the first `dispose`. Subclasses override it to release what they own, and call `super`. */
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

/** Disposes all arguments. If one is a list, disposes its items. */
export function disposeAll(...values: unknown[]): void {
  for (const value of values) {
    if (Array.isArray(value)) disposeAll(...value);
    else disposeIfDisposable(value);
  }
}

/** Returns a getter for the only instance of `type`. The first call of the getter creates it. */
export function makeSingleton<T>(type: new () => T): () => T {
  let instance: T | undefined;
  return () => (instance ??= new type());
}
