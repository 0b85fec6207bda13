import { Disposable } from '../../base/events/disposable';
import { AnimationFrameTimer } from '../../base/timing/animation-frame-timer';
import type { SeekRange } from '../../base/values/seek-range';
import type { ProgressBarGeometry } from './progress-bar-geometry';

/** Shorter videos are precise enough without. */
const MIN_SECONDS = 3600;
const MAX_PULL = 40;
const MAX_PULL_BIG = 60;
/** The pointer moves up by this much before it pulls. */
const DEAD_ZONE = 10;
/** Above the bar stand the times of its ends, or a hint that it can be pulled. */
const SIGNS_HEIGHT = 20;
const SCROLL_PIXELS_PER_MS = 0.3;
const COLLAPSE_MS = 200;

/** The progress bar as its zoom sees it. */
export interface ZoomableBar {
  readonly geometry: ProgressBarGeometry;
  readonly range: SeekRange;
  readonly bigMode: boolean;
  readonly playedFraction: number;
  layoutProgressBar(): void;
  seekToPointer(): void;
}

/**
 * Whoever drags the play head of a long video upwards pulls the bar up with it. The higher, the closer it zooms in, up to
 * one second per pixel; at its ends the zoomed bar scrolls.
 */
export class PullZoom extends Disposable {
  /** Pixels by which the bar is higher than usual. */
  pullHeight = 0;
  private startY = 0;
  private scrollDirection = 0;
  private runStep: () => boolean = () => false;
  private readonly frames = this.registerDisposable(
    new AnimationFrameTimer(() => {
      if (this.runStep()) this.frames.start();
    }),
  );

  constructor(private readonly bar: ZoomableBar) {
    super();
  }

  /** From 0 to 1. */
  private get pulled(): number {
    return this.pullHeight / this.maxPull;
  }

  isPulling(): boolean {
    return this.pulled > 0.1;
  }

  showsMinutes(): boolean {
    return this.pulled > 0.2;
  }

  isAvailable(): boolean {
    return this.bar.range.getLength() >= MIN_SECONDS;
  }

  /** How much higher than usual the previews of a drag stand. */
  get lift(): number {
    return this.isAvailable() ? this.pullHeight + SIGNS_HEIGHT : 0;
  }

  startDrag(y: number): void {
    this.frames.stop();
    this.startY = y;
  }

  drag(y: number): void {
    const { geometry } = this.bar;
    if (this.isAvailable()) {
      this.pull(this.startY - y - DEAD_ZONE, geometry.pointerX, geometry.pointerFraction);
    }
    const { zoomOffset, maxOffset, pointer, visibleWidth } = geometry;
    const isAtRight = zoomOffset < maxOffset && pointer >= visibleWidth;
    const direction = zoomOffset > 0 && pointer <= 0 ? -1 : Number(isAtRight);
    if (direction !== this.scrollDirection) this.scroll(direction);
  }

  endDrag(): void {
    this.scrollDirection = 0;
    this.frames.stop();
    if (this.pullHeight) this.collapse();
  }

  private get maxPull(): number {
    return this.bar.bigMode ? MAX_PULL_BIG : MAX_PULL;
  }

  /** Keeps the fraction under the position. */
  private pull(height: number, position: number, fraction: number): void {
    const { geometry, range } = this.bar;
    const previousHeight = this.pullHeight;
    this.pullHeight = Math.max(0, Math.min(height, this.maxPull));
    const secondsPerPixel = Math.max(range.getLength() / geometry.visibleWidth, 1);
    geometry.zoom(1 + this.pulled * (secondsPerPixel - 1), fraction, position);
    if (this.pullHeight !== previousHeight) this.bar.layoutProgressBar();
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
      this.bar.seekToPointer();
      return geometry.zoomOffset > 0 && geometry.zoomOffset < geometry.maxOffset;
    });
  }

  /** The play head glides from the pointer to where it is without the zoom. */
  private collapse(): void {
    const { geometry } = this.bar;
    const startHeight = this.pullHeight;
    const startX = geometry.pointerX;
    this.animate((elapsed) => {
      const done = elapsed < COLLAPSE_MS ? 1 - (1 - elapsed / COLLAPSE_MS) ** 3 : 1;
      const played = this.bar.playedFraction;
      const x = startX + done * (played * geometry.visibleWidth - startX);
      this.pull((1 - done) * startHeight, x, played);
      return done < 1;
    });
  }

  /** Runs the step in each frame for as long as it answers true. */
  private animate(step: (elapsed: number) => boolean): void {
    const startTime = Date.now();
    this.runStep = () => step(Date.now() - startTime);
    this.frames.start();
  }
}
