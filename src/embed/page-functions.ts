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

/** Milliseconds. */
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

/** Another script of the page may have brought these. */
const sharedGlobals: Record<string, unknown> = {
  'zv.player.exports.navigate': navigate,
  'zv.util.activity.init': (watchWindow?: boolean, watchTouchMoves?: boolean) =>
    callCore('startActivityTracking', watchWindow, watchTouchMoves),
  'zv.util.activity.getTimeSinceActive': getMsSinceLastActivity,
  'zv.util.activity.setTimestamp': () => callCore('recordUserActivity'),
};

/** What pages and other scripts find in the frame's window. */
export function serveEmbedPage(page: EmbedPage): void {
  // A script that came late is there twice. The function itself may be that of an older page, which waits for this one.
  if (getPageGlobal(mark)) return;
  setPageGlobal(mark, true);
  setPageGlobal('writeEmbed', () => page.writeEmbed());
  for (const name of Object.keys(ownGlobals)) setPageGlobal(name, ownGlobals[name]);
  for (const name of Object.keys(sharedGlobals)) adoptPageGlobal(name, () => sharedGlobals[name]);
  // Where a picture shows early, the page can have loaded before.
  if (document.readyState === 'complete') onLoad();
  else window.addEventListener('load', wrapWithErrorLogging(onLoad), { once: true });
  // Browsers may keep the page and bring it back. Of "unload" many pages never hear.
  const onHide = ({ persisted }: PageTransitionEvent) => persisted || page.unload();
  if (isGecko()) window.addEventListener('pagehide', drawFire);
  window.addEventListener('pagehide', wrapWithErrorLogging(onHide));
}

/** Gecko breaks off the script that runs just as a page is left, and none after it. So this one goes first: it has nothing to do. */
function drawFire(): void {
  const end = performance.now() + LEAVE_MS;
  while (performance.now() < end);
}

function onLoad(): void {
  callCore('recordCsiTick', 'ol', nowMs());
  callCore('updateLogoDensity');
}

/** Answers whether the page moves. */
function navigate(...args: Parameters<CoreFunctions['navigateTo']>): boolean {
  callCore('navigateTo', ...args);
  return !args[2];
}

/** The ads' own script asks for this with its server's address. */
function sendRestrictionPing(baseUrl: string): boolean {
  callCore('sendPing', `${baseUrl}mac_204?action_fcts=1`);
  return true;
}
