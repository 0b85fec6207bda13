import { getConfigValue, getConfigValueOrUndefined } from '../page/config-registry';
import { isSecureUrl } from '../page/service-settings';
import { staysOnPageHost } from './safe-urls';
import { getPageUrlParts, splitUrl } from './url-parts';

/** Headers that the service expects from its own pages, with the setting that each is taken from. */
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

/** Compares as written: an explicit default port differs from none. */
export function isSameOriginUrl(url: string): boolean {
  const { scheme, host, port } = splitUrl(url);
  const page = getPageUrlParts();
  if (!host) return staysOnPageHost(url);
  return host === page.host && port === page.port && (!scheme || scheme === page.scheme);
}

/** Other hosts get a header only when the page's configuration allows exactly this one. */
export function isCorsHeaderAllowed(url: string, header: string): boolean {
  const { host } = splitUrl(url);
  if (!host) return staysOnPageHost(url);
  const allowed = getConfigValue<Record<string, string[]>>('CORS_HEADER_WHITELIST', {})?.[host];
  return Array.isArray(allowed) && allowed.includes(header);
}

/** Adds the headers of the page's configuration to the record, where the URL may get them. */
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
