import { makeSingleton } from '../../../base/events/disposable';
import type { LatencyReporter } from '../../library/latency-reporter';
import { arePerformanceMarksAllowed } from '../../library/performance-timer';
import { readUrlParams } from '../core/url-params';

const MARK = 4;

/**
 * Knows the page's publisher. After a call of `startLatencyLogging`, also measures how long the toolkit's steps take.
 */
class AdsSdkLatencyLogger {
  /** Id of the page's publisher. The toolkit's log contains it, too. */
  publisherId = '0';
  private reporter: LatencyReporter | undefined;

  setReporter(reporter: LatencyReporter): void {
    this.reporter = reporter;
  }

  isLoggingEnabled(): boolean {
    return this.reporter !== undefined;
  }

  setLatencyParameter(key: string, value: string): void {
    if (value) this.reporter?.setFixedParameter(key, value);
  }

  markLatency(label: string): void {
    if (!this.reporter || !arePerformanceMarksAllowed()) return;
    this.reporter.recordTiming({ label, type: MARK, value: this.reporter.getTime(), duration: 0 });
  }

  /** Allows sending the measured times. Called when ads have loaded, because without ads, the times aren't wanted. */
  allowLatencySending(): void {
    this.reporter?.allowSending();
  }

  stopLatencyLogging(): void {
    this.reporter?.disable();
    this.reporter = undefined;
  }

  /** Finds the publisher of the page in an ad tag: a number in "iu" or the parameter "client". */
  setPublisherIdFromAdTag(adTagUrl = ''): void {
    const { client = '', iu } = readUrlParams(adTagUrl);
    this.publisherId = /^\/(\d+)\//.exec(String(iu))?.[1] ?? (String(client).trim() || '0');
  }
}

export const getLatencyLogger = /* @__PURE__ */ makeSingleton(AdsSdkLatencyLogger);
