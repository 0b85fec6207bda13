/** May stand in the frame's page itself: what the first picture needs then comes before the page's other scripts. */
import { startFrame } from '../embed/early/frame-start';
import { PageScript } from '../embed/early/page-script';

const pageScript = new PageScript((document.currentScript as HTMLScriptElement).nonce);
// A player that starts keeps a slow phone too busy to show the picture.
const whenFree = startFrame();
const load = () => pageScript.load();
if (whenFree) whenFree.then(load, load);
else load();
