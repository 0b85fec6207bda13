import { logWarning } from '../logging/error-log';
import { getCurrentCsn } from '../logging/screen-state';
import { buildQueryString, type QueryValues } from '../net/query-strings';
import { resolveUrl, sanitizeUrl } from '../net/safe-urls';
import { isServicePage } from '../net/trusted-urls';
import { splitUrl } from '../net/url-parts';
import { setCookie } from '../storage/cookies';
import { hashString } from '../values/string-hash';
import { getConfigValue, getConfigValueOrUndefined, getExperimentFlag } from './config-registry';
import { getPageGlobal } from './page-globals';

const TEMP_DATA_LIFETIME = 5;

/**
 * Passes parameters to the page at `url`, in a cookie that lasts some seconds. Does nothing if that page doesn't belong
 * to the service.
 */
export function storeSessionTempData(url: string, params: QueryValues): void {
  const { host } = splitUrl(url);
  const allowedHosts = getConfigValue<string[]>('VALID_SESSION_TEMPDATA_DOMAINS', []);
  const isAllowed = host ? host === location.hostname || allowedHosts.includes(host) : url.startsWith('/');
  if (!isAllowed) return;
  const { path, query } = splitUrl(getExperimentFlag('autoescape_tempdata_url') ? resolveUrl(url) : url);
  const target = path + (query ? `?${query}` : '');
  if (!target) return;
  const name = `ST-${hashString(target).toString(36)}`;
  setCookie(name, buildQueryString(addScreenNonce(params)), TEMP_DATA_LIFETIME);
}

/** Adds the current screen's id to the parameters if they come from a click on a logged element. */
function addScreenNonce(params: QueryValues): QueryValues {
  const isLogged = 'itct' in params || 'ved' in params;
  return isLogged ? { ...params, csn: params.csn || getCurrentCsn() } : params;
}

/** Opens another page and returns true. With `storeOnly`, it only stores the parameters and returns false. */
export function navigateTo(url: string, params: QueryValues = {}, storeOnly = false): boolean {
  const eventId = getConfigValueOrUndefined('EVENT_ID');
  storeSessionTempData(url, eventId && !params.ei ? { ...params, ei: eventId } : params);
  if (storeOnly) return false;
  // On the service's own pages, a library changes the content without loading a new page.
  const library = getPageGlobal('zvdrevo.enabled')
    ? getPageGlobal<{ navigate(url: string): void }>('drevo')
    : undefined;
  if (library) library.navigate(sanitizeUrl(url));
  else setPageLocation(url);
  return true;
}

export function setPageLocation(url: string): void {
  location.href = sanitizeUrl(url);
}

/**
 * Opens an address in another window. If there is no `name`, the same address always uses the same window. But a page
 * of another host always gets a new window, which can't access this one.
 */
export function openWindow(url: string, name?: string, params?: QueryValues): void {
  if (params) storeSessionTempData(url, params);
  const safeUrl = sanitizeUrl(url);
  if (safeUrl !== url) logWarning(new Error(`Unsafe window.open URL: ${url}`));
  window.open(safeUrl, name || hashString(safeUrl).toString(36), name || isServicePage(safeUrl) ? '' : 'noopener');
}
