import type { Rect } from '../../../player/app/application-context';
import type { AnchoredRegion, AnnotationRegion } from '../annotation';

/** What regions are measured against. */
export const REFERENCE = { width: 640, height: 360 };

/** Where regions are placed, in pixels of the picture. */
export interface RegionFrame {
  readonly rect: Rect;
  /** The region from whose corner others are measured. */
  readonly anchor: AnnotationRegion | null;
}

type Scaling = Pick<AnnotationRegion, 'scaleSlopeX' | 'scaleSlopeY' | 'scaleDimension'>;

function getScaleFactor(rect: Rect, slope: number, dimension: string): number {
  const side = dimension === 'x' ? 'width' : 'height';
  return 1 + (rect[side] / REFERENCE[side] - 1) * slope;
}

/** How much larger than in the reference picture the region's horizontal measures are. */
export function xScaleFactor(rect: Rect, { scaleSlopeX, scaleDimension }: Scaling): number {
  return getScaleFactor(rect, scaleSlopeX, scaleDimension[0]);
}

export function yScaleFactor(rect: Rect, { scaleSlopeY, scaleDimension }: Scaling): number {
  return getScaleFactor(rect, scaleSlopeY, scaleDimension[1]);
}

/** In pixels. Kept within the frame. */
export function placeRegion(region: AnnotationRegion, frame: RegionFrame): Rect {
  const { left, top, width, height } = placeFreely(region, frame, region);
  const { rect } = frame;
  const [x, y] = [keepWithin(left, width, rect.left, rect.width), keepWithin(top, height, rect.top, rect.height)];
  return { left: x.start, top: y.start, width: x.length, height: y.length };
}

/** The point that a bubble comes from, wherever that is. */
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

/** Null for 0, which leaves the place to the percents. */
function fromEdge(pixels: number, room: number): number | null {
  if (!pixels) return null;
  return pixels > 0 ? pixels : room + pixels;
}

function keepWithin(start: number, length: number, outerStart: number, outerLength: number) {
  if (length >= outerLength) return { start: outerStart, length: outerLength };
  return { start: Math.min(Math.max(start, outerStart), outerStart + outerLength - length), length };
}
