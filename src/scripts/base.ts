/** The player core, on top of `core-streaming.ts`. The embed page creates players with it; module scripts extend it. */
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
// Until the ads' script comes, there is nothing to tell.
setPageGlobal('zv.www.ads.eventcache', { getLastCompanionData() {}, getLastPlaShelfData() {} });
setPageGlobal('zvads.harnel', { getVideoMetadata: () => ({}), triggerExternalActivityEvent() {} });
pageWindow.zvcsi?.tick?.('pe');
receiveCoreCalls();
