import { adNetworkHost } from '../../base/page/service-settings';
import { AdPingErrorReporter } from './error-reports';
import { getTopReachableWindow } from './page-windows';
import { arePerformanceMarksAllowed, PerformanceTimer } from './performance-timer';

/** What all of the ads' code reports errors and times with. */
interface SharedReporting {
  reporter: AdPingErrorReporter;
  timer: PerformanceTimer;
}

let shared: SharedReporting | undefined;

/** Makes them when they are first needed. */
export function initSharedErrorReporting(): SharedReporting {
  if (shared) return shared;
  const timer = new PerformanceTimer(1, getTopReachableWindow());
  endTimingAtLoad(timer);
  const scheme = location.protocol === 'http:' ? 'http:' : 'https:';
  const reporter = new AdPingErrorReporter({ scheme, host: adNetworkHost, path: '/sitead/gen_204?id=' }, timer);
  // Who looks for a fault wants to see it.
  reporter.setHandledAnswer(!readDebugFlag(location.href));
  shared = { reporter, timer };
  return shared;
}

/** Answers what the callback answers, or nothing after an error, which is told to the ad network. */
export function runGuarded<T>(context: number | string, callback: () => T): T | undefined {
  return initSharedErrorReporting().reporter.guardedCall(context, callback);
}

function endTimingAtLoad(timer: PerformanceTimer): void {
  const end = () => {
    if (!arePerformanceMarksAllowed()) timer.disable();
  };
  if (document.readyState === 'complete') end();
  else window.addEventListener('load', end, { once: true });
}

/** The value of the parameter "norbix_debug": "true" for one without, nothing where it is missing. */
export function readDebugFlag(url: string): string {
  try {
    const match = /[&#?]norbix_debug(?:=([^&]*))?(?:&|$)/.exec(decodeURIComponent(url));
    return match ? match[1] || 'true' : '';
  } catch {
    return '';
  }
}
