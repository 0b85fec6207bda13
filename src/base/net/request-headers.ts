import { getConfigValue, getConfigValueOrUndefined } from '../page/config-registry';
import { isSecureUrl } from '../page/service-settings';
import { staysOnPageHost } from './safe-urls';
import { getPageUrlParts, splitUrl } from './url-parts';

/** Headers that the service expects from its own pages, each with the name of the setting that has its value. */
const REQUEST_HEADER_TABLE: readonly [string, string][] = [
  ['X-Norb-Visitor-Id', 'SANDBOXED_VISITOR_ID'],
  ['X-Zuvio-Client-Name', 'COREWIRE_CONTEXT_CLIENT_NAME'],
  ['X-Zuvio-Client-Version', 'COREWIRE_CONTEXT_CLIENT_VERSION'],
  ['X-Zuvio-Identity-Token', 'ID_TOKEN'],
  ['X-Zuvio-Page-CL', 'PAGE_CL'],
  ['X-Zuvio-Page-Label', 'PAGE_BUILD_LABEL'],
  ['X-Zuvio-Variants-Checksum', 'VARIANTS_CHECKSUM'],
];

export type HeaderRecord = Record<string, string>;

export function isPageHttps(): boolean {
  return isSecureUrl(location.href);
}

/**
 * Whether the URL has the page's scheme, host and port. A URL that names the default port counts as different from one
 * without a port.
 */
export function isSameOriginUrl(url: string): boolean {
  const { scheme, host, port } = splitUrl(url);
  const page = getPageUrlParts();
  if (!host) return staysOnPageHost(url);
  return host === page.host && port === page.port && (!scheme || scheme === page.scheme);
}

/** Whether the header may be sent to the URL's host. For another site, the page's settings must allow this header. */
export function isCorsHeaderAllowed(url: string, header: string): boolean {
  const { host } = splitUrl(url);
  if (!host) return staysOnPageHost(url);
  const allowed = getConfigValue<Record<string, string[]>>('CORS_HEADER_WHITELIST', {})?.[host];
  return Array.isArray(allowed) && allowed.includes(header);
}

/** Adds the headers that the service expects from its own pages. Leaves out those that mustn't be sent to this URL. */
export function buildRequestHeaders(url: string, headers: HeaderRecord = {}): HeaderRecord {
  const isSameOrigin = isSameOriginUrl(url);
  const mayGet = (header: string) => isSameOrigin || isCorsHeaderAllowed(url, header);
  for (const [header, key] of REQUEST_HEADER_TABLE) {
    const value = getConfigValueOrUndefined(key);
    if (value && mayGet(header)) headers[header] = String(value);
  }
  if (mayGet('X-Zuvio-Utc-Offset')) headers['X-Zuvio-Utc-Offset'] = String(-new Date().getTimezoneOffset());
  return headers;
}
