/** The address that replaces one that must not be opened. */
export const INERT_URL = 'about:invalid#zv';

/** Matches web addresses and relative ones. All others could run as scripts. */
const WEB_URL = /^(?:https?:|[^:/?#]*(?:[/?#]|$))/i;

/** Whether the address has already been replaced. Other code may have replaced it, with another text after the "#". */
const isInert = (url: string) => url.startsWith('about:invalid#');

export function isSafeUrl(url: string): boolean {
  return WEB_URL.test(url) || /^(?:ftp|mailto):/i.test(url);
}

/** Use this for links, windows and the page itself. Returns the address, or `INERT_URL` if its scheme isn't allowed. */
export function sanitizeUrl(url: string): string {
  return isSafeUrl(url) || isInert(url) ? url : INERT_URL;
}

/**
 * Use this for frames and scripts, which run as part of the page. Returns the address, or `INERT_URL` if the address
 * doesn't belong to the web. Addresses with the page's own scheme are also allowed, because apps may load the page and
 * its files by a scheme such as "file:".
 */
export function toWebUrl(url: string): string {
  // Takes the scheme from the base address: a page without an address of its own, as in `srcdoc`, has that of the page
  // around it.
  const pageScheme = `${document.baseURI.split(':', 1)[0]}://`;
  return WEB_URL.test(url) || url.startsWith(pageScheme) || isInert(url) ? url : INERT_URL;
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
    // A link element could also do this, but the first link element of a page takes long to create.
    return new URL(url, document.baseURI).href;
  } catch {
    return url;
  }
}
