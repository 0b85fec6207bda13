/**
 * The player core. The embed page creates players with it, and module scripts use its code. `core-streaming.ts` must
 * run before it.
 */
import { publishGlobalTopic } from '../base/events/global-topics';
import { getCurrentCsn, getRootVeType } from '../base/logging/screen-state';
import { createFunctionName } from '../base/page/core-calls';
import { receiveCoreCalls } from '../base/page/core-functions';
import { pageWindow, setPageGlobal } from '../base/page/page-globals';
import { createApplication } from '../player/app/create-application';

setPageGlobal('zv.pubsub.publish', publishGlobalTopic);
setPageGlobal('zv.logging.screen.getCurrentCsn', getCurrentCsn);
setPageGlobal('zv.logging.screen.getRootVeType', getRootVeType);
setPageGlobal(createFunctionName, createApplication);
// Until the ads' script has loaded, these functions return no data. Then the script replaces them.
setPageGlobal('zv.www.ads.eventcache', { getLastCompanionData() {}, getLastPlaShelfData() {} });
setPageGlobal('zvads.harnel', { getVideoMetadata: () => ({}), triggerExternalActivityEvent() {} });
pageWindow.zvcsi?.tick?.('pe');
receiveCoreCalls();
