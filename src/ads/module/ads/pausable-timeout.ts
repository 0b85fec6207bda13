import { Disposable } from '../../../base/events/disposable';
import { runningMs } from '../../../base/page/page-clock';
import { PatienceTimer } from '../../../base/timing/patience-timer';

/** Runs the callback after `delay` milliseconds. Pauses don't count. */
export class PausableTimeout extends Disposable {
  private elapsed = 0;
  /** When the timeout last started or went on, in milliseconds. Undefined while it is paused. */
  private startedAt: number | undefined;
  private readonly timer = this.registerDisposable(new PatienceTimer(() => this.callback()));

  constructor(
    private readonly callback: () => void,
    private readonly delay: number,
  ) {
    super();
  }

  start(): void {
    if (this.startedAt !== undefined || this.isDisposed()) return;
    this.startedAt = runningMs();
    this.timer.start(Math.max(this.delay - this.elapsed, 0));
  }

  pause(): void {
    if (this.startedAt === undefined) return;
    this.elapsed += runningMs() - this.startedAt;
    this.startedAt = undefined;
    this.timer.stop();
  }
}
