import { cookieDomain } from '../page/service-settings';

/** The value as it stands in the cookie, undefined when it isn't set. */
export function getCookie(name: string): string | undefined {
  const start = `${name}=`;
  const pair = document.cookie.split(/;\s*/).find((text) => text.startsWith(start));
  return pair?.slice(start.length);
}

/**
 * A lifetime in seconds; a negative one lasts as long as the browser's session. Values are written as they are: callers
 * encode what a cookie can't hold.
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
