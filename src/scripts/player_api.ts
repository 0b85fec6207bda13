/** Loads the scripting interface into a host page. Until it has loaded, the page's callbacks are queued. */
import { insertScriptElement } from '../base/net/page-files';
import { SMALL_FILE_PATIENCE } from '../base/net/patience';
import { adoptPageGlobal, setPageGlobal } from '../base/page/page-globals';
import { mainWebHost, serviceProtocol, staticContentHost, widgetApiPath } from '../base/page/service-settings';
import { interfaceScriptId } from '../embed/widget-host-config';

interface WidgetNamespace {
  loading: 0 | 1;
  loaded: 0 | 1;
  /** Set by the scripting interface. */
  Player?: unknown;
  ready(callback: () => void): void;
  setConfig(config: Record<string, unknown>): void;
}

const ZV = adoptPageGlobal('ZV', () => ({ loading: 0, loaded: 0 }) as WidgetNamespace);
const ZVConfig = adoptPageGlobal<Record<string, unknown>>('ZVConfig', () => ({ host: `http://${mainWebHost}` }));

// Loads the interface only once, even if the page loads this script several times.
if (!ZV.loading) {
  ZV.loading = 1;
  defineReadyQueue();
  insertInterfaceScript();
}

function defineReadyQueue(): void {
  const waiting: (() => void)[] = [];
  ZV.ready = (callback) => {
    if (ZV.loaded) callback();
    else waiting.push(callback);
  };
  ZV.setConfig = (config) => {
    Object.assign(ZVConfig, config);
  };
  setPageGlobal('onZVReady', () => {
    ZV.loaded = 1;
    for (const callback of waiting) {
      try {
        callback();
      } catch {
        // Ignores an error in a callback, because the other callbacks must still run.
      }
    }
  });
}

function insertInterfaceScript(): void {
  const loader = document.currentScript;
  const nonce = loader && (loader.nonce || loader.getAttribute('nonce'));
  const prepare = (script: HTMLScriptElement) => {
    script.id = interfaceScriptId;
    if (nonce) script.setAttribute('nonce', nonce);
  };
  const url = `${serviceProtocol}://${staticContentHost}${widgetApiPath}`;
  insertScriptElement(url, prepare, SMALL_FILE_PATIENCE, () => 'Player' in ZV);
}
