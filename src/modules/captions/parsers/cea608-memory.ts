const ROWS = 15;
const COLUMNS = 32;

/** A piece of text that was on the screen. Rows and columns count from 1, times are microseconds. */
export interface Cea608Run {
  row: number;
  column: number;
  startTime: number;
  endTime: number;
  text: string;
}

interface Cea608Cell {
  character: string;
  /** Time in microseconds from which the character counts as shown. Set anew each time the text is passed on. */
  timestamp: number;
}

/** Empty places are undefined, or missing in the array. */
type Row = (Cea608Cell | undefined)[];

/** One of the screens that a caption decoder writes to. */
export class Cea608Memory {
  /** The cursor's row and column, counted from 1. */
  row = 1;
  column = 1;
  /** How many rows scroll up when a new line starts. The cursor's row is the last of them. 0 if no rows scroll. */
  depth = 0;
  private rows = makeRows(ROWS);

  reset(): void {
    this.clear();
    this.depth = 0;
    this.goHome();
  }

  clear(): void {
    this.rows = makeRows(ROWS);
  }

  goHome(): void {
    this.row = this.depth || 1;
    this.column = 1;
  }

  /** Writes a character at the cursor. In the last column, each character replaces the one before. */
  write(character: string, timestamp: number): void {
    this.cells[this.column - 1] = { character, timestamp };
    this.moveRight(1);
  }

  skip(): void {
    this.cells[this.column - 1] = undefined;
    this.moveRight(1);
  }

  moveRight(columns: number): void {
    this.column = Math.min(this.column + columns, COLUMNS);
  }

  backspace(): void {
    if (this.column > 1) this.cells[--this.column - 1] = undefined;
  }

  eraseToEndOfRow(): void {
    this.cells.splice(this.column - 1);
  }

  /** Moves the cursor to another row, together with all rows that scroll. */
  moveWindowTo(row: number): void {
    const { depth } = this;
    const target = Math.max(row, depth);
    const moved = this.rows.splice(this.row - depth, depth, ...makeRows(depth));
    this.rows.splice(target - depth, depth, ...moved);
    this.row = target;
  }

  scroll(): void {
    this.depth = Math.max(this.depth, 2);
    this.row = Math.max(this.row, 2);
    this.rows.splice(this.row - this.depth, 1);
    this.rows.splice(this.row - 1, 0, []);
    this.column = 1;
  }

  /** Sets how many rows scroll up, and clears the rows above them. */
  setDepth(depth: number): void {
    if (depth > this.row) return;
    this.depth = depth;
    this.rows.splice(0, this.row - depth, ...makeRows(this.row - depth));
  }

  stampAll(time: number): void {
    for (const cell of this.listCells()) cell.timestamp = time;
  }

  /** Clears the screen and returns its texts. A gap in a row begins a new text. */
  takeRuns(now: number): Cea608Run[] {
    const runs: Cea608Run[] = [];
    this.rows.forEach((cells, i) => {
      for (let column = 0; column < cells.length; column++) {
        const start = column;
        while (cells[column]) column++;
        if (column > start) runs.push(makeRun(cells.slice(start, column) as Cea608Cell[], i, start, now));
      }
    });
    this.clear();
    return runs;
  }

  /** Returns all rows as one text. They stay on the screen. The next call then reports only the time after `now`. */
  readScreen(now: number): Cea608Run[] {
    const starts = this.rows.map((cells) => cells.findIndex(Boolean));
    const row = starts.findIndex((start) => start >= 0);
    if (row < 0) return [];
    const column = Math.min(...starts.filter((start) => start >= 0));
    const lines = this.rows.slice(row).map((cells) => toText(cells.slice(column)));
    const run = { ...makeRun(this.listCells(), row, column, now), text: lines.join('\n').replace(/\s+$/, '') };
    this.stampAll(now);
    return [run];
  }

  private get cells(): Row {
    return this.rows[this.row - 1];
  }

  private listCells(): Cea608Cell[] {
    return ([] as Row).concat(...this.rows).filter((cell) => cell !== undefined);
  }
}

function makeRows(count: number): Row[] {
  return Array.from({ length: count }, () => []);
}

/** Joins neighbouring characters to one text. `row` and `column` of the first character count from 0. */
function makeRun(cells: Cea608Cell[], row: number, column: number, now: number): Cea608Run {
  const startTime = Math.min(now, ...cells.map(({ timestamp }) => timestamp));
  return { row: row + 1, column: column + 1, startTime, endTime: now, text: toText(cells) };
}

/** Joins the characters of a row. Empty places become spaces. */
function toText(cells: Row): string {
  return Array.from(cells, (cell) => cell?.character ?? ' ').join('');
}
