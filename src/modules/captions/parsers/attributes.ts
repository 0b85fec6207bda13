import { isColorText } from '../windows/caption-cues';

type FieldOf<T> = {
  [K in keyof T]-?: readonly [attribute: string, field: K, read: (text: string) => T[K] | undefined];
}[keyof T];

/** Which attribute of an element sets which field. If `read` returns undefined, the field stays as it was. */
export type FieldTable<T> = readonly FieldOf<T>[];

export function readFields<T extends object>(element: Element, table: FieldTable<T>, target: T): T {
  for (const [attribute, field, read] of table) {
    const text = element.getAttribute(attribute);
    const value = text === null ? undefined : read(text);
    if (value !== undefined) target[field] = value;
  }
  return target;
}

/**
 * Returns the number, or undefined if it is infinite or NaN. As times of cues, such values would break the order of the
 * player's list.
 */
function toFinite(value: number): number | undefined {
  return Number.isFinite(value) ? value : undefined;
}

export function readInteger(text: string | null): number | undefined {
  return toFinite(Number.parseInt(text ?? '', 10));
}

export function readDecimal(text: string | null): number | undefined {
  return toFinite(Number.parseFloat(text ?? ''));
}

/** Reads seconds, and returns whole milliseconds. */
export function readSeconds(text: string | null): number | undefined {
  return toFinite(Math.round(1000 * Number.parseFloat(text ?? '')));
}

export function readColor(text: string | null): string | undefined {
  return isColorText(text) ? text : undefined;
}

/** Reads a number of rows or columns. Limits it to 100, so that the page never measures endless lines. */
export function readCount(text: string): number | undefined {
  const count = readInteger(text);
  return count === undefined ? undefined : Math.min(Math.max(count, 0), 100);
}

/** Reads the number of an anchor point. An invalid number becomes 7, the bottom centre. */
export function readAnchorPoint(text: string): number | undefined {
  const point = readInteger(text);
  return point === undefined || (point >= 0 && point <= 8) ? point : 7;
}

/** Makes a reader that converts numbers, for instance percent to fractions. */
export function convert(
  read: (text: string) => number | undefined,
  toValue: (value: number) => number,
): (text: string) => number | undefined {
  return (text) => {
    const value = read(text);
    return value === undefined ? undefined : toValue(value);
  };
}
