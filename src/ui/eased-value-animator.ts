import { Disposable } from '../base/events/disposable';
import { nowMs } from '../base/page/page-clock';
import { AnimationFrameTimer } from '../base/timing/animation-frame-timer';
import { BezierCurve } from './easing';

/** Animates a number with a soft start and end, and passes it to the callback in every frame. */
export class EasedValueAnimator extends Disposable {
  private readonly curve = new BezierCurve(0, 0, 0.4, 0, 0.2, 1, 1, 1);
  private readonly frameTimer = this.registerDisposable(new AnimationFrameTimer(this.step, window, this));
  private from = 0;
  private to = 0;
  private duration = 0;
  private startTime = 0;

  constructor(private readonly callback: (value: number) => void) {
    super();
  }

  /** Starts an animation, which replaces a running one. The last value is exactly `to`. */
  start(from: number, to: number, duration: number): void {
    this.from = from;
    this.to = to;
    this.duration = duration;
    this.startTime = nowMs();
    this.step();
  }

  stop(): void {
    this.frameTimer.stop();
  }

  isMoving(): boolean {
    return this.frameTimer.isActive();
  }

  private step(): void {
    const t = this.curve.solveBezierT((nowMs() - this.startTime) / this.duration);
    const progress = Math.max(0, Math.min(this.curve.getBezierPointY(t), 1));
    if (progress < 1) this.frameTimer.start();
    this.callback(this.from + (this.to - this.from) * progress);
  }
}
