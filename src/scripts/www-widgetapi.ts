/** The interface by which scripts of a host page create and control players. */
import { adoptPageGlobal, getPageGlobal, pageWindow } from '../base/page/page-globals';
import { Player } from '../embed/player-widget';
import { scanPage } from '../embed/tag-scanner';
import { Thumbnail } from '../embed/thumbnail-widget';
import { getPageOrigin } from '../embed/widget-frame';
import { PlayerState } from '../embed/widget-messages';
import { widgetRegistry } from '../embed/widget-registry';

const ZV = adoptPageGlobal<Record<string, unknown>>('ZV', () => ({}));

// Offers the interface only once. This script may run twice, because a slow script is requested again.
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
  // Warns if the page is a file on the viewer's disk. Such a page has no origin, and the player's frame ignores its
  // commands.
  if (!getPageOrigin()) {
    console.warn("Zuvio: this page can't control its players. Open it from a web server instead of a file.");
  }
  if ((getPageGlobal<string>('ZVConfig.parsetags') || 'onload') === 'onload') scanPage();
  for (const name of ['onZVReady', 'onZuvioIframeAPIReady', 'onZuvioPlayerAPIReady']) pageWindow[name]?.();
}
