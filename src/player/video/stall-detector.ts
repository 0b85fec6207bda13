/** Playback between two looks moves on by less than this many seconds. */
const PROGRESS_WINDOW = 5;
/** Seconds of media ahead of the position that count as enough to play on. */
const ENOUGH_AHEAD = 1;
const STALL_MS = 1500;
/** Once media had been ahead and has run out, a standing position means a stall sooner. */
const DRAINED_STALL_MS = 400;

/** Tells from media positions whether playback goes on or stands still. */
export class StallDetector {
  /** Media seconds; a seek sets its target together with `seekPending`. */
  lastPosition = Number.NaN;
  seekPending = false;
  private lastPositionSince = Number.NaN;
  private hadBufferAhead = false;

  /** Whether the position lies just after the last one, as in normal playback. */
  isNearStallPosition(position: number): boolean {
    return position > this.lastPosition && position < this.lastPosition + PROGRESS_WINDOW;
  }

  /** Takes one look at the position. */
  isPlaybackStalled(position: number, nowMs: number, bufferedAhead: number): boolean {
    const hasBufferAhead = bufferedAhead > ENOUGH_AHEAD;
    if (hasBufferAhead) this.hadBufferAhead = true;
    if (this.seekPending) {
      // What lay ahead elsewhere hasn't run out here: near the end there is never enough.
      this.hadBufferAhead = hasBufferAhead;
      if (position !== this.lastPosition) this.seekPending = false;
    } else if (position > 0 && position === this.lastPosition) {
      const limit = hasBufferAhead || !this.hadBufferAhead ? STALL_MS : DRAINED_STALL_MS;
      return nowMs - this.lastPositionSince > limit;
    }
    this.lastPosition = position;
    this.lastPositionSince = nowMs;
    return false;
  }
}
