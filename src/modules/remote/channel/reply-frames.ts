/**
 * Cuts a reply that is still arriving into its frames: the length of the content in UTF-16 units, a line feed, and the
 * content.
 */
export class ReplyFrames {
  private position = 0;

  /** The next frame that is complete in all the text so far; undefined when more of it must come. Throws without any. */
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

  /** Whether nothing is left of a reply that has ended. */
  isAtEnd(text: string): boolean {
    return this.position === text.length;
  }
}
