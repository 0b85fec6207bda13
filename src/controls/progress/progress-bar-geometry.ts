const clamp = (value: number, low: number, high: number) => Math.max(low, Math.min(high, value));

/** Where the times of the range lie on the bar. All in pixels, except for fractions of the whole range. */
export class ProgressBarGeometry {
  visibleWidth = 0;
  /** How many times wider than the visible part the whole bar is. */
  zoomFactor = 1;
  /** What of the whole bar is hidden on the left. */
  zoomOffset = 0;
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

  getFractionAt(x: number): number {
    return this.visibleWidth ? (x + this.zoomOffset) / this.scaledWidth : 0;
  }

  getPosition(fraction: number): number {
    return fraction * this.scaledWidth - this.zoomOffset;
  }

  /** Zooms in or out so that the fraction lies at `x`, as far as the ends of the bar allow. */
  zoom(factor: number, fraction: number, x: number): void {
    this.zoomFactor = factor;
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
