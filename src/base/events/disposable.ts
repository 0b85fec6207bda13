/** What an owner can release. */
export interface DisposableLike {
  dispose(): void;
}

/** Base of every object that owns timers, listeners, children or DOM nodes. */
export class Disposable implements DisposableLike {
  private disposed = false;
  private releases: Set<() => void> | undefined;

  /** Releases the object; later calls do nothing. */
  dispose(): void {
    if (this.disposed) return;
    this.disposed = true;
    this.releaseResources();
  }

  isDisposed(): boolean {
    return this.disposed;
  }

  /** Disposes `child` together with this object. Answers the child, so that a field can be set in one line. */
  registerDisposable<T extends DisposableLike>(child: T): T {
    const release = () => child.dispose();
    this.addDisposeCallback(release);
    // One that goes first isn't kept in memory by its owner.
    if (child instanceof Disposable) child.addDisposeCallback(() => this.releases?.delete(release));
    return child;
  }

  /** Runs `callback` when this object is disposed; at once when it already is. */
  addDisposeCallback(callback: () => void): void {
    if (this.disposed) callback();
    else (this.releases ??= new Set()).add(callback);
  }

  /** Runs once, inside the first `dispose`. Subclasses release what they hold and call this one. */
  protected releaseResources(): void {
    const releases = this.releases;
    this.releases = undefined;
    if (releases) for (const release of releases) release();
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
