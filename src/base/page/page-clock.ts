/** A copy of the browser's `navigationStart`, which is slow to read, but needed hundreds of times a minute. */
let pageStart = 0;

/**
 * Returns the milliseconds since 1970, with decimals if the browser has them. Use it for all logged times, and for
 * measuring durations: unlike `Date.now()`, this clock doesn't jump when the device's clock is set. It may stop while
 * the device sleeps.
 */
export function nowMs(): number {
  const { performance } = window;
  pageStart ||= performance?.timing?.navigationStart;
  return pageStart && performance.now ? pageStart + performance.now() : Date.now();
}

const CHECK_MS = 1000;
/** The timer checks the time once a second. After the last call of `runningMs`, it stops after this many checks. */
const CHECKS = 60;

let ranMs = 0;
let lastCheck = 0;
let checksLeft = 0;
let timer = 0;

function check(): void {
  const now = performance.now();
  // Counts two seconds per check at most. Timers of a hidden page fire up to a second late: after a longer delay, the
  // page itself was stopped.
  ranMs += Math.min(Math.max(now - lastCheck, 0), 2 * CHECK_MS);
  lastCheck = now;
  checksLeft--;
  if (!checksLeft) clearInterval(timer);
}

/**
 * Returns for how many milliseconds the page has run. Use it for time limits: phones stop pages in the background, and
 * this clock stops with them. It also stops if this function isn't called for a minute.
 */
export function runningMs(): number {
  clearInterval(timer);
  timer = window.setInterval(check, CHECK_MS);
  check();
  checksLeft = CHECKS;
  return ranMs;
}
