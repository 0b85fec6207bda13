import { OneShotTimer } from './timers';

const FIRST_WAIT = 5000;
const LONGEST_WAIT = 120_000;

/** A timer for repeating a failed request. When the browser comes back online, the timer fires at once. */
export class RetryTimer extends OneShotTimer {
  /** Number of failures in a row. */
  failureCount = 0;
  private readonly onOnline = () => {
    this.failureCount = 0;
    this.fireTimerNow();
  };

  constructor(callback: () => void, defaultDelay?: number) {
    super(() => {
      this.stop();
      callback();
    }, defaultDelay);
  }

  /** Starts the timer. The delay doubles with each failure in a row, up to two minutes. */
  startAfterFailure(): void {
    const wait = Math.min(FIRST_WAIT * 2 ** this.failureCount++, LONGEST_WAIT);
    // Shortens the delay at random, because the same failure may have hit many players at once.
    this.start(wait * (1 - Math.random() / 2));
  }

  override start(delay?: number): void {
    if (this.isDisposed()) return;
    super.start(delay);
    window.addEventListener('online', this.onOnline);
  }

  override stop(): void {
    super.stop();
    window.removeEventListener('online', this.onOnline);
  }
}
