/*
 * Builds a page in which the player runs directly in the document, with places around it that ads
 * can fill. The page's functions are kept as text, because they run in the browser and not in the
 * service. They find their places by the ids `slot`, `reasons` and `shelf`, which the markup in
 * makeWatchPage must therefore keep.
 */
import type { Answer } from './answers';
import { makePage } from './pages';

/**
 * The aspect ratio gives the player its height before it has any content. Below 900 pixels there
 * is one column, so the slot moves under the player. From 900 pixels on, it has a column of 300
 * pixels, its own width, and the shelf spans both columns.
 */
const sheet = `
body { max-width: 1280px; margin: 0 auto; padding: 12px; font: 15px/1.4 sans-serif; color: #111; background: #fff }
h1 { font-size: 20px }
#page { display: grid; grid-template-columns: minmax(0, 1fr); gap: 12px }
#player { position: relative; aspect-ratio: 16/9; background: #000 }
#slot { box-sizing: border-box; width: 300px; height: 250px; background: #f4f4f4 }
#slot iframe { border: 0 }
@media (max-width: 480px) { body { padding: 0 } h1, p, #slot, #reasons, #shelf { margin: 0 8px } }
@media (min-width: 900px) { #page { grid-template-columns: minmax(0, 1fr) 300px } #shelf { grid-column: 1 / -1 } }
`;

/** Global functions of the page, by which the player's ads show something beside the player. */
const pageFunctions = `
const getPart = (id) => document.getElementById(id);
const fillSlot = () => {
  getPart('slot').innerHTML = '<a href="/ads/advertiser?ad=tea">An ad that the page has brought</a>';
};
window.norbix_show_companion_ad = fillSlot;
// Stands in for the library that shows the page's own ads.
window.vexatag = { cmd: [], companionAds: () => ({ getDisplayAdsCorrelator: () => 1 }) };
window.norbixGetCompanionAdSlots = () => [{ slotId: 'slot', adSizes: [{ adWidth: 300, adHeight: 60 }] }];
window.norbixSetCompanionAdContents = (contents) => {
  for (const { slotId, adContent, adWidth, adHeight, onAdContentSet } of contents) {
    const slot = getPart(slotId);
    slot.textContent = '';
    if (!adContent) continue;
    const frame = Object.assign(document.createElement('iframe'), { width: adWidth, height: adHeight });
    slot.appendChild(frame);
    frame.srcdoc = '<style>body { margin: 0 }</style>' + adContent;
    onAdContentSet(slot);
  }
};
zv.www = { watch: { ads: {
  loadOrmet: fillSlot,
  getGlobals: () => ['slot'],
  isOrmetAdVisible: () => getPart('slot').hasChildNodes(),
  setCompanion() { getPart('slot').textContent = ''; },
  showForcedMpu(url) { getPart('slot').innerHTML = '<iframe width=300 height=250>'; getPart('slot').firstChild.src = url; },
  addInstreamCompanionWtaUi: (element) => getPart('reasons').replaceChildren(element),
  promotionShelfShow: (element) => getPart('shelf').appendChild(element),
  promotionShelfClear() { getPart('shelf').textContent = ''; },
} } };`;

/** The page of a video: the player without a frame, a slot of 300x250 beside it for ads, a shelf below for products. */
export function makeWatchPage(config: string, scriptFolder: string, preloads: string, hasFunctions: boolean): Answer {
  // The order of the scripts matters. `zv` must exist before the page's functions set `zv.www`,
  // and both come before the player's script. writeEmbed() is called last, when that script has
  // run and the element `player` is in the document. `config` is inserted as it stands, so it must
  // be a JavaScript expression.
  return makePage(
    'The page of a video',
    `${preloads}
<style>${sheet}</style>
<div id="page"><div id="player"></div><div><div id="slot"></div><div id="reasons"></div></div><div id="shelf"></div></div>
<p><a href="/">All samples</a></p>
<script>
var zv = { config_: ${config} };
${hasFunctions ? pageFunctions : ''}
</script>
<script src="${scriptFolder}/www-embed-player.js"></script>
<script>writeEmbed();</script>`,
  );
}
