/** A range of bytes. `end` is the last byte in it, or Infinity if the range reaches the end of the file. */
export class ByteRange {
  readonly length: number;

  constructor(
    readonly start: number,
    readonly end = Number.POSITIVE_INFINITY,
  ) {
    this.length = end - start + 1;
  }

  /** Returns the range as requests and manifests write it: "0-999" or "500-". */
  toString(): string {
    return `${this.start}-${Number.isFinite(this.end) ? this.end : ''}`;
  }
}

export function byteRangeFromLength(start: number, length: number): ByteRange {
  return new ByteRange(start, start + length - 1);
}

export function parseByteRange(text: string | null | undefined): ByteRange | null {
  const parts = (text ?? '').split('-');
  if (parts.length !== 2) return null;
  const range = new ByteRange(Number.parseInt(parts[0], 10), Number.parseInt(parts[1], 10));
  return range.length > 0 ? range : null;
}
