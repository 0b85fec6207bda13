/** The script of the page in the player's frame. It loads the player script and connects the player to the page around. */

import { getWafrelId } from '../base/ads/advertising-ids';
import { getMsSinceLastActivity, recordUserActivity, startActivityTracking } from '../base/dom/user-activity';
import { wrapWithErrorLogging } from '../base/logging/error-log';
import { reportClientError } from '../base/logging/error-reports';
import { LogRetryStore } from '../base/logging/event-log-retry';
import { recordCsiTick } from '../base/logging/latency-timing';
import { getCurrentCsn, getRootVeType } from '../base/logging/screen-state';
import { setRequestStore } from '../base/net/internal-api-client';
import { sendPing } from '../base/net/pings';
import { setConfigValues } from '../base/page/config-registry';
import { setMessages } from '../base/page/message-table';
import { adoptPageGlobal, setPageGlobal } from '../base/page/page-globals';
import { navigateTo } from '../base/page/page-navigation';
import { EmbedPage } from '../embed/embed-page';
import { updateLogoDensity } from '../embed/logo-density';

const page = new EmbedPage();

const ownGlobals: Record<string, unknown> = {
  'zv.setConfig': setConfigValues,
  'zv.config.set': setConfigValues,
  'zv.setMsg': setMessages,
  'zv.msgs.set': setMessages,
  'zv.logging.errors.log': reportClientError,
  'zv.logging.screen.getCurrentCsn': getCurrentCsn,
  'zv.logging.screen.getRootVeType': getRootVeType,
  'zv.www.watch.ads.restrictioncookie.spr': sendRestrictionPing,
  writeEmbed: () => page.writeEmbed(),
};

/** Another script of the page may have brought these. */
const sharedGlobals: Record<string, unknown> = {
  'zv.ads.wafrel.getId_': getWafrelId,
  'zv.player.exports.navigate': navigateTo,
  'zv.util.activity.init': startActivityTracking,
  'zv.util.activity.getTimeSinceActive': getMsSinceLastActivity,
  'zv.util.activity.setTimestamp': recordUserActivity,
};

for (const name of Object.keys(ownGlobals)) setPageGlobal(name, ownGlobals[name]);
for (const name of Object.keys(sharedGlobals)) adoptPageGlobal(name, () => sharedGlobals[name]);
setRequestStore(new LogRetryStore());
runOnce('load', () => {
  recordCsiTick('ol');
  updateLogoDensity();
});
runOnce('unload', () => page.unload());

function runOnce(event: string, handler: () => void): void {
  window.addEventListener(event, wrapWithErrorLogging(handler), { once: true });
}

/** The ads' own script asks for this with its server's address. */
function sendRestrictionPing(baseUrl: string): boolean {
  sendPing(`${baseUrl}mac_204?action_fcts=1`);
  return true;
}
