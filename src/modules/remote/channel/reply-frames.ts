/**
 * Splits a reply that is still arriving into frames. A frame consists of the content's length in UTF-16 units, a line
 * feed, and the content.
 */
export class ReplyFrames {
  private position = 0;

  /**
   * Returns the next frame, or undefined if it isn't complete yet. `text`: the whole reply so far. Throws an error if
   * the frame has no length.
   */
  readNext(text: string): string | undefined {
    const lineEnd = text.indexOf('\n', this.position);
    const length = text.slice(this.position, lineEnd < 0 ? undefined : lineEnd);
    if (!/^\d*$/.test(length) || (lineEnd >= 0 && !length)) throw new Error('A frame without a length');
    const start = lineEnd + 1;
    const end = start + Number(length);
    if (lineEnd < 0 || end > text.length) return undefined;
    this.position = end;
    return text.slice(start, end);
  }

  /** Whether a reply that has ended was read completely. */
  isAtEnd(text: string): boolean {
    return this.position === text.length;
  }
}
