/*
 * A stream that has been live for many hours plays with lower times than its own, but the player may tell the stream's
 * own. So there are two time lines, both in seconds. Whoever mixes them up hears it from the compiler; plain numbers fit
 * both. The player's seeking turns one into the other.
 */

/** As the media element, the loader and the manifest count. */
export type MediaTime = number & { readonly timeLine?: 'media' };

/** As viewers, the page, cue ranges and modules count. */
export type PlayerTime = number & { readonly timeLine?: 'player' };

/** A live video may be asked to begin at a second of the wall clock, which is no place on either time line. */
export const isClockTime = (seconds: number) => seconds > 1_000_000_000;
