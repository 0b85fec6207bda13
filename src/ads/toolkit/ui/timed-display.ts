import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { OneShotTimer } from '../../../base/timing/timers';
import type { EndcapDisplay } from '../display/endcap-display';

const TICK_SECONDS = 0.2;

/** Something of an ad that isn't a video and stays for some seconds. Raises "timeUpdate", then "end". */
export abstract class TimedAdDisplay extends EventDispatcher implements EndcapDisplay {
  private elapsed = 0;
  private readonly ticker = this.registerDisposable(new OneShotTimer(() => this.tick(), 1000 * TICK_SECONDS));

  constructor(protected readonly duration: number) {
    super();
  }

  start(): void {
    this.elapsed = 0;
    this.ticker.start();
  }

  play(): void {
    this.ticker.startTimerIfIdle();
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

  /** Listeners may pause or dispose the display. */
  private tick(): void {
    this.elapsed += TICK_SECONDS;
    this.ticker.start();
    this.showProgress(this.elapsed);
    this.dispatchEvent('timeUpdate');
    if (this.elapsed >= this.duration && !this.isDisposed()) this.stop();
  }
}
