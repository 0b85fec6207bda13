import { clamp } from '../../base/values/geometry';
import { SeekRange } from '../../base/values/seek-range';

/** Shorter videos are precise enough without a zoom. */
const MIN_ZOOM_SECONDS = 3600;
const MAX_PULL = 40;
const MAX_PULL_BIG = 60;
/** Above a bar that can be pulled stand the times of its ends, or a hint. */
const SIGNS_HEIGHT = 20;

/**
 * Where the times of the range lie on the bar. The viewer can pull the bar up: the higher, the closer it zooms in, up to
 * one second per pixel. All in pixels, except for fractions of the whole range.
 */
export class ProgressBarGeometry {
  /** What can be sought. */
  range = new SeekRange(0, 0);
  bigMode = false;
  visibleWidth = 0;
  /** How many times wider than the visible part the whole bar is. */
  zoomFactor = 1;
  /** What of the whole bar is hidden on the left. */
  zoomOffset = 0;
  /** By how much the bar is higher than usual. */
  pullHeight = 0;
  /** From the bar's visible left edge; may lie beside the bar. */
  pointer = 0;

  get scaledWidth(): number {
    return this.visibleWidth * this.zoomFactor;
  }

  get maxOffset(): number {
    return this.scaledWidth - this.visibleWidth;
  }

  get pointerX(): number {
    return clamp(this.pointer, 0, this.visibleWidth);
  }

  get pointerFraction(): number {
    return this.getFractionAt(this.pointerX);
  }

  get pointerTime(): number {
    return this.getTimeAt(this.pointerX);
  }

  getFractionAt(x: number): number {
    return this.visibleWidth ? (x + this.zoomOffset) / this.scaledWidth : 0;
  }

  getTimeAt(x: number): number {
    return this.range.getValueAtFraction(this.getFractionAt(x));
  }

  getPosition(fraction: number): number {
    return fraction * this.scaledWidth - this.zoomOffset;
  }

  canZoom(): boolean {
    return this.range.getLength() >= MIN_ZOOM_SECONDS;
  }

  private get maxPull(): number {
    return this.bigMode ? MAX_PULL_BIG : MAX_PULL;
  }

  /** The height as a share of what is possible. */
  get pulledShare(): number {
    return this.pullHeight / this.maxPull;
  }

  /** How much higher than usual the previews of a drag stand. */
  get lift(): number {
    return this.canZoom() ? this.pullHeight + SIGNS_HEIGHT : 0;
  }

  /** The fraction comes to lie at `x`, as far as the ends of the bar allow. */
  pull(height: number, fraction: number, x: number): void {
    this.pullHeight = clamp(height, 0, this.maxPull);
    const secondsPerPixel = Math.max(this.range.getLength() / this.visibleWidth, 1);
    this.zoomFactor = 1 + this.pulledShare * (secondsPerPixel - 1);
    this.scrollTo(fraction * this.scaledWidth - x);
  }

  scrollTo(offset: number): void {
    this.zoomOffset = clamp(offset, 0, this.maxOffset);
  }

  /** Stretches an element that is as wide as the bar from one fraction to the other. Costs no layout. */
  drawRange({ style }: HTMLElement, from: number, to: number): void {
    const { left, width } = this.getSpan(from, to);
    style.transform = `translateX(${left}px) scaleX(${this.visibleWidth ? width / this.visibleWidth : 0})`;
  }

  /** The visible part of what lies between the fractions. */
  getSpan(from: number, to: number): { left: number; width: number } {
    const left = clamp(this.getPosition(from), 0, this.visibleWidth);
    return { left, width: Math.max(0, clamp(this.getPosition(to), 0, this.visibleWidth) - left) };
  }
}
