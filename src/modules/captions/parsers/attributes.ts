import { isColorText } from '../windows/caption-cues';

type FieldOf<T> = {
  [K in keyof T]-?: readonly [attribute: string, field: K, read: (text: string) => T[K] | undefined];
}[keyof T];

/** Which attribute of a file sets which field. What its reader doesn't understand leaves the field alone. */
export type FieldTable<T> = readonly FieldOf<T>[];

export function readFields<T extends object>(element: Element, table: FieldTable<T>, target: T): T {
  for (const [attribute, field, read] of table) {
    const text = element.getAttribute(attribute);
    const value = text === null ? undefined : read(text);
    if (value !== undefined) target[field] = value;
  }
  return target;
}

/** Captions that start at no number would lose the player's list of cues its order. */
function toFinite(value: number): number | undefined {
  return Number.isFinite(value) ? value : undefined;
}

export function readInteger(text: string | null): number | undefined {
  return toFinite(Number.parseInt(text ?? '', 10));
}

export function readDecimal(text: string | null): number | undefined {
  return toFinite(Number.parseFloat(text ?? ''));
}

/** Seconds as whole milliseconds. */
export function readSeconds(text: string | null): number | undefined {
  return toFinite(Math.round(1000 * Number.parseFloat(text ?? '')));
}

export function readColor(text: string | null): string | undefined {
  return isColorText(text) ? text : undefined;
}

/** Rows or columns: a file can't have the page measure endless lines. */
export function readCount(text: string): number | undefined {
  const count = readInteger(text);
  return count === undefined ? undefined : Math.min(Math.max(count, 0), 100);
}

/** Bottom centre for what is no point of the grid. */
export function readAnchorPoint(text: string): number | undefined {
  const point = readInteger(text);
  return point === undefined || (point >= 0 && point <= 8) ? point : 7;
}

/** A reader for numbers that the file writes in its own way. */
export function convert(
  read: (text: string) => number | undefined,
  toValue: (value: number) => number,
): (text: string) => number | undefined {
  return (text) => {
    const value = read(text);
    return value === undefined ? undefined : toValue(value);
  };
}
