/** The ads, as a script that comes for videos that have any. Its style sheet lies beside it. */
import { AdModule } from '../ads/module/ad-module';
import { startViewability } from '../ads/viewability/toolkit-bridge';
import { registerModule } from '../player/modules/player-module';

const script = document.currentScript as HTMLScriptElement;
const sheet = document.createElement('link');
sheet.rel = 'stylesheet';
sheet.href = script.src.replace(/ad\.js/, 'ad.css');
document.head.appendChild(sheet);

startViewability();
registerModule('ad', AdModule);
