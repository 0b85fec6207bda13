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

/** What the embed page's script has the player core do. */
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

/** Runs the page's calls: first those that have waited for a core, then each at once. */
export function receiveCoreCalls(): void {
  const waiting = getPageGlobal<CoreCall[]>(coreCallsName);
  const push = ([name, args]: CoreCall) => {
    wrapWithErrorLogging(coreFunctions[name] as (...args: unknown[]) => unknown)(...args);
  };
  setPageGlobal(coreCallsName, { push });
  // A later version of the core finds the earlier one's receiver.
  // After the script, not in it: who asks for the stack there makes the browser read the whole core once more.
  if (Array.isArray(waiting)) Promise.resolve().then(() => waiting.forEach(push));
}
