import {
  clearGlobalTopics,
  type GlobalTopicCallback,
  publishGlobalTopic,
  subscribeGlobalTopic,
  unsubscribeGlobalKeys,
} from '../events/global-topics';
import { getPageGlobal } from '../page/page-globals';
import { setGuardedTimeout } from '../timing/timers';
import { hashString } from '../values/string-hash';
import { insertScriptElement, insertStylesheetLink } from './page-files';
import { resolveUrl } from './safe-urls';

type LoadCallback = () => void;

/** The service's own pages bring a loader that knows which scripts and styles they already have. */
interface PageNavigationLibrary {
  script: { load(url: string, name: string, callback?: LoadCallback): void };
  style: { load(url: string, name: string): void };
}

const getPageLibrary = () => getPageGlobal<PageNavigationLibrary>('drevo');

/** Subscriptions of waiting callbacks. */
const callbackKeys = /* @__PURE__ */ new Map<LoadCallback, number>();

/** `patience` and `hasRun` as for `insertScriptElement`. */
export function loadScript(url: string, onLoaded?: LoadCallback, patience?: number, hasRun?: () => boolean): void {
  const library = getPageLibrary();
  if (library) library.script.load(url, getScriptName(url), onLoaded);
  else loadScriptOnce(url, onLoaded, patience, hasRun);
}

/** The library's name of a script: its place in the script folder without version, language and build kind. */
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

/** Puts the script into the page unless it is there. The callback runs when it has loaded, at once if it already has. */
export function loadScriptOnce(url: string, onLoaded?: LoadCallback, patience?: number, hasRun?: () => boolean): void {
  const id = getScriptId(url);
  const element = document.getElementById(id);
  if (element?.dataset.loaded) {
    onLoaded?.();
    return;
  }
  if (onLoaded) callbackKeys.set(onLoaded, subscribeGlobalTopic(id, onLoaded as GlobalTopicCallback));
  if (!element) insertScriptElement(url, (script) => prepareFile(script, id), patience, hasRun);
}

/** The marker is the only memory of a load: an element that was removed can be loaded again. */
function prepareFile(element: HTMLElement, id: string): void {
  element.id = id;
  element.onload = () => {
    if (!element.parentNode) return;
    element.dataset.loaded = 'true';
    publishGlobalTopic(id);
    setGuardedTimeout(() => clearGlobalTopics(id), 0);
  };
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

export function getStylesheetId(url: string): string {
  return `css-${hashAddress(url)}`;
}

/** Addresses that differ only in their scheme are one. */
function hashAddress(url: string): number {
  return hashString(resolveUrl(url).replace(/^[a-z]+:\/\//i, '//'));
}

export function loadStylesheet(url: string): void {
  const name = /cssbin\/(?:debug-)?([\w-]+?)(?:-2x|-web|-rtl|-zvf|.css)/.exec(url)?.[1] ?? '';
  const library = getPageLibrary();
  if (library) library.style.load(url, name);
  else loadStylesheetOnce(url);
}

export function loadStylesheetOnce(url: string): void {
  const id = getStylesheetId(url);
  if (!document.getElementById(id)) insertStylesheetLink(url, (link) => prepareFile(link, id));
}
