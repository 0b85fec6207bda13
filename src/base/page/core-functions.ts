import { recordUserActivity, startActivityTracking } from '../dom/user-activity';
import { wrapWithErrorLogging } from '../logging/error-log';
import { logGenericEvent } from '../logging/event-log';
import { recordCsiTick } from '../logging/latency-timing';
import {
  logAttachChild,
  logVisualElementGestured,
  logVisualElementShown,
  setCurrentScreen,
} from '../logging/screen-logging';
import { insertScriptElement } from '../net/page-files';
import { sendPing } from '../net/pings';
import { type CoreCall, coreCallsName } from './core-calls';
import { updateLogoDensity } from './logo-density';
import { getPageGlobal, setPageGlobal } from './page-globals';
import { navigateTo } from './page-navigation';

/** Functions of the player core that other scripts of the page run by `callCore`. */
const coreFunctions = {
  insertScriptElement,
  logAttachChild,
  logGenericEvent,
  logVisualElementGestured,
  logVisualElementShown,
  navigateTo,
  recordCsiTick,
  recordUserActivity,
  run: (callback: () => void) => callback(),
  sendPing,
  setCurrentScreen,
  startActivityTracking,
  updateLogoDensity,
};

export type CoreFunctions = typeof coreFunctions;

/** Runs the queued calls of `callCore`. From now on, each new call runs at once. */
export function receiveCoreCalls(): void {
  const waiting = getPageGlobal<CoreCall[]>(coreCallsName);
  const push = ([name, args]: CoreCall) => {
    wrapWithErrorLogging(coreFunctions[name] as (...args: unknown[]) => unknown)(...args);
  };
  setPageGlobal(coreCallsName, { push });
  // The queued calls run after this script has ended: if one of them read an error's stack before, the browser would
  // parse the core again. If another core has already replaced the list, no calls are waiting.
  if (Array.isArray(waiting)) Promise.resolve().then(() => waiting.forEach(push));
}
