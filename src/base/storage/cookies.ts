import { cookieDomain } from '../page/service-settings';

/** Returns the cookie's value without decoding it, or undefined if there is none. */
export function getCookie(name: string): string | undefined {
  const start = `${name}=`;
  const pair = document.cookie.split(/;\s*/).find((text) => text.startsWith(start));
  return pair?.slice(start.length);
}

/**
 * Sets a cookie for `lifetime` seconds. With a negative `lifetime`, the cookie lasts until the browser is closed.
 * Callers must encode characters that a cookie can't contain.
 */
export function setCookie(name: string, value: string, lifetime: number, domain = cookieDomain): void {
  writeCookie(name, value, lifetime, '/', domain);
}

export function removeCookie(name: string, path = '/', domain = cookieDomain): void {
  writeCookie(name, '', 0, path, domain);
}

function writeCookie(name: string, value: string, lifetime: number, path: string, domain: string): void {
  if (/[;=\s]/.test(name) || /[;\r\n]/.test(value)) throw new Error(`Invalid cookie: ${name}`);
  // biome-ignore lint/suspicious/noDocumentCookie: the Cookie Store is missing in many web views.
  document.cookie = `${name}=${value};path=${path};domain=${domain}${lifetime < 0 ? '' : `;max-age=${lifetime}`}`;
}
