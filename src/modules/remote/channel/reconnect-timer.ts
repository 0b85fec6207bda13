import { Disposable } from '../../../base/events/disposable';
import { nowMs } from '../../../base/page/page-clock';
import { OneShotTimer } from '../../../base/timing/timers';

const FIRST_DELAY = 5000;
const MAX_DELAY = 300_000;
/** Spreads the clients of a service that comes back. */
const MAX_JITTER = 15_000;

/** Waits longer before each further attempt to reconnect. */
export class ReconnectTimer extends Disposable {
  private delay = FIRST_DELAY;
  /** Milliseconds since 1970; 0 while no attempt is due. */
  private deadline = 0;
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.fire()));

  /** The timer goes on unless `reconnect` stops it. */
  constructor(private readonly reconnect: () => void) {
    super();
  }

  start(): void {
    if (this.timer.isActive()) return;
    const wait = this.delay + Math.round(Math.random() * MAX_JITTER);
    this.deadline = nowMs() + wait;
    this.timer.start(wait);
  }

  stop(): void {
    this.timer.stop();
    this.deadline = 0;
  }

  reset(): void {
    this.stop();
    this.delay = FIRST_DELAY;
  }

  isActive(): boolean {
    return this.deadline > 0;
  }

  getRemainingTime(): number {
    return this.deadline - nowMs();
  }

  /** An attempt ahead of time, after which the waits begin anew. The next one is due in any case, so that commands wait for it. */
  fireIfActive(): void {
    if (!this.isActive()) return;
    this.delay = FIRST_DELAY;
    this.fire();
    this.start();
  }

  private fire(): void {
    this.delay = Math.min(this.delay * 2, MAX_DELAY);
    this.reconnect();
    if (this.isActive()) this.start();
  }
}
