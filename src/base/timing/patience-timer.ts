import { wrapWithErrorLogging } from '../logging/error-log';
import { startPatience } from '../net/patience';
import { OneShotTimer } from './timers';

/** Tells when to give something up. Time in which the page stood still doesn't count. */
export class PatienceTimer extends OneShotTimer {
  private endPatience: (() => void) | undefined;

  override start(delay = 0): void {
    this.stop();
    const onEnd = wrapWithErrorLogging(() => this.fireTimerNow());
    this.endPatience = startPatience(onEnd, delay);
  }

  override stop(): void {
    this.endPatience?.();
    this.endPatience = undefined;
  }

  override isActive(): boolean {
    return this.endPatience !== undefined;
  }
}
