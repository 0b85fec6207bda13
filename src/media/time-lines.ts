/*
 * There are two time lines, both in seconds. A stream that has been live for many hours plays with lower times than its
 * own, but the player may report the stream's own times. The compiler refuses a time of the wrong line. Plain numbers
 * fit both. `player/video/seeking.ts` converts between them.
 */

/** A time as the media element, the loader and the manifest use it. */
export type MediaTime = number & { readonly timeLine?: 'media' };

/** A time as viewers, host pages, cue ranges and modules see it. */
export type PlayerTime = number & { readonly timeLine?: 'player' };

/**
 * Whether a start time is in seconds since 1970, and not a position in the video. Pages may pass such a time for live
 * videos.
 */
export const isClockTime = (seconds: number) => seconds > 1_000_000_000;
