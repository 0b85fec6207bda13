import type { PlayerTime } from '../../media/time-lines';

/** Seconds. Between two checks, the position of a normal playback grows by less than this. */
const PROGRESS_WINDOW = 5;
/** Seconds. If at least this much media is buffered ahead of the position, playback can go on. */
const ENOUGH_AHEAD = 1;
const STALL_MS = 1500;
/** Milliseconds. If playback has run out of media, it counts as stalled after this time instead of `STALL_MS`. */
const DRAINED_STALL_MS = 400;

/** Finds out from the position whether playback moves on or stands still. */
export class StallDetector {
  private lastPosition = Number.NaN;
  private lastPositionSince = Number.NaN;
  private seekPending = false;
  private hadBufferAhead = false;

  /** Called for each seek. Until the position has left the seek's target, playback doesn't count as stalled. */
  onSeek(target: PlayerTime): void {
    this.lastPosition = target;
    this.seekPending = true;
  }

  /**
   * Called when the element has failed. Takes over its position, so that a small step just before the failure doesn't
   * count as progress.
   */
  onElementFailed(position: PlayerTime): void {
    this.lastPosition = position;
  }

  /** Whether the position has moved on only a little since the last check, as in normal playback. */
  isNearStallPosition(position: PlayerTime): boolean {
    return position > this.lastPosition && position < this.lastPosition + PROGRESS_WINDOW;
  }

  /** Checks the position, and returns whether playback has stood still for too long. */
  isPlaybackStalled(position: PlayerTime, nowMs: number, bufferedAhead: number): boolean {
    const hasBufferAhead = bufferedAhead > ENOUGH_AHEAD;
    if (hasBufferAhead) this.hadBufferAhead = true;
    if (this.seekPending) {
      // Forgets what was buffered before the seek. After a seek to the video's last second, little media is ahead, but
      // playback hasn't run out of it.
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
