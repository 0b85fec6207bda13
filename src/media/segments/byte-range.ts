/** An inclusive byte range. Without an end (Infinity) it runs to the end of the resource. */
export class ByteRange {
  readonly length: number;

  constructor(
    readonly start: number,
    readonly end = Number.POSITIVE_INFINITY,
  ) {
    this.length = end - start + 1;
  }

  /** Writes the range as request parameters and manifests have it: "0-999", "500-". */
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
