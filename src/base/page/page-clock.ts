/**
 * Milliseconds since the epoch, finer than a millisecond where the page can tell: the clock of all logged times. It also
 * measures how long something takes: unlike `Date.now()` it runs on evenly when the device's clock is set. The time in which
 * a device sleeps may be missing.
 */
export function nowMs(): number {
  const { performance } = window;
  const start = performance?.timing?.navigationStart;
  return start && performance.now ? start + performance.now() : Date.now();
}
