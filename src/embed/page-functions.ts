import { getMsSinceLastActivity } from '../base/dom/user-activity';
import { wrapWithErrorLogging } from '../base/logging/error-log';
import { reportClientError } from '../base/logging/error-reports';
import { getCurrentCsn, getRootVeType } from '../base/logging/screen-state';
import { setConfigValues } from '../base/page/config-registry';
import { callCore } from '../base/page/core-calls';
import type { CoreFunctions } from '../base/page/core-functions';
import { setMessages } from '../base/page/message-table';
import { nowMs } from '../base/page/page-clock';
import { adoptPageGlobal, getPageGlobal, setPageGlobal } from '../base/page/page-globals';
import { isGecko } from '../base/page/user-agent';
import type { EmbedPage } from './embed-page';

/** Milliseconds. Firefox nearly always aborts the running script of a page within this time after the page was left. */
const LEAVE_MS = 20;
const mark = 'zv.player.embedPage_';

const ownGlobals: Record<string, unknown> = {
  'zv.setConfig': setConfigValues,
  'zv.config.set': setConfigValues,
  'zv.setMsg': setMessages,
  'zv.msgs.set': setMessages,
  'zv.logging.errors.log': reportClientError,
  'zv.logging.screen.getCurrentCsn': getCurrentCsn,
  'zv.logging.screen.getRootVeType': getRootVeType,
  'zv.www.watch.ads.restrictioncookie.spr': sendRestrictionPing,
};

/** These functions are only defined if no other script of the page has defined them. */
const sharedGlobals: Record<string, unknown> = {
  'zv.player.exports.navigate': navigate,
  'zv.util.activity.init': (watchWindow?: boolean, watchTouchMoves?: boolean) =>
    callCore('startActivityTracking', watchWindow, watchTouchMoves),
  'zv.util.activity.getTimeSinceActive': getMsSinceLastActivity,
  'zv.util.activity.setTimestamp': () => callCore('recordUserActivity'),
};

/** Defines the global functions of the frame's page, and handles its "load" and "pagehide" events. */
export function serveEmbedPage(page: EmbedPage): void {
  // Returns if this script runs a second time, because it was requested again. `writeEmbed` can't serve as the mark:
  // older pages define that function themselves.
  if (getPageGlobal(mark)) return;
  setPageGlobal(mark, true);
  setPageGlobal('writeEmbed', () => page.writeEmbed());
  for (const name of Object.keys(ownGlobals)) setPageGlobal(name, ownGlobals[name]);
  for (const name of Object.keys(sharedGlobals)) adoptPageGlobal(name, () => sharedGlobals[name]);
  // If the page has finished loading before this script runs, "load" doesn't fire any more.
  if (document.readyState === 'complete') onLoad();
  else window.addEventListener('load', wrapWithErrorLogging(onLoad), { once: true });
  // Ends the player when the page is left, unless `persisted` is true: the browser may then show the page again, with
  // its player. "unload" isn't used, because it doesn't fire on all pages.
  const onHide = ({ persisted }: PageTransitionEvent) => persisted || page.unload();
  if (isGecko()) window.addEventListener('pagehide', busyWait);
  window.addEventListener('pagehide', wrapWithErrorLogging(onHide));
}

/**
 * Keeps Firefox from aborting the last reports. When Firefox ends the process of a page that is left, it aborts only
 * the script that is running at that moment. So this listener runs first, and only waits to be aborted.
 */
function busyWait(): void {
  const end = performance.now() + LEAVE_MS;
  while (performance.now() < end);
}

function onLoad(): void {
  callCore('recordCsiTick', 'ol', nowMs());
  callCore('updateLogoDensity');
}

/** Opens another page and returns true. If the third argument is true, only stores the parameters and returns false. */
function navigate(...args: Parameters<CoreFunctions['navigateTo']>): boolean {
  callCore('navigateTo', ...args);
  return !args[2];
}

/** Tells the server of the ads' script about this page. That script calls this function with its server's address. */
function sendRestrictionPing(baseUrl: string): boolean {
  callCore('sendPing', `${baseUrl}mac_204?action_fcts=1`);
  return true;
}
