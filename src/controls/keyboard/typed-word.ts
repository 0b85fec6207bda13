/** Waits for a word that is typed letter by letter. */
export class TypedWord {
  private typed = '';

  constructor(
    private readonly word: string,
    private readonly onTyped: () => void,
  ) {}

  /** Answers whether the key belongs to the word. */
  handleKey(keyCode: number): boolean {
    const letter = String.fromCharCode(keyCode).toLowerCase();
    // The other keys of this range have no letters.
    const isLetter = keyCode >= 65 && keyCode <= 90;
    const candidates = isLetter ? [this.typed + letter, letter] : [];
    this.typed = candidates.find((candidate) => this.word.startsWith(candidate)) ?? '';
    if (this.typed === this.word) this.onTyped();
    return this.typed !== '';
  }
}
