import { wrapWithErrorLogging } from '../logging/error-log';
import { startPatience } from '../net/patience';
import { OneShotTimer } from './timers';

/** Timer for giving something up. Time in which phones stop the page in the background hardly counts. */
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
