/*
 * A stream that has been live for many hours plays with lower times than its own, but the player may report the
 * stream's own times. So there are two time lines, both in seconds. The compiler refuses a time of the wrong one; plain
 * numbers fit both. `player/video/seeking.ts` converts between them.
 */

/** A time as the media element, the loader and the manifest use it. */
export type MediaTime = number & { readonly timeLine?: 'media' };

/** A time as viewers, host pages, cue ranges and modules see it. */
export type PlayerTime = number & { readonly timeLine?: 'player' };

/** Whether a start time is in seconds since 1970, as it may be for live videos, and not a position in the video. */
export const isClockTime = (seconds: number) => seconds > 1_000_000_000;
