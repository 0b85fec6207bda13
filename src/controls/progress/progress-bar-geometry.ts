import { clamp } from '../../base/values/geometry';
import { SeekRange } from '../../base/values/seek-range';

/** The bar of a video shorter than this can't be zoomed. */
const MIN_ZOOM_SECONDS = 3600;
const MAX_PULL = 40;
const MAX_PULL_BIG = 60;
/** Height of the texts above the bar of a long video, in pixels. */
const SIGNS_HEIGHT = 20;

/**
 * Converts between times and positions on the progress bar. In a long video, the viewer can drag the play head upwards:
 * the bar gets higher and zooms in, up to one second per pixel. Positions are in pixels, fractions refer to the whole
 * bar.
 */
export class ProgressBarGeometry {
  /** The part of the video in which the viewer can seek. */
  range = new SeekRange(0, 0);
  bigMode = false;
  visibleWidth = 0;
  /** How many times wider the whole bar is than its visible part. */
  zoomFactor = 1;
  /** How many pixels of the bar are hidden to the left of the visible part. */
  zoomOffset = 0;
  /** How many pixels the viewer has pulled the bar up. */
  pullHeight = 0;
  /**
   * The pointer's distance from the visible left edge in pixels. Negative or too large if the pointer is outside the
   * bar.
   */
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

  /** Returns how far the viewer has pulled the bar up, from 0 to 1. */
  get pulledShare(): number {
    return this.pullHeight / this.maxPull;
  }

  /** Returns by how many pixels the preview pictures must move up during a drag, to make room for the bar. */
  get lift(): number {
    return this.canZoom() ? this.pullHeight + SIGNS_HEIGHT : 0;
  }

  /**
   * Pulls the bar up to this height, and zooms it accordingly. `fraction` of the video stays at the position `x`, as
   * far as the bar's ends allow.
   */
  pull(height: number, fraction: number, x: number): void {
    this.pullHeight = clamp(height, 0, this.maxPull);
    const secondsPerPixel = Math.max(this.range.getLength() / this.visibleWidth, 1);
    this.zoomFactor = 1 + this.pulledShare * (secondsPerPixel - 1);
    this.scrollTo(fraction * this.scaledWidth - x);
  }

  scrollTo(offset: number): void {
    this.zoomOffset = clamp(offset, 0, this.maxOffset);
  }

  /**
   * Stretches an element, which is as wide as the bar, from one fraction to the other. Uses a transform, because the
   * browser then needs no new layout.
   */
  drawRange({ style }: HTMLElement, from: number, to: number): void {
    const { left, width } = this.getSpan(from, to);
    style.transform = `translateX(${left}px) scaleX(${this.visibleWidth ? width / this.visibleWidth : 0})`;
  }

  /** Returns position and width of the visible part between two fractions of the bar. */
  getSpan(from: number, to: number): { left: number; width: number } {
    const left = clamp(this.getPosition(from), 0, this.visibleWidth);
    return { left, width: Math.max(0, clamp(this.getPosition(to), 0, this.visibleWidth) - left) };
  }
}
