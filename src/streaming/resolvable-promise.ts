/** A promise that its owner settles later. */
export class ResolvablePromise<T> {
  readonly promise: Promise<T>;
  resolve!: (value: T) => void;
  reject!: (reason?: unknown) => void;

  constructor() {
    this.promise = new Promise<T>((resolve, reject) => {
      this.resolve = resolve;
      this.reject = reject;
    });
  }

  // biome-ignore lint/suspicious/noThenProperty: it stands wherever a promise is expected.
  then<A, B = never>(onFulfilled: (value: T) => A, onRejected?: (reason: unknown) => B): Promise<A | B> {
    return this.promise.then(onFulfilled, onRejected);
  }
}
