import type { Size } from '../../base/values/geometry';

/** The place of a tile in the wall, in pixels. */
export interface TilePlace {
  left: number;
  top: number;
  width: number;
  height: number;
  /** Seconds until the tile appears. The tiles appear diagonal by diagonal. */
  delay: number;
}

export interface WallLayout extends Size {
  /** The tiles of the first column, then those of the second, and so on. */
  tiles: TilePlace[];
}

/** The smallest size of a tile if there are several. */
const TILE: Size = { width: 192, height: 108 };
/** In pixels. The text on a lower tile couldn't be read. */
const MINIMUM_HEIGHT = 45;
const GAP = 4;
const MAX_SCALE = 2;
/** After scaling, each side of the wall may grow by up to this factor to fill the area. */
const MAX_STRETCH = 1.21;

/** Returns as many tiles as fit into the area, but at most `count`. If even one would be too small, there are none. */
export function computeWallLayout(area: Size, count: number): WallLayout {
  const { columns, rows } = chooseGrid(area, count);
  const grid = { width: columns * TILE.width, height: rows * TILE.height };
  const scale = Math.min(area.width / grid.width, area.height / grid.height, MAX_SCALE);
  const width = stretch(grid.width * scale, area.width);
  const height = stretch(grid.height * scale, area.height);

  const tiles: TilePlace[] = [];
  if (height < MINIMUM_HEIGHT) return { width, height, tiles };
  for (let column = 0; column < columns; column++) {
    const [left, tileWidth] = divide(width, columns, column);
    for (let row = 0; row < rows; row++) {
      const [top, tileHeight] = divide(height, rows, row);
      tiles.push({ left, top, width: tileWidth, height: tileHeight, delay: (column + row) / 10 });
    }
  }
  return { width, height, tiles };
}

/** Adds columns and rows in turn, so that the grid gets about the shape of the area. */
function chooseGrid(area: Size, count: number): { columns: number; rows: number } {
  const shape = area.width / area.height;
  const tileShape = TILE.width / TILE.height;
  let columns = 1;
  let rows = 1;
  for (;;) {
    const free = count - columns * rows;
    const hasRoomForColumn = (columns + 1) * TILE.width <= area.width && free >= rows;
    const hasRoomForRow = (rows + 1) * TILE.height <= area.height && free >= columns;
    const tooWide = (((columns + 1) / rows) * tileShape) / shape;
    const tooHigh = shape / ((columns / (rows + 1)) * tileShape);
    if (hasRoomForRow && (tooWide > tooHigh || !hasRoomForColumn)) rows++;
    else if (hasRoomForColumn) columns++;
    else return { columns, rows };
  }
}

function stretch(side: number, available: number): number {
  const factor = Math.min(Math.max(available / side || 1, 1), MAX_STRETCH);
  return Math.floor(Math.min(available, side * factor));
}

/** Divides a length into equal parts with gaps between them. Returns start and length of the part at `index`. */
function divide(length: number, parts: number, index: number): [start: number, length: number] {
  const start = Math.floor(((length + GAP) * index) / parts);
  return [start, Math.floor(((length + GAP) * (index + 1)) / parts) - start - GAP];
}
