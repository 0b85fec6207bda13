import { Disposable } from '../events/disposable';
import { nowMs } from '../page/page-clock';
import { clearGuardedTimeout, setGuardedTimeout, type TimerHandle } from './timers';

/**
 * Runs an action at most once per interval. The first call runs at once. Of the other calls in that interval, only the
 * latest one runs, at the interval's end.
 */
export class Throttle<Args extends unknown[] = []> extends Disposable {
  private handle: TimerHandle = 0;
  private pending = false;
  private pauseCount = 0;
  private latest: Args | undefined;

  constructor(
    private readonly action: (...args: Args) => void,
    private readonly interval: number,
    private readonly context?: unknown,
  ) {
    super();
  }

  fire(...args: Args): void {
    this.latest = args;
    if (this.handle || this.pauseCount) this.pending = true;
    else this.perform();
  }

  stop(): void {
    if (this.handle) clearGuardedTimeout(this.handle);
    this.handle = 0;
    this.pending = false;
    this.latest = undefined;
  }

  pause(): void {
    this.pauseCount++;
  }

  resume(): void {
    this.pauseCount--;
    if (!this.pauseCount && this.pending && !this.handle) this.performPending();
  }

  private performPending(): void {
    this.pending = false;
    this.perform();
  }

  private perform(): void {
    // Starts the timer before the action: if the action calls `fire` again, that call has to wait for the interval's
    // end.
    this.handle = setGuardedTimeout(() => {
      this.handle = 0;
      if (this.pending && !this.pauseCount) this.performPending();
    }, this.interval);
    this.action.apply(this.context, this.latest as Args);
  }

  protected override releaseResources(): void {
    super.releaseResources();
    this.stop();
  }
}

/**
 * Runs an action only once for several calls: `delay` milliseconds after the last one, with the arguments of that call.
 */
export class Debouncer<Args extends unknown[] = []> extends Disposable {
  private handle: TimerHandle = 0;
  private dueTime = 0;
  private pauseCount = 0;
  private isPending = false;
  private latest: Args | undefined;

  constructor(
    private readonly action: (...args: Args) => void,
    private readonly delay: number,
    private readonly context?: unknown,
  ) {
    super();
  }

  fire(...args: Args): void {
    this.latest = args;
    this.dueTime = nowMs() + this.delay;
    // Leaves a running timer as it is, because there may be many calls. When the timer ends, it starts again for the
    // remaining time.
    if (!this.handle) this.startTimer(this.delay);
  }

  stop(): void {
    if (this.handle) clearGuardedTimeout(this.handle);
    this.handle = 0;
    this.isPending = false;
    this.latest = undefined;
  }

  pause(): void {
    this.pauseCount++;
  }

  resume(): void {
    this.pauseCount--;
    if (!this.pauseCount && this.isPending) this.perform();
  }

  private startTimer(delay: number): void {
    this.handle = setGuardedTimeout(() => {
      this.handle = 0;
      const rest = this.dueTime - nowMs();
      if (rest > 0) this.startTimer(rest);
      else if (this.pauseCount) this.isPending = true;
      else this.perform();
    }, delay);
  }

  private perform(): void {
    const args = this.latest as Args;
    this.isPending = false;
    this.latest = undefined;
    this.action.apply(this.context, args);
  }

  protected override releaseResources(): void {
    super.releaseResources();
    this.stop();
  }
}
