import { getConfigValue } from '../../base/page/config-registry';

/** Information that a page may give to the frames of its ads. */
export interface PageAdContext {
  pageViewId?: string;
  clientId?: string;
  canonicalUrl?: string;
  /** The one window that all ad frames of the page share. */
  masterWindow?: Window;
  /** Reports how much of the frame is visible. Returns a function that ends the reports. */
  observeIntersection?(callback: (entries: unknown) => void): () => void;
}

/** Name of the global variable with the `PageAdContext`. It is either in the ad's frame or in the window around it. */
const CONTEXT_GLOBAL = 'norbix_ad_context';

let topWindow: Window | undefined;

/** Returns the outermost window whose document this script can read: its own window if it can't read any other. */
export function getTopReachableWindow(): Window {
  topWindow ??= findTopReachableWindow(window, getConfigValue('RELAX_DOCUMENT_DOMAIN', false));
  return topWindow;
}

/**
 * Returns the outermost window whose document can be read from the window `own`. If `own` can read no other,
 * `relaxesDomain` allows it to shorten its document's domain. That opens the document to others, too, so only pages
 * that ask for it get it.
 */
export function findTopReachableWindow(own: Window, relaxesDomain: boolean): Window {
  const highest = findHighestReadableAncestor(own).window;
  if (highest !== own || own.parent === own || !relaxesDomain) return highest;
  relaxDomain(own);
  return findHighestReadableAncestor(own).window;
}

/** Shortens the document's domain label by label until the parent window can be read. At least two labels stay. */
function relaxDomain({ document, parent }: Window): void {
  let domain = `.${document.domain}`;
  try {
    while (domain.split('.').length > 2 && !isWindowAccessible(parent)) {
      domain = domain.slice(domain.indexOf('.') + 1);
      document.domain = domain;
    }
  } catch {
    // The browser doesn't allow this change. The parent window stays unreadable.
  }
}

/**
 * Returns the outermost readable window around `start`, and how many levels it is above `start`. Windows of other sites
 * may lie between them.
 */
export function findHighestReadableAncestor(start: Window): { window: Window; depth: number } {
  let highest = { window: start, depth: 0 };
  let current = start;
  for (let depth = 1; current.parent && current.parent !== current; depth++) {
    current = current.parent;
    if (isWindowAccessible(current)) highest = { window: current, depth };
  }
  return highest;
}

/** Returns whether this script can read the document of the window `target`. */
export function isWindowAccessible(target: Window | null | undefined): target is Window {
  try {
    return Boolean(target?.document);
  } catch {
    return false;
  }
}

/** Returns the addresses of this frame and those around it, starting with this one. Unknown addresses are empty. */
export function getFrameAddresses(): string[] {
  const addresses: string[] = [];
  let referrer = '';
  for (let current: Window = window; ; current = current.parent) {
    const isReadable = isWindowAccessible(current);
    const origin = location.ancestorOrigins?.[addresses.length - 1];
    addresses.push(isReadable ? current.location.href : referrer || origin || '');
    referrer = isReadable ? current.document.referrer : '';
    if (current.parent === current) return addresses;
  }
}

export function getPageAdContext(target: Window): PageAdContext | undefined {
  for (const holder of [target, target.parent]) {
    if (!isWindowAccessible(holder)) continue;
    const context = (holder as unknown as Record<string, unknown>)[CONTEXT_GLOBAL];
    if (context && typeof context === 'object') return context;
  }
  return undefined;
}
