import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { OneShotTimer } from '../../../base/timing/timers';
import type { EndcapDisplay } from '../display/endcap-display';

const TICK_SECONDS = 0.2;
const TICK_MS = 1000 * TICK_SECONDS;

/** A part of an ad that isn't a video and is shown for some seconds. Raises "timeUpdate", then "end". */
export abstract class TimedAdDisplay extends EventDispatcher implements EndcapDisplay {
  private elapsed = 0;
  private readonly ticker = this.registerDisposable(new OneShotTimer(() => this.tick(), TICK_MS));
  private tickStart = 0;

  constructor(protected readonly duration: number) {
    super();
  }

  start(): void {
    this.elapsed = 0;
    this.startTick();
  }

  private startTick(): void {
    this.tickStart = performance.now();
    this.ticker.start();
  }

  play(): void {
    if (!this.ticker.isActive()) this.startTick();
  }

  pause(): void {
    this.ticker.stop();
  }

  stop(): void {
    this.ticker.stop();
    this.dispatchEvent('end');
  }

  getElapsedTime(): number {
    return this.elapsed;
  }

  protected abstract showProgress(elapsed: number): void;

  /** Adds the time that has passed. In the background, browsers run timers less often: the missed ticks count, too. */
  private tick(): void {
    const ticks = Math.floor((performance.now() - this.tickStart) / TICK_MS);
    this.elapsed += Math.max(ticks, 1) * TICK_SECONDS;
    this.startTick();
    this.showProgress(this.elapsed);
    this.dispatchEvent('timeUpdate');
    if (this.elapsed >= this.duration && !this.isDisposed()) this.stop();
  }
}
