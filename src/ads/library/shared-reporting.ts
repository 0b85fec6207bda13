import { adNetworkHost } from '../../base/page/service-settings';
import { AdPingErrorReporter } from './error-reports';
import { getTopReachableWindow } from './page-windows';
import { arePerformanceMarksAllowed, PerformanceTimer } from './performance-timer';

/** What all of the ads' code uses to report errors and to measure times. */
interface SharedReporting {
  reporter: AdPingErrorReporter;
  timer: PerformanceTimer;
}

let shared: SharedReporting | undefined;

/** Creates the reporter and the timer on the first call. */
export function initSharedErrorReporting(): SharedReporting {
  if (shared) return shared;
  const timer = new PerformanceTimer(1, getTopReachableWindow());
  endTimingAtLoad(timer);
  const scheme = location.protocol === 'http:' ? 'http:' : 'https:';
  const reporter = new AdPingErrorReporter({ scheme, host: adNetworkHost, path: '/sitead/gen_204?id=' }, timer);
  // If the page's address contains the debug flag, errors also reach the page, so that developers see them.
  reporter.setHandledAnswer(!readDebugFlag(location.href));
  shared = { reporter, timer };
  return shared;
}

/** Returns the callback's result, or undefined after an error. The error is reported to the ad network. */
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

/** Returns the value of the parameter "norbix_debug": "true" if it has no value, and an empty text if it is missing. */
export function readDebugFlag(url: string): string {
  try {
    const match = /[&#?]norbix_debug(?:=([^&]*))?(?:&|$)/.exec(decodeURIComponent(url));
    return match ? match[1] || 'true' : '';
  } catch {
    return '';
  }
}
