import { Disposable } from '../events/disposable';
import { OneShotTimer } from './timers';

/** Runs steps one after the other, each in a task of its own: between them a slow phone answers the viewer. */
export class TaskSteps extends Disposable {
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.run()));
  private position = 0;

  /** After an error no further step runs. */
  constructor(
    private readonly steps: readonly (() => void)[],
    private readonly onError: (error: unknown) => void,
  ) {
    super();
    this.timer.start();
  }

  private run(): void {
    try {
      // In a hidden page nobody waits for an answer, and each timer takes a second.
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
