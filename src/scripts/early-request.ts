/** Requests the first picture. The frame's page can contain this script as text, so that it runs before all others. */
import { startFrame } from '../embed/early/frame-start';
import { PageScript } from '../embed/early/page-script';

const pageScript = new PageScript((document.currentScript as HTMLScriptElement).nonce);
// The page's script waits for the picture: while a player starts, slow phones are too busy to show it.
const whenFree = startFrame();
const load = () => pageScript.load();
if (whenFree) whenFree.then(load, load);
else load();
