/** Calls `onTyped` when the viewer has typed the word, letter by letter. */
export class TypedWord {
  private typed = '';

  constructor(
    private readonly word: string,
    private readonly onTyped: () => void,
  ) {}

  /** Returns whether the key begins or continues the word. */
  handleKey(keyCode: number): boolean {
    const letter = String.fromCharCode(keyCode).toLowerCase();
    // Any key that isn't a letter interrupts the word.
    const isLetter = keyCode >= 65 && keyCode <= 90;
    const candidates = isLetter ? [this.typed + letter, letter] : [];
    this.typed = candidates.find((candidate) => this.word.startsWith(candidate)) ?? '';
    if (this.typed === this.word) this.onTyped();
    return this.typed !== '';
  }
}
