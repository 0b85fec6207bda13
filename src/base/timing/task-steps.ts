import { Disposable } from '../events/disposable';
import { OneShotTimer } from './timers';

/** Runs steps one after the other, each in its own task, so that a slow phone can react to the viewer in between. */
export class TaskSteps extends Disposable {
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.run()));
  private position = 0;

  /** If a step throws, `onError` is called, and no further step runs. */
  constructor(
    private readonly steps: readonly (() => void)[],
    private readonly onError: (error: unknown) => void,
  ) {
    super();
    this.timer.start();
  }

  private run(): void {
    try {
      // In a hidden page, runs all steps at once: nobody uses the page, and each timer would take a second.
      do this.steps[this.position++]();
      while (document.hidden && this.hasMore());
    } catch (error) {
      this.dispose();
      this.onError(error);
    }
    if (this.hasMore()) this.timer.start();
  }

  private hasMore(): boolean {
    return !this.isDisposed() && this.position < this.steps.length;
  }
}
