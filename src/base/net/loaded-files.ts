import { clearGlobalTopics, publishGlobalTopic } from '../events/global-topics';
import { getPageGlobal } from '../page/page-globals';
import { setGuardedTimeout } from '../timing/timers';
import { hashString } from '../values/string-hash';
import { resolveUrl } from './safe-urls';

export type LoadCallback = () => void;

/** The service's own pages bring a loader that knows which scripts and styles they already have. */
interface PageNavigationLibrary {
  script: { load(url: string, name: string, callback?: LoadCallback): void };
  style: { load(url: string, name: string): void };
}

export const getPageLibrary = () => getPageGlobal<PageNavigationLibrary>('drevo');

/** The marker is the only memory of a load: an element that was removed can be loaded again. */
export function prepareFile(element: HTMLElement, id: string): void {
  element.id = id;
  element.onload = () => {
    if (!element.parentNode) return;
    element.dataset.loaded = 'true';
    publishGlobalTopic(id);
    setGuardedTimeout(() => clearGlobalTopics(id), 0);
  };
}

/** Addresses that differ only in their scheme are one. */
export function hashAddress(url: string): number {
  return hashString(resolveUrl(url).replace(/^[a-z]+:\/\//i, '//'));
}
