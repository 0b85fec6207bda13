import { Disposable } from '../../../base/events/disposable';
import { nowMs } from '../../../base/page/page-clock';
import { OneShotTimer } from '../../../base/timing/timers';

/** Calls back when it has run for so many milliseconds in all. */
export class PausableTimeout extends Disposable {
  private elapsed = 0;
  /** 0 while it doesn't run. */
  private startedAt = 0;
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.callback()));

  constructor(
    private readonly callback: () => void,
    private readonly delay: number,
  ) {
    super();
  }

  start(): void {
    if (this.startedAt || this.isDisposed()) return;
    this.startedAt = nowMs();
    this.timer.start(Math.max(this.delay - this.elapsed, 0));
  }

  pause(): void {
    if (!this.startedAt) return;
    this.elapsed += nowMs() - this.startedAt;
    this.startedAt = 0;
    this.timer.stop();
  }
}
