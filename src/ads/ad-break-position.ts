export const AdBreakKind = {
  Preroll: 1,
  /** At an offset inside the content. */
  Midroll: 2,
  Postroll: 3,
  /** At an offset that doesn't depend on the content. */
  Independent: 5,
} as const;

/** Where an ad break stands. */
export class AdBreakPosition {
  /** `offset` in seconds. */
  constructor(
    readonly kind: number,
    readonly offset?: number,
  ) {
    const needsOffset = kind === AdBreakKind.Midroll || kind === AdBreakKind.Independent;
    if (needsOffset && !(typeof offset === 'number' && offset >= 0)) throw new Error('Must have valid offset');
    if (!needsOffset && offset !== undefined) throw new Error('Must not have offset');
  }

  /** Breaks without an offset have a number of their own. */
  getAdBreakOffset(): number {
    if (this.offset !== undefined) return this.offset;
    if (this.kind === AdBreakKind.Preroll) return 0;
    return this.kind === AdBreakKind.Postroll ? -1 : -100;
  }
}
