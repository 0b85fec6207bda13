import { wrapWithErrorLogging } from '../logging/error-log';
import { startPatience } from '../net/patience';
import { OneShotTimer } from './timers';

/**
 * A timer for the time after which the player gives something up. Phones stop pages in the background: that time hardly
 * counts.
 */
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
