/** Replaces an address that must not be opened. */
export const INERT_URL = 'about:invalid#zv';

/** Matches web, mail and relative addresses. Others could run as scripts. */
const SAFE_URL = /^(?:(?:https?|ftp|mailto):|[^:/?#]*(?:[/?#]|$))/i;

export function isSafeUrl(url: string): boolean {
  return SAFE_URL.test(url);
}

/** Returns the address, or `INERT_URL` if it isn't safe. */
export function sanitizeUrl(url: string): string {
  return isSafeUrl(url) ? url : INERT_URL;
}

/**
 * Whether an address leads to the page's own host. Use this if `splitUrl` finds no host: browsers also find one in
 * "///host/", after white space, and in "https:/host/" on a page without https.
 */
export function staysOnPageHost(url: string): boolean {
  const link = document.createElement('a');
  link.href = url;
  const { host } = link;
  link.href = '';
  return host === link.host;
}

/** Returns the absolute, escaped address that the browser would request. */
export function resolveUrl(url: string): string {
  try {
    // A link element does the same, but the first one of a page takes long to create.
    return new URL(url, document.baseURI).href;
  } catch {
    return url;
  }
}
