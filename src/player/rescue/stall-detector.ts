import type { PlayerTime } from '../../media/time-lines';

/** Playback between two looks moves on by less than this many seconds. */
const PROGRESS_WINDOW = 5;
/** Seconds of media ahead of the position that count as enough to play on. */
const ENOUGH_AHEAD = 1;
const STALL_MS = 1500;
/** Once media had been ahead and has run out, a standing position means a stall sooner. */
const DRAINED_STALL_MS = 400;

/** Tells from media positions whether playback goes on or stands still. */
export class StallDetector {
  private lastPosition = Number.NaN;
  private lastPositionSince = Number.NaN;
  private seekPending = false;
  private hadBufferAhead = false;

  /** Playback is on its way to the target, and may take its time there. */
  onSeek(target: PlayerTime): void {
    this.lastPosition = target;
    this.seekPending = true;
  }

  /** The element won't go on from here, even if it has come a little further since the last look. */
  onElementFailed(position: PlayerTime): void {
    this.lastPosition = position;
  }

  /** Whether the position lies just after the last one, as in normal playback. */
  isNearStallPosition(position: PlayerTime): boolean {
    return position > this.lastPosition && position < this.lastPosition + PROGRESS_WINDOW;
  }

  /** Takes one look at the position. */
  isPlaybackStalled(position: PlayerTime, nowMs: number, bufferedAhead: number): boolean {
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
