/*
 * Runs a callback at the next animation frame, once per start. The frame's handle is the shared
 * state: nonzero means that a request is waiting. `start` replaces such a request, while
 * `startIfIdle` keeps it.
 */
import { Disposable } from '../events/disposable';
import { nowMs } from '../page/page-clock';

/** Calls back with the current time at the next animation frame. */
export class AnimationFrameTimer<Context = unknown> extends Disposable {
  private handle = 0;

  constructor(
    private readonly callback: (this: Context, now: number) => void,
    private readonly frameWindow: Window = window,
    private readonly context?: Context,
  ) {
    super();
  }

  start(): void {
    this.stop();
    this.handle = this.frameWindow.requestAnimationFrame(() => {
      // Cleared before the callback runs, so that the callback can start the timer again for the
      // following frame without its new handle being lost.
      this.handle = 0;
      this.callback.call(this.context as Context, nowMs());
    });
  }

  startIfIdle(): void {
    if (!this.isActive()) this.start();
  }

  stop(): void {
    if (this.handle) this.frameWindow.cancelAnimationFrame(this.handle);
    this.handle = 0;
  }

  isActive(): boolean {
    return this.handle !== 0;
  }

  protected override releaseResources(): void {
    this.stop();
    super.releaseResources();
  }
}
