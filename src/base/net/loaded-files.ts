import { clearGlobalTopics, publishGlobalTopic } from '../events/global-topics';
import { getPageGlobal } from '../page/page-globals';
import { setGuardedTimeout } from '../timing/timers';
import { hashString } from '../values/string-hash';
import { resolveUrl } from './safe-urls';

export type LoadCallback = () => void;

/** Loader of the service's own pages. It knows which scripts and style sheets they already have. */
interface PageNavigationLibrary {
  script: { load(url: string, name: string, callback?: LoadCallback): void };
  style: { load(url: string, name: string): void };
}

export const getPageLibrary = () => getPageGlobal<PageNavigationLibrary>('drevo');

/**
 * Marks the element when its file has loaded. Only the element has this mark: when the element is removed, the file can
 * be loaded again.
 */
export function prepareFile(element: HTMLElement, id: string): void {
  element.id = id;
  element.onload = () => {
    if (!element.parentNode) return;
    element.dataset.loaded = 'true';
    publishGlobalTopic(id);
    setGuardedTimeout(() => clearGlobalTopics(id), 0);
  };
}

/** Returns a number that identifies the address. Addresses that differ only in their scheme get the same number. */
export function hashAddress(url: string): number {
  return hashString(resolveUrl(url).replace(/^[a-z]+:\/\//i, '//'));
}
