/** The missing seconds are divided by this: quiet audio has fewer bytes, so these may last longer than estimated. */
const QUIET_FACTOR = 3;
const SHORTEST_STEP = 0.1;

/** Returns how many seconds of audio to append at once, if this many are missing up to the end of the video. */
export const getAudioStep = (missingSeconds: number): number => Math.max(missingSeconds / QUIET_FACTOR, SHORTEST_STEP);
