/**
 * Evaluates cubic Bezier curves and inverts their x coordinate. For easing, x is the elapsed share
 * of time: `solveBezierT` turns it into `t`, and `getBezierPointY` turns that into progress.
 */
const PRECISION = 1e-6;
/**
 * Limits each of the two searches, so the result may be less exact than `PRECISION`.
 */
const MAX_STEPS = 8;

/** A cubic Bezier curve from (x0, y0) to (x3, y3). */
export class BezierCurve {
  constructor(
    public x0: number,
    public y0: number,
    public x1: number,
    public y1: number,
    public x2: number,
    public y2: number,
    public x3: number,
    public y3: number,
  ) {}

  clone(): BezierCurve {
    return new BezierCurve(this.x0, this.y0, this.x1, this.y1, this.x2, this.y2, this.x3, this.y3);
  }

  getBezierPointX(t: number): number {
    return interpolate(this.x0, this.x1, this.x2, this.x3, t);
  }

  getBezierPointY(t: number): number {
    return interpolate(this.y0, this.y1, this.y2, this.y3, t);
  }

  /**
   * Returns the parameter `t` at which the curve reaches this x. Looks for it by Newton's method, then by bisection.
   */
  solveBezierT(x: number): number {
    // A straight line gives the first guess. `x3` must differ from `x0`.
    let t = (x - this.x0) / (this.x3 - this.x0);
    if (t <= 0) return 0;
    if (t >= 1) return 1;
    let low = 0;
    let high = 1;
    let point = 0;
    for (let step = 0; step < MAX_STEPS; step++) {
      point = this.getBezierPointX(t);
      const slope = (this.getBezierPointX(t + PRECISION) - point) / PRECISION;
      if (Math.abs(point - x) < PRECISION) return t;
      // Dividing by a slope near 0 would throw `t` far off, so bisection takes over.
      if (Math.abs(slope) < PRECISION) break;
      if (point < x) low = t;
      else high = t;
      // For the curve 0, 0.4, 0.2, 1 and x = 0.5, the first guess 0.5 gives point 0.35 and slope
      // 0.6, so `t` becomes 0.75.
      t -= (point - x) / slope;
    }
    for (let step = 0; step < MAX_STEPS && Math.abs(point - x) > PRECISION; step++) {
      if (point < x) {
        low = t;
        t = (t + high) / 2;
      } else {
        high = t;
        t = (t + low) / 2;
      }
      point = this.getBezierPointX(t);
    }
    return t;
  }
}

function interpolate(p0: number, p1: number, p2: number, p3: number, t: number): number {
  // The ends are returned exactly, without rounding errors.
  if (t === 0) return p0;
  if (t === 1) return p3;
  const between = (a: number, b: number) => a + t * (b - a);
  const middle = between(p1, p2);
  return between(between(between(p0, p1), middle), between(middle, between(p2, p3)));
}
