import { Disposable } from '../events/disposable';
import { wrapWithErrorLogging } from '../logging/error-log';
import { pageWindow } from '../page/page-globals';

/** Handle of a browser's timer, which is always a number. */
export type TimerHandle = number;

/** Longest possible delay of a timer, in milliseconds. If the delay is longer, browsers fire the timer at once. */
export const MAX_TIMER_DELAY = 0x7fffffff;

export function setGuardedTimeout(callback: () => void, delay?: number): TimerHandle {
  return window.setTimeout(wrapWithErrorLogging(callback), delay);
}

export function setGuardedInterval(callback: () => void, delay?: number): TimerHandle {
  return window.setInterval(wrapWithErrorLogging(callback), delay);
}

/** Passes a listener's error to the page's error handling, without interrupting the code that called the listener. */
export function throwLater(error: unknown): void {
  setGuardedTimeout(() => {
    // Uses `reportError` if possible. If a script from another site throws, browsers hide the error's details from the
    // page, but `reportError` keeps them.
    if (window.reportError && !pageWindow.zverr) window.reportError(error);
    else throw error;
  }, 0);
}

export function clearGuardedTimeout(handle: TimerHandle | undefined): void {
  window.clearTimeout(handle);
}

/** Calls back once after a delay. Can be started any number of times. */
export class OneShotTimer<Context = unknown> extends Disposable {
  private handle: TimerHandle = 0;
  private callback: ((this: Context) => void) | undefined;

  constructor(
    callback: (this: Context) => void,
    private readonly defaultDelay = 0,
    private context?: Context,
  ) {
    super();
    this.callback = callback;
  }

  /** Starts the timer, or restarts it if it is already running. */
  start(delay: number = this.defaultDelay): void {
    this.stop();
    this.handle = setGuardedTimeout(() => this.run(), delay);
  }

  stop(): void {
    if (this.handle) clearGuardedTimeout(this.handle);
    this.handle = 0;
  }

  isActive(): boolean {
    return this.handle !== 0;
  }

  /** Starts the timer. Does nothing if it is already running. */
  startTimerIfIdle(delay?: number): void {
    if (!this.isActive()) this.start(delay);
  }

  /** Calls back at once, even if the timer isn't running, and stops the timer. */
  fireTimerNow(): void {
    this.stop();
    this.run();
  }

  fireTimerIfPending(): void {
    if (this.isActive()) this.fireTimerNow();
  }

  private run(): void {
    this.handle = 0;
    this.callback?.call(this.context as Context);
  }

  protected override releaseResources(): void {
    super.releaseResources();
    this.stop();
    this.callback = undefined;
    this.context = undefined;
  }
}
