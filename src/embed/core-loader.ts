import { getLargeFilePatience } from '../base/net/page-files';
import { loadScript } from '../base/net/script-loader';
import { hasCore } from '../base/page/core-calls';
import { getPageGlobal } from '../base/page/page-globals';
import { buildName, listCoreScripts } from './core-preload';
import { coreScripts } from './core-scripts';

/** Address of the script that contains this code. */
const ownUrl = (document.currentScript as HTMLScriptElement | null)?.src ?? '';

/** Loads the core's scripts at the same time, and calls back when the last one has arrived. */
export function loadCore(url: string, onLoaded: () => void): void {
  const urls = listCoreScripts(url);
  const hasPart = (index: number) =>
    Boolean(getPageGlobal(`zvlayers.${coreScripts[index].replace('-', '_')}_${buildName}_come`));
  const hasCome = urls.length > 1 ? hasPart : hasCore;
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
