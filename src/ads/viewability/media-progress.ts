import { getMeasurementTime } from './page-measures';
import { getWallTime, MAX_GAP } from './tracked-element';

/** Follows an ad's media time, which may stand still or jump while the clock goes on. */
export class MediaProgress {
  /** The media time at the last update. All fields of this class are in milliseconds. */
  lastMediaTime = 0;
  /** The total time by which playback has fallen behind the clock. */
  bufferingTime = 0;
  backwardTime = 0;
  /** Time from the ad's start to its first progress; -1 before that. */
  startDelay = -1;
  /** Clock time since the media time last changed. */
  private stalledTime = 0;

  /** Returns how many milliseconds the clock and the media have moved on since the last update. */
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
  /** The ad's length, -1 if not known. */
  readonly duration: number;
  /** Start of the ad's measurement; -1 before that. */
  readonly startTime: number;
}
