import { nowMs } from '../../base/page/page-clock';

/**
 * If a browser throws media away, the player buffers less from then on, but at least this many seconds. After that, the
 * limit grows by `GROWTH` seconds per second.
 */
const LEAST_SECONDS = 10;
const GROWTH = 0.25;

/** Estimates how many seconds of media a browser keeps ahead of playback, once it has thrown some away. */
export class MemoryLimit {
  private keptSeconds = Number.POSITIVE_INFINITY;
  private lastLossTime = 0;

  /** Call when the browser has thrown away the media that was further ahead of playback than this. */
  noteLoss(secondsAhead: number): void {
    this.keptSeconds = Math.max(LEAST_SECONDS, secondsAhead);
    this.lastLossTime = nowMs();
  }

  isKnown(): boolean {
    return this.lastLossTime > 0;
  }

  getSeconds(): number {
    return this.keptSeconds + (GROWTH * (nowMs() - this.lastLossTime)) / 1000;
  }
}
