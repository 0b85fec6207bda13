import { nowMs } from '../../base/page/page-clock';

/**
 * Even a browser short of memory gets this many seconds ahead. Its limit grows again by `GROWTH` seconds per second.
 */
const LEAST_SECONDS = 10;
const GROWTH = 0.25;

/** Estimates how far ahead a browser keeps media, once it has thrown some away. */
export class MemoryLimit {
  private keptSeconds = Number.POSITIVE_INFINITY;
  private lastLossTime = 0;

  /** Call when the browser has thrown away the media that was further ahead than this. */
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
