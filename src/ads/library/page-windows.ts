import { getConfigValue } from '../../base/page/config-registry';

/** What a page may tell the frames of its ads about itself. */
export interface PageAdContext {
  pageViewId?: string;
  clientId?: string;
  canonicalUrl?: string;
  /** The one window that all ad frames of the page share. */
  masterWindow?: Window;
  /** Reports how much of the frame shows; answers what ends it. */
  observeIntersection?(callback: (entries: unknown) => void): () => void;
}

/** The page around an ad's frame sets it in the frame, or has it itself. */
const CONTEXT_GLOBAL = 'norbix_ad_context';

let topWindow: Window | undefined;

/** The highest window whose document this script can read: the own one, if no other. */
export function getTopReachableWindow(): Window {
  topWindow ??= findTopReachableWindow(window, getConfigValue('RELAX_DOCUMENT_DOMAIN', false));
  return topWindow;
}

/** A shorter document domain opens this document to others, too. So only pages that ask for it get it. */
export function findTopReachableWindow(own: Window, relaxesDomain: boolean): Window {
  const highest = findHighestReadableAncestor(own).window;
  if (highest !== own || own.parent === own || !relaxesDomain) return highest;
  relaxDomain(own);
  return findHighestReadableAncestor(own).window;
}

/** Shortens the domain label by label until the parent can be read. Two labels always stay. */
function relaxDomain({ document, parent }: Window): void {
  let domain = `.${document.domain}`;
  try {
    while (domain.split('.').length > 2 && !isWindowAccessible(parent)) {
      domain = domain.slice(domain.indexOf('.') + 1);
      document.domain = domain;
    }
  } catch {
    // The browser doesn't allow it.
  }
}

/** Looks behind windows of other sites: the page around them may be one's own again. The window itself has depth 0. */
export function findHighestReadableAncestor(start: Window): { window: Window; depth: number } {
  let highest = { window: start, depth: 0 };
  let current = start;
  for (let depth = 1; current.parent && current.parent !== current; depth++) {
    current = current.parent;
    if (isWindowAccessible(current)) highest = { window: current, depth };
  }
  return highest;
}

/** Whether scripts of this window can read the other one. */
export function isWindowAccessible(target: Window | null | undefined): target is Window {
  try {
    return Boolean(target?.document);
  } catch {
    return false;
  }
}

/** The addresses of this frame and of those around it, the own one first. What can't be told is left empty. */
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
