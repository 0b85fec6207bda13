/** Asked for hundreds of times a minute, and slow to tell. */
let pageStart = 0;

/**
 * Milliseconds since the epoch, finer than a millisecond where the page can tell: the clock of all logged times. It also
 * measures how long something takes: unlike `Date.now()` it runs on evenly when the device's clock is set. The time in which
 * a device sleeps may be missing.
 */
export function nowMs(): number {
  const { performance } = window;
  pageStart ||= performance?.timing?.navigationStart;
  return pageStart && performance.now ? pageStart + performance.now() : Date.now();
}

const LOOK_MS = 1000;
/** After so many looks nobody measures any more. */
const LOOKS = 60;

let ranMs = 0;
let lastLook = 0;
let looksLeft = 0;
let timer = 0;

function look(): void {
  const now = performance.now();
  // Timers of a hidden page run up to a second late.
  ranMs += Math.min(Math.max(now - lastLook, 0), 2 * LOOK_MS);
  lastLook = now;
  looksLeft--;
  if (!looksLeft) clearInterval(timer);
}

/**
 * Milliseconds for which the page has run: measures how long something may still take, by whoever asks at least once a minute.
 * Phones stop whatever lies in the background, and that time counts for a moment at most.
 */
export function runningMs(): number {
  clearInterval(timer);
  timer = window.setInterval(look, LOOK_MS);
  look();
  looksLeft = LOOKS;
  return ranMs;
}
