import { Disposable } from '../../../base/events/disposable';
import { logError } from '../../../base/logging/error-log';
import { clearGuardedTimeout, setGuardedTimeout, type TimerHandle } from '../../../base/timing/timers';
import { getAdsSdkFlags } from '../core/settings';

/** What a manager does later. Once it is disposed, none of it happens. */
export class ManagerSteps extends Disposable {
  private readonly timers = new Set<TimerHandle>();

  /** In a turn of its own: whoever calls may still be telling of the ad before. */
  runAsync(step: () => void): void {
    if (getAdsSdkFlags().isEnabled('use_async_run_for_execution_in_vak')) {
      const run = () => {
        if (!this.isDisposed()) step();
      };
      Promise.resolve().then(run).catch(logError);
    } else {
      this.runAfter(0, step);
    }
  }

  runAfter(milliseconds: number, step: () => void): void {
    const timer = setGuardedTimeout(() => {
      this.timers.delete(timer);
      step();
    }, milliseconds);
    this.timers.add(timer);
  }

  protected override releaseResources(): void {
    this.timers.forEach(clearGuardedTimeout);
    super.releaseResources();
  }
}
