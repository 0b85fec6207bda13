/** The ads. This script loads for videos that have ads. Its style sheet is in the same folder. */
import { AdModule } from '../ads/module/ad-module';
import { exportAdsBridge } from '../ads/module/ads-bridge';
import { exportCompanionData } from '../ads/module/companion-engagement';
import { watchPageReadiness } from '../ads/module/page-companions';
import { startViewability } from '../ads/viewability/toolkit-bridge';
import { loadStylesheetOnce } from '../base/net/stylesheet-loader';
import { registerModule } from '../player/modules/player-module';

loadStylesheetOnce((document.currentScript as HTMLScriptElement).src.replace(/ad\.js.*/, 'ad.css'));

startViewability();
exportAdsBridge();
exportCompanionData();
watchPageReadiness();
registerModule('ad', AdModule);
