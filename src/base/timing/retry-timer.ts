import { OneShotTimer } from './timers';

const FIRST_WAIT = 5000;
const LONGEST_WAIT = 120_000;

/** Tells when to ask again for what the network didn't bring: at the latest when the browser is back online. */
export class RetryTimer extends OneShotTimer {
  /** How often in a row that was needed. */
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

  /** Each further time in a row takes up to twice as long. */
  startAfterFailure(): void {
    const wait = Math.min(FIRST_WAIT * 2 ** this.failureCount++, LONGEST_WAIT);
    // Many players may have lost the same service at once.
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
