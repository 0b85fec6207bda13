import { isPreloaded } from '../base/net/page-files';
import { getPlayerConfigValue, getScriptNonce } from '../base/page/config-registry';
import { hasCore } from '../base/page/core-calls';
import type { PlayerLaunchConfig } from '../videodata/launch-config';
import { coreScripts } from './core-scripts';

/**
 * Milliseconds to wait before preloading the core if a picture may show early. Browsers compile the core as soon as it
 * arrives, which would delay the picture.
 */
export const CORE_DELAY = 100;
/** If the page took more than this many milliseconds to arrive, the network may be slow. */
const QUICK_PAGE = 10;

declare const BUILD_NAME: string | undefined;
export const buildName = typeof BUILD_NAME === 'string' ? BUILD_NAME : 'source';

/**
 * Preloads the core after `CORE_DELAY`. If the network may be slow, preloads it as soon as the page is complete: there,
 * the delay would only make the player start later.
 */
export function preloadCoreSoon(): void {
  setTimeout(preloadCore, CORE_DELAY);
  document.addEventListener('DOMContentLoaded', () => {
    const { responseStart, responseEnd } = performance.timing;
    if (responseEnd - responseStart > QUICK_PAGE) preloadCore();
  });
}

/** Makes the browser load the core that the page names, without running it. Does nothing if this has already happened. */
export function preloadCore(): void {
  const { js } = (getPlayerConfigValue() as Partial<PlayerLaunchConfig>).assets ?? {};
  if (!js || hasCore()) return;
  for (const href of listCoreScripts(js)) {
    if (isPreloaded(href)) continue;
    const link = document.createElement('link');
    document.head.append(Object.assign(link, { rel: 'preload', as: 'script', nonce: getScriptNonce(), href }));
  }
}

/**
 * Returns the addresses of the core's parts. If the core is of another build, its parts aren't known, and it is loaded
 * as one script.
 */
export function listCoreScripts(url: string): string[] {
  // If the page has preloaded `base.js` itself, as pages for older players do, the core is loaded as that one script.
  const isOwnCore = url.includes(`${buildName}/base.js`) && !isPreloaded(url);
  return isOwnCore ? coreScripts.map((name) => url.replace(/base\.js/, `${name}.js`)) : [url];
}
