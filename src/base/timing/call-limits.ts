import { Disposable } from '../events/disposable';
import { nowMs } from '../page/page-clock';
import { clearGuardedTimeout, setGuardedTimeout, type TimerHandle } from './timers';

/** Runs an action at most once per interval: for the first call at once, for the latest of the others at the end. */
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
    // The timer starts first: if the action calls `fire` again, that call waits for the interval's end.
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

/** Runs an action `delay` milliseconds after the last of several calls, with that call's arguments. */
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
    // A running timer isn't replaced, as there may be many calls. When it ends, it starts again for the remaining time.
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
