/**
 * Requests the first picture of the video. The page in the player's frame can contain this script as text, so that it
 * runs before all others.
 */
import { preloadCore, preloadCoreSoon } from '../embed/core-preload';
import { startFrame } from '../embed/early/frame-start';
import { PageScript } from '../embed/early/page-script';

const pageScript = new PageScript((document.currentScript as HTMLScriptElement).nonce);
// Loads the page's main script only after the first picture: while a player starts, slow phones are too busy to show
// the picture.
const whenFree = startFrame();
const load = () => {
  preloadCore();
  pageScript.load();
};
if (whenFree) {
  preloadCoreSoon();
  whenFree.then(load, load);
} else load();
