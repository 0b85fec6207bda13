import {
  clearGlobalTopics,
  type GlobalTopicCallback,
  subscribeGlobalTopic,
  unsubscribeGlobalKeys,
} from '../events/global-topics';
import { getScriptNonce } from '../page/config-registry';
import { getPageLibrary, hashAddress, type LoadCallback, prepareFile } from './loaded-files';
import { insertScriptElement } from './page-files';

/** For each callback that waits for its script, the key of its subscription. */
const callbackKeys = /* @__PURE__ */ new Map<LoadCallback, number>();

/** Loads a script, by the page's own loader if it has one. For `patience` and `hasRun`, see `insertScriptElement`. */
export function loadScript(url: string, onLoaded?: LoadCallback, patience?: number, hasRun?: () => boolean): void {
  const library = getPageLibrary();
  if (library) library.script.load(url, getScriptName(url), onLoaded);
  else loadScriptOnce(url, onLoaded, patience, hasRun);
}

/** Returns the script's name in the page's own loader: its path without version, language and kind of build. */
function getScriptName(url: string): string {
  const start = url.indexOf('jsbin/') + 'jsbin/'.length;
  const end = url.lastIndexOf('.js');
  if (start < 'jsbin/'.length || end < start) return '';
  return url
    .slice(start, end)
    .replace(/\.zvfset|-zvf[\w+=-]+/, '')
    .replace(/-[a-z]{2,3}_[a-z]{2,3}(?=\/|$)/i, '')
    .replace('debug-', '')
    .replace('tracing-', '');
}

/**
 * Inserts the script, unless the page already has it. The callback runs when the script has loaded, or at once if it
 * already has.
 */
export function loadScriptOnce(url: string, onLoaded?: LoadCallback, patience?: number, hasRun?: () => boolean): void {
  const id = getScriptId(url);
  const element = document.getElementById(id);
  if (element?.dataset.loaded) {
    onLoaded?.();
    return;
  }
  if (onLoaded) callbackKeys.set(onLoaded, subscribeGlobalTopic(id, onLoaded as GlobalTopicCallback));
  const prepare = (script: HTMLScriptElement) => {
    script.nonce = getScriptNonce();
    prepareFile(script, id);
  };
  if (!element) insertScriptElement(url, prepare, patience, hasRun);
}

export function unloadScript(url: string): void {
  const id = getScriptId(url);
  const element = document.getElementById(id);
  if (!element) return;
  clearGlobalTopics(id);
  element.remove();
}

export function cancelScriptCallback(_url: string, callback: LoadCallback): void {
  const key = callbackKeys.get(callback);
  if (key) unsubscribeGlobalKeys(key);
  callbackKeys.delete(callback);
}

export function getScriptId(url: string): string {
  return `js-${hashAddress(url)}`;
}
