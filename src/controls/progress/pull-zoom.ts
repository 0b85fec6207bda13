import { Disposable } from '../../base/events/disposable';
import { nowMs } from '../../base/page/page-clock';
import { AnimationFrameTimer } from '../../base/timing/animation-frame-timer';
import type { ProgressBar } from './progress-bar';

/** During a drag, the pointer must move up by more than this many pixels before the bar follows. */
const DEAD_ZONE = 10;
const SCROLL_PIXELS_PER_MS = 0.3;
const COLLAPSE_MS = 200;

/**
 * Zooms the progress bar of a long video: if the viewer drags the play head upwards, the bar gets higher and zooms in.
 * If the pointer reaches an end of the zoomed bar, the bar scrolls.
 */
export class PullZoom extends Disposable {
  private startY = 0;
  private scrollDirection = 0;
  private runStep: () => boolean = () => false;
  private readonly frames = this.registerDisposable(
    new AnimationFrameTimer(() => {
      if (this.runStep()) this.frames.start();
    }),
  );

  /** `onScroll` is called when the bar has scrolled, because the pointer is then at another time. */
  constructor(
    private readonly bar: ProgressBar,
    private readonly onScroll: () => void,
  ) {
    super();
  }

  startDrag(y: number): void {
    this.frames.stop();
    this.startY = y;
  }

  drag(y: number): void {
    const { geometry } = this.bar;
    if (geometry.canZoom()) this.pull(this.startY - y - DEAD_ZONE, geometry.pointerFraction, geometry.pointerX);
    const { zoomOffset, maxOffset, pointer, visibleWidth } = geometry;
    const isAtRight = zoomOffset < maxOffset && pointer >= visibleWidth;
    const direction = zoomOffset > 0 && pointer <= 0 ? -1 : Number(isAtRight);
    if (direction !== this.scrollDirection) this.scroll(direction);
  }

  endDrag(): void {
    this.scrollDirection = 0;
    this.frames.stop();
    if (this.bar.geometry.pullHeight) this.collapse();
  }

  private pull(height: number, fraction: number, x: number): void {
    const { geometry } = this.bar;
    const previousHeight = geometry.pullHeight;
    geometry.pull(height, fraction, x);
    if (geometry.pullHeight !== previousHeight) this.bar.layoutProgressBar();
  }

  private scroll(direction: number): void {
    const { geometry } = this.bar;
    const startOffset = geometry.zoomOffset;
    this.scrollDirection = direction;
    this.frames.stop();
    if (!direction) return;
    this.animate((elapsed) => {
      geometry.scrollTo(startOffset + direction * elapsed * SCROLL_PIXELS_PER_MS);
      this.bar.layoutProgressBar();
      this.onScroll();
      return geometry.zoomOffset > 0 && geometry.zoomOffset < geometry.maxOffset;
    });
  }

  /**
   * After a drag, lets the bar shrink back to its normal height. The play head glides from the pointer to its place on
   * the normal bar.
   */
  private collapse(): void {
    const { geometry } = this.bar;
    const startHeight = geometry.pullHeight;
    const startX = geometry.pointerX;
    this.animate((elapsed) => {
      const done = elapsed < COLLAPSE_MS ? 1 - (1 - elapsed / COLLAPSE_MS) ** 3 : 1;
      const played = this.bar.playedFraction;
      this.pull((1 - done) * startHeight, played, startX + done * (played * geometry.visibleWidth - startX));
      return done < 1;
    });
  }

  /** Runs `step` in each frame until it returns false. */
  private animate(step: (elapsed: number) => boolean): void {
    const startTime = nowMs();
    this.runStep = () => step(nowMs() - startTime);
    this.frames.start();
  }
}
