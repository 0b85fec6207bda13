import { Disposable } from '../events/disposable';
import { wrapWithErrorLogging } from '../logging/error-log';
import { pageWindow } from '../page/page-globals';

/** Handle of a platform timer. Timers run in the page, so this is a number. */
export type TimerHandle = number;

/** Browsers run a timer with a longer delay at once. */
export const MAX_TIMER_DELAY = 0x7fffffff;

export function setGuardedTimeout(callback: () => void, delay?: number): TimerHandle {
  return window.setTimeout(wrapWithErrorLogging(callback), delay);
}

export function setGuardedInterval(callback: () => void, delay?: number): TimerHandle {
  return window.setInterval(wrapWithErrorLogging(callback), delay);
}

/** Tells the page's own error handling of what a listener threw, as browsers do, while everything else goes on. */
export function throwLater(error: unknown): void {
  setGuardedTimeout(() => {
    // Of what a script from another site throws by itself, browsers tell the page neither text nor place.
    if (window.reportError && !pageWindow.zverr) window.reportError(error);
    else throw error;
  }, 0);
}

export function clearGuardedTimeout(handle: TimerHandle | undefined): void {
  window.clearTimeout(handle);
}

/** Runs a callback once after a delay; can be started again and again. */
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

  /** Restarts a pending run. An explicit 0 counts as a delay. */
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

  /** Starts only an idle timer: a pending run keeps its time. */
  startTimerIfIdle(delay?: number): void {
    if (!this.isActive()) this.start(delay);
  }

  /** Runs the callback at once, whether or not a run was pending. */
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
