import { nowMs } from '../../base/page/page-clock';

/** Seconds. A browser that is short of memory gets at least so much media ahead, and slowly more again. */
const LEAST_SECONDS = 10;
const GROWTH = 0.25;

/** How far ahead a browser is likely to keep media, once it has thrown some away. */
export class MemoryLimit {
  private keptSeconds = Number.POSITIVE_INFINITY;
  private lastLossTime = 0;

  /** What lay further ahead is gone. */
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
