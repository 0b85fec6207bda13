/** Milliseconds since the epoch, finer than a millisecond where the page can tell: the clock of all logged times. */
export function nowMs(): number {
  const { performance } = window;
  return performance?.timing?.navigationStart && performance.now
    ? performance.timing.navigationStart + performance.now()
    : Date.now();
}
