/*
 * How long to wait for something before it is requested again. Keep the times in this order: while a page waits for
 * something, there must be time for a second try of its parts.
 */

/** Milliseconds to wait for the first message from a loaded frame. */
export const FRAME_ANSWER_PATIENCE = 3000;
/** Milliseconds to wait for a small script. */
export const SMALL_FILE_PATIENCE = 5000;
/** Milliseconds to wait for a large script or a style sheet. */
export const LARGE_FILE_PATIENCE = 8000;
/** Milliseconds that the page in the player's frame waits for its own script. */
export const PAGE_SCRIPT_PATIENCE = 10_000;
/** Milliseconds that the host page waits for the page in the player's frame. */
export const FRAME_PAGE_PATIENCE = 12_000;
/** Milliseconds that the app's page waits for the whole player. After that, the app gets an error. */
export const PLAYER_PATIENCE = 20_000;

/** Milliseconds before a failed file is requested again. After each further failure, the delay is twice as long. */
export const FIRST_RETRY_DELAY = 500;
export const LAST_RETRY_DELAY = 16_000;

const stepLength = 1000;

/**
 * Calls back after `patience` milliseconds, and returns a function that cancels this. Time in which the page is stopped
 * counts for a moment at most: phones stop pages in the background, and later fire all of their timers at once.
 */
export function startPatience(onEnd: () => void, patience: number): () => void {
  let timer: number;
  const wait = (left: number) => {
    const start = performance.now();
    const step = Math.min(left, stepLength);
    timer = window.setTimeout(() => {
      // Counts two seconds per step at most. Timers of a hidden page fire up to a second late: after a longer delay,
      // the page itself was stopped.
      const rest = left - Math.min(performance.now() - start, step + stepLength);
      if (rest < 1) onEnd();
      else wait(rest);
    }, step);
  };
  wait(patience);
  return () => clearTimeout(timer);
}
