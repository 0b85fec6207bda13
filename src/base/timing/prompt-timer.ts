import { wrapWithErrorLogging } from '../logging/error-log';
import { nowMs } from '../page/page-clock';
import { OneShotTimer, setGuardedTimeout } from './timers';

/**
 * Runs the callback in a task of its own. In a hidden page, a message starts that task: browsers run the timers of
 * hidden pages only once a second, but deliver messages at once.
 */
export function runInTask(callback: () => void): void {
  if (!document.hidden) {
    setGuardedTimeout(callback, 0);
    return;
  }
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = wrapWithErrorLogging(() => {
    port1.close();
    callback();
  });
  port2.postMessage(0);
}

/**
 * A timer that is on time even in hidden pages. It keeps a hidden page busy until it fires, so use it only for a few
 * milliseconds.
 */
export class PromptTimer extends OneShotTimer {
  private end = 0;

  override start(delay = 0): void {
    super.start(delay);
    this.end = nowMs() + delay;
    if (document.hidden) this.passTime();
  }

  private passTime(): void {
    runInTask(() => {
      if (nowMs() >= this.end) this.fireTimerIfPending();
      else if (this.isActive()) this.passTime();
    });
  }
}
