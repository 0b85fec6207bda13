export const AdBreakKind = {
  Preroll: 1,
  /** At a time within the video. */
  Midroll: 2,
  Postroll: 3,
  /** At a time within the video, in addition to the other breaks. */
  Independent: 5,
} as const;

/** The position of an ad break. */
export class AdBreakPosition {
  /** `offset`: the break's time in the video in seconds, only for `Midroll` and `Independent`. */
  constructor(
    readonly kind: number,
    readonly offset?: number,
  ) {
    const needsOffset = kind === AdBreakKind.Midroll || kind === AdBreakKind.Independent;
    if (needsOffset && !(typeof offset === 'number' && offset >= 0)) throw new Error('Must have valid offset');
    if (!needsOffset && offset !== undefined) throw new Error('Must not have offset');
  }

  /** Returns the break's time in the video in seconds: 0 for a break before it, -1 for one after it. */
  getAdBreakOffset(): number {
    if (this.offset !== undefined) return this.offset;
    if (this.kind === AdBreakKind.Preroll) return 0;
    return this.kind === AdBreakKind.Postroll ? -1 : -100;
  }
}
