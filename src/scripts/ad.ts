/** The ads, as a script that comes for videos that have any. Its style sheet lies beside it. */
import { AdModule } from '../ads/module/ad-module';
import { exportAdsBridge } from '../ads/module/ads-bridge';
import { exportCompanionData } from '../ads/module/companion-engagement';
import { watchPageReadiness } from '../ads/module/page-companions';
import { startViewability } from '../ads/viewability/toolkit-bridge';
import { registerModule } from '../player/modules/player-module';

const script = document.currentScript as HTMLScriptElement;
const sheet = document.createElement('link');
sheet.rel = 'stylesheet';
sheet.href = script.src.replace(/ad\.js/, 'ad.css');
document.head.appendChild(sheet);

startViewability();
exportAdsBridge();
exportCompanionData();
watchPageReadiness();
registerModule('ad', AdModule);
