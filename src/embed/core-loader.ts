import { getLargeFilePatience, isPreloaded } from '../base/net/page-files';
import { loadScript } from '../base/net/script-loader';
import { getScriptNonce } from '../base/page/config-registry';
import { hasCore } from '../base/page/core-calls';
import { getPageGlobal } from '../base/page/page-globals';
import { coreScripts } from './core-scripts';

/** Scripts that the previous release's core needs, but doesn't request by itself. */
const oldParts = ['media', 'streaming'];

/** Address of the script that contains this code. */
const ownUrl = (document.currentScript as HTMLScriptElement | null)?.src ?? '';

declare const BUILD_NAME: string | undefined;
const buildName = typeof BUILD_NAME === 'string' ? BUILD_NAME : 'source';

/** Makes the browser load the core without running it. */
export function preloadCore(url: string): void {
  for (const href of listCoreScripts(url)) {
    const link = document.createElement('link');
    document.head.append(Object.assign(link, { rel: 'preload', as: 'script', nonce: getScriptNonce(), href }));
  }
}

/**
 * Returns the addresses of the core's parts. If the core is of another build, its parts aren't known, and it is loaded
 * as one script.
 */
function listCoreScripts(url: string): string[] {
  // If the page has preloaded `base.js` itself, as pages for older players do, the core is loaded as that one script.
  const isOwnCore = url.includes(`${buildName}/base.js`) && !isPreloaded(url);
  return isOwnCore ? getNeighbours(url, coreScripts) : [url];
}

const getNeighbours = (url: string, names: string[]) => names.map((name) => url.replace(/base\.js/, `${name}.js`));

/** Loads the core. Calls back as soon as the core can create players. */
export function loadCore(url: string, onLoaded: () => void): void {
  const scripts = listCoreScripts(url);
  if (scripts.length > 1) {
    loadAll(scripts, (i) => hasMark(`${coreScripts[i].replace('-', '_')}_${buildName}_come`), onLoaded);
    return;
  }
  const loadRest = () => loadAll(getNeighbours(url, oldParts), (i) => hasMark(oldParts[i]), onLoaded);
  loadAll(
    scripts,
    () => hasCore() || hasMark('base'),
    () => (hasCore() ? onLoaded() : loadRest()),
  );
}

const hasMark = (name: string) => Boolean(getPageGlobal(`zvlayers.${name}`));

/** Loads all scripts at the same time, and calls back when the last one has arrived. */
function loadAll(urls: string[], hasCome: (index: number) => boolean, onLoaded: () => void): void {
  // Judges the network by how long this script took to load. The time since the page's start would include the wait for
  // an early picture.
  const patience = getLargeFilePatience(performance.getEntriesByName(ownUrl)[0]?.duration);
  const missing = new Set(urls);
  urls.forEach((url, i) => {
    const onCome = () => {
      missing.delete(url);
      if (!missing.size) onLoaded();
    };
    loadScript(url, onCome, patience, () => hasCome(i));
  });
}
