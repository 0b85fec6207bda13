import type { Rect } from '../../../player/app/application-context';
import type { AnchoredRegion, AnnotationRegion } from '../annotation';

/** The picture size that the percents of regions refer to. */
export const REFERENCE = { width: 640, height: 360 };

/** The area in which annotations are placed, in pixels of the picture. */
export interface RegionFrame {
  readonly rect: Rect;
  /** Places are measured from the corner of this region. If it is null, they are measured from the corner of `rect`. */
  readonly anchor: AnnotationRegion | null;
}

type Scaling = Pick<AnnotationRegion, 'scaleSlopeX' | 'scaleSlopeY' | 'scaleDimension'>;

function getScaleFactor(rect: Rect, slope: number, dimension: string): number {
  const side = dimension === 'x' ? 'width' : 'height';
  return 1 + (rect[side] / REFERENCE[side] - 1) * slope;
}

/** Returns how much larger the region's horizontal sizes are than in the reference picture. */
export function xScaleFactor(rect: Rect, { scaleSlopeX, scaleDimension }: Scaling): number {
  return getScaleFactor(rect, scaleSlopeX, scaleDimension[0]);
}

export function yScaleFactor(rect: Rect, { scaleSlopeY, scaleDimension }: Scaling): number {
  return getScaleFactor(rect, scaleSlopeY, scaleDimension[1]);
}

/** Returns the region's place in pixels, moved into the frame if necessary. */
export function placeRegion(region: AnnotationRegion, frame: RegionFrame): Rect {
  const { left, top, width, height } = placeFreely(region, frame, region);
  const { rect } = frame;
  const [x, y] = [keepWithin(left, width, rect.left, rect.width), keepWithin(top, height, rect.top, rect.height)];
  return { left: x.start, top: y.start, width: x.length, height: y.length };
}

/** Returns the point that a bubble points to. It may be outside the frame. */
export function placeAnchorPoint(region: AnchoredRegion, frame: RegionFrame): { x: number; y: number } {
  const { left, top } = placeFreely(region, frame, { x: region.sx, y: region.sy });
  return { x: left, y: top };
}

function placeFreely(region: AnnotationRegion, { rect, anchor }: RegionFrame, at: { x: number; y: number }): Rect {
  const unitX = (REFERENCE.width * xScaleFactor(rect, region)) / 100;
  const unitY = (REFERENCE.height * yScaleFactor(rect, region)) / 100;
  const width = region.w * unitX;
  const height = region.h * unitY;
  const origin = anchor ? placeRegion(anchor, { rect, anchor: null }) : rect;
  return {
    left: origin.left + (fromEdge(region.px, rect.width - width) ?? at.x * unitX),
    top: origin.top + (fromEdge(region.py, rect.height - height) ?? at.y * unitY),
    width,
    height,
  };
}

/**
 * Returns the distance from the left or top edge. Negative `pixels` count from the opposite edge. Returns null if
 * `pixels` is 0: the place in percent applies then.
 */
function fromEdge(pixels: number, room: number): number | null {
  if (!pixels) return null;
  return pixels > 0 ? pixels : room + pixels;
}

function keepWithin(start: number, length: number, outerStart: number, outerLength: number) {
  if (length >= outerLength) return { start: outerStart, length: outerLength };
  return { start: Math.min(Math.max(start, outerStart), outerStart + outerLength - length), length };
}
