import { getMeasurementTime } from './page-measures';
import { getWallTime, MAX_GAP } from './tracked-element';

/** Follows an ad's media time, which may stand still or jump while the clock goes on. */
export class MediaProgress {
  /** All in milliseconds. */
  lastMediaTime = 0;
  /** For how long playback fell behind the clock. */
  bufferingTime = 0;
  backwardTime = 0;
  /** From the ad's start to its first progress, -1 before it. */
  startDelay = -1;
  /** Clock time since the media time has moved last. */
  private stalledTime = 0;

  /** Answers by how much the clock and the media have gone on since the last update. */
  advance(
    mediaTime: number,
    { lastUpdateTime, now, isPaused, duration, startTime }: ProgressContext,
  ): { wall: number; media: number } {
    const wall = isPaused ? 0 : getWallTime(lastUpdateTime, now, Math.max(MAX_GAP, duration / 3));
    const progress = mediaTime - this.lastMediaTime;
    let media = 0;
    if (progress >= 0) {
      this.stalledTime += wall;
      this.bufferingTime += Math.max(0, wall - progress);
      media = Math.min(progress, this.stalledTime);
    } else {
      this.backwardTime -= progress;
    }
    if (progress !== 0) this.stalledTime = 0;
    if (this.startDelay === -1 && progress > 0 && startTime !== -1) {
      this.startDelay = getMeasurementTime() - startTime;
    }
    this.lastMediaTime = mediaTime;
    return { wall, media };
  }
}

interface ProgressContext {
  readonly lastUpdateTime: number;
  readonly now: number;
  readonly isPaused: boolean;
  /** -1 if not known. */
  readonly duration: number;
  /** When the ad's measurement has started, -1 before. */
  readonly startTime: number;
}
