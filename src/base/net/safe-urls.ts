/** Stands in for an address that must not be opened. Leads nowhere. */
export const INERT_URL = 'about:invalid#zv';

/** Web, mail and relative addresses; everything else could run as a script. */
const SAFE_URL = /^(?:(?:https?|ftp|mailto):|[^:/?#]*(?:[/?#]|$))/i;

export function isSafeUrl(url: string): boolean {
  return SAFE_URL.test(url);
}

/** The address itself, or an inert one when its scheme is not allowed. */
export function sanitizeUrl(url: string): string {
  return isSafeUrl(url) ? url : INERT_URL;
}

/**
 * Whether an address that names no host by the grammar is a path on the page's own. Browsers find a host in more texts:
 * in "///host/", in "https:/host/" on a plain page, and behind white space.
 */
export function staysOnPageHost(url: string): boolean {
  const link = document.createElement('a');
  link.href = url;
  const { host } = link;
  link.href = '';
  return host === link.host;
}

/** The browser's absolute, escaped form of an address. */
export function resolveUrl(url: string): string {
  try {
    // A link does the same, but a page's first one takes long.
    return new URL(url, document.baseURI).href;
  } catch {
    return url;
  }
}
