/** The scripting interface for host pages. */
import { adoptPageGlobal, getPageGlobal, pageWindow } from '../base/page/page-globals';
import { Player } from '../embed/player-widget';
import { scanPage } from '../embed/tag-scanner';
import { Thumbnail } from '../embed/thumbnail-widget';
import { getPageOrigin } from '../embed/widget-frame';
import { PlayerState } from '../embed/widget-messages';
import { widgetRegistry } from '../embed/widget-registry';

const ZV = adoptPageGlobal<Record<string, unknown>>('ZV', () => ({}));

// A slow script is requested again, and may run twice. The page must not get its players twice.
if (!ZV.Player) offerInterface();

function offerInterface(): void {
  Object.assign(ZV, {
    Player,
    Thumbnail,
    PlayerState,
    get: widgetRegistry.get.bind(widgetRegistry),
    scan: scanPage,
    subscribe: widgetRegistry.subscribe.bind(widgetRegistry),
    unsubscribe: widgetRegistry.unsubscribe.bind(widgetRegistry),
  });
  // The player's frame only accepts commands from a page with an origin, which a file doesn't have.
  if (!getPageOrigin()) {
    console.warn("Zuvio: this page can't control its players. Open it from a web server instead of a file.");
  }
  if ((getPageGlobal<string>('ZVConfig.parsetags') || 'onload') === 'onload') scanPage();
  for (const name of ['onZVReady', 'onZuvioIframeAPIReady', 'onZuvioPlayerAPIReady']) pageWindow[name]?.();
}
