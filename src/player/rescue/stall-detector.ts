import type { PlayerTime } from '../../media/time-lines';

/** Between two checks, normal playback moves on by less than this many seconds. */
const PROGRESS_WINDOW = 5;
/** Seconds of media ahead of the position that count as enough to play on. */
const ENOUGH_AHEAD = 1;
const STALL_MS = 1500;
/** If playback has run out of media, it counts as stalled after this shorter time. */
const DRAINED_STALL_MS = 400;

/** Finds out from the position whether playback moves on or stands still. */
export class StallDetector {
  private lastPosition = Number.NaN;
  private lastPositionSince = Number.NaN;
  private seekPending = false;
  private hadBufferAhead = false;

  /** Called for each seek. Playback can't count as stalled until it has left the target. */
  onSeek(target: PlayerTime): void {
    this.lastPosition = target;
    this.seekPending = true;
  }

  /** Called when the element has failed. The small step that it has made since the last check then isn't progress. */
  onElementFailed(position: PlayerTime): void {
    this.lastPosition = position;
  }

  /** Whether the position lies just after the last one, as in normal playback. */
  isNearStallPosition(position: PlayerTime): boolean {
    return position > this.lastPosition && position < this.lastPosition + PROGRESS_WINDOW;
  }

  /** Checks the position, and returns whether playback has stood still for too long. */
  isPlaybackStalled(position: PlayerTime, nowMs: number, bufferedAhead: number): boolean {
    const hasBufferAhead = bufferedAhead > ENOUGH_AHEAD;
    if (hasBufferAhead) this.hadBufferAhead = true;
    if (this.seekPending) {
      // Media that was buffered before the seek doesn't count here: near the end there is never enough ahead.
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
