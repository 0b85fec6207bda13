export const AdBreakKind = {
  Preroll: 1,
  /** At a time within the content. */
  Midroll: 2,
  Postroll: 3,
  /** At a time that doesn't depend on the content. */
  Independent: 5,
} as const;

/** The position of an ad break. */
export class AdBreakPosition {
  /** `offset`: in seconds. */
  constructor(
    readonly kind: number,
    readonly offset?: number,
  ) {
    const needsOffset = kind === AdBreakKind.Midroll || kind === AdBreakKind.Independent;
    if (needsOffset && !(typeof offset === 'number' && offset >= 0)) throw new Error('Must have valid offset');
    if (!needsOffset && offset !== undefined) throw new Error('Must not have offset');
  }

  /** Returns seconds, or a fixed number for the kinds of breaks that have no offset. */
  getAdBreakOffset(): number {
    if (this.offset !== undefined) return this.offset;
    if (this.kind === AdBreakKind.Preroll) return 0;
    return this.kind === AdBreakKind.Postroll ? -1 : -100;
  }
}
