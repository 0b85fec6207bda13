import { Disposable } from '../../../base/events/disposable';
import { nowMs } from '../../../base/page/page-clock';
import { OneShotTimer } from '../../../base/timing/timers';

const FIRST_DELAY = 5000;
const MAX_DELAY = 300_000;
/** Longest random delay. It keeps all clients from reconnecting at once when the service is back. */
const MAX_JITTER = 15_000;

/** Starts attempts to reconnect. The pauses between them get longer. */
export class ReconnectTimer extends Disposable {
  private delay = FIRST_DELAY;
  /** Time of the next attempt, in milliseconds as from `nowMs()`; 0 if none is planned. */
  private deadline = 0;
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.fire()));

  /** Calls `reconnect` for each attempt, and then plans the next one, unless `reconnect` has stopped the timer. */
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

  /**
   * If an attempt is planned, makes it now. Then plans another one, because commands are queued only while an attempt
   * is planned.
   */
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
