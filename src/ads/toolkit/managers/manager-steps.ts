import { Disposable } from '../../../base/events/disposable';
import { logError } from '../../../base/logging/error-log';
import { clearGuardedTimeout, setGuardedTimeout, type TimerHandle } from '../../../base/timing/timers';
import { getAdsSdkFlags } from '../core/settings';

/** Runs delayed steps of a manager. Once it is disposed, the remaining steps are cancelled. */
export class ManagerSteps extends Disposable {
  private readonly timers = new Set<TimerHandle>();

  /** Runs the step asynchronously, because the caller may still be handling events of the previous ad. */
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
