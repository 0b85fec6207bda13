/*
 * Milliseconds after which something without an answer counts as lost and is asked for again. Whoever waits for a larger
 * thing must leave its parts the time to come at their second try: keep the order.
 */

/** The first word from a frame that has loaded. */
export const FRAME_ANSWER_PATIENCE = 3000;
/** A small script. */
export const SMALL_FILE_PATIENCE = 5000;
/** A large script, or a style sheet. */
export const LARGE_FILE_PATIENCE = 8000;
/** The script of the page in the player's frame, which that page asks for. */
export const PAGE_SCRIPT_PATIENCE = 10_000;
/** That page itself, which the host page asks for. */
export const FRAME_PAGE_PATIENCE = 12_000;
/** All of the player: the app hears of an error. */
export const PLAYER_PATIENCE = 20_000;

/** Milliseconds before a file that came broken or not at all is asked for again; each further time takes twice as long. */
export const FIRST_RETRY_DELAY = 500;
export const LAST_RETRY_DELAY = 16_000;

const stepLength = 1000;

/**
 * Calls back after so much time without an answer; what it returns ends the wait. Phones stop whatever lies in the
 * background, and on return all timers are due at once: time in which the page didn't run counts for a moment at most.
 */
export function startPatience(onEnd: () => void, patience: number): () => void {
  let timer: number;
  const wait = (left: number) => {
    const start = performance.now();
    const step = Math.min(left, stepLength);
    timer = window.setTimeout(() => {
      // Timers of a hidden page run up to a second late.
      const rest = left - Math.min(performance.now() - start, step + stepLength);
      if (rest < 1) onEnd();
      else wait(rest);
    }, step);
  };
  wait(patience);
  return () => clearTimeout(timer);
}
