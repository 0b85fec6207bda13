export interface BoxSize {
  width: number;
  height: number;
}

export interface BoxEdges {
  top: number;
  right: number;
  bottom: number;
  left: number;
}

export interface BoxPlacement extends BoxSize {
  left: number;
  top: number;
  /** Bits that say how the box was changed, or at which edges it leaves the viewport. 256 if no viewport was given. */
  status: number;
}

/**
 * The bits for one direction. Callers combine the first four in the argument `overflow`, to say what to do if the box
 * leaves the viewport. The others are returned in `status`.
 */
interface AxisBits {
  move: number;
  /** Used with `move`: the box is only moved if its anchor is inside the viewport. */
  moveFromInside: number;
  resize: number;
  report: number;
  moved: number;
  resized: number;
  beforeStart: number;
  pastEnd: number;
}

const HORIZONTAL: AxisBits = {
  move: 1,
  moveFromInside: 64,
  resize: 16,
  report: 2,
  moved: 1,
  resized: 4,
  beforeStart: 16,
  pastEnd: 32,
};
const VERTICAL: AxisBits = {
  move: 4,
  moveFromInside: 128,
  resize: 32,
  report: 8,
  moved: 2,
  resized: 8,
  beforeStart: 64,
  pastEnd: 128,
};

const CORNER_BOTTOM = 1;
const CORNER_CENTER = 2;
const CORNER_RIGHT = 4;
const NO_VIEWPORT = 256;

/**
 * Places the given corner of a box at a point (`anchor`). The bits of `overflow` say what to do if the box then leaves
 * the viewport.
 */
export function positionBoxAtCoordinate(
  anchor: { x: number; y: number },
  { width, height }: BoxSize,
  corner = 0,
  margin?: BoxEdges | null,
  viewport?: BoxEdges | null,
  overflow = 0,
): BoxPlacement {
  let { x, y } = anchor;
  if (corner & CORNER_RIGHT) x -= width + (margin?.right ?? 0);
  else if (corner & CORNER_CENTER) x -= width / 2;
  else x += margin?.left ?? 0;
  if (corner & CORNER_BOTTOM) y -= height + (margin?.bottom ?? 0);
  else y += margin?.top ?? 0;

  if (!overflow) return { left: x, top: y, width, height, status: 0 };
  if (!viewport) return { left: x, top: y, width, height, status: NO_VIEWPORT };
  const horizontal = fitSpan(x, width, viewport.left, viewport.right, HORIZONTAL, overflow);
  const vertical = fitSpan(y, height, viewport.top, viewport.bottom, VERTICAL, overflow);
  return {
    left: horizontal.start,
    top: vertical.start,
    width: horizontal.size,
    height: vertical.size,
    status: horizontal.status | vertical.status,
  };
}

function fitSpan(anchor: number, length: number, low: number, high: number, bits: AxisBits, overflow: number) {
  let start = anchor;
  let size = length;
  let status = 0;
  const isInside = anchor >= low && anchor < high;
  const mayMove = Boolean(overflow & bits.move) && (isInside || !(overflow & bits.moveFromInside));

  if (mayMove && start < low) {
    start = low;
    status |= bits.moved;
  }
  if (overflow & bits.resize) {
    const end = start + size;
    if (start < low) {
      start = low;
      status |= bits.resized;
    }
    if (start + size > high) {
      size = Math.max(0, Math.min(high - start, end - low));
      status |= bits.resized;
    }
  }
  if (mayMove && start + size > high) {
    start = Math.max(high - size, low);
    status |= bits.moved;
  }
  if (overflow & bits.report) {
    if (start < low) status |= bits.beforeStart;
    if (start + size > high) status |= bits.pastEnd;
  }
  return { start, size, status };
}
