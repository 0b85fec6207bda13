import { addUrlParams } from '../../../base/net/query-strings';
import { isSafeUrl, sanitizeUrl } from '../../../base/net/safe-urls';
import { fillUrlMacros } from '../../../base/net/url-macros';
import { splitUrl } from '../../../base/net/url-parts';
import { engagementHostSuffix, knownSecurePattern, plainHttpPattern } from '../../../base/page/ad-server-settings';
import { servicePattern, serviceProtocol, upgradeToHttps } from '../../../base/page/service-settings';
import { MAX_EVENT_PINGS } from '../../../base/values/list-limits';
import { getAdsExperimentRegistry } from '../core/experiments';
import { getPageUrlSignals } from '../core/page-signals';
import { adsSdkSettings } from '../core/settings';
import type { ViewabilityReport } from './direct-monitor';
import { type PingTransport, sendAutomatic, sendPlain, sendPrivately } from './pinger';

/** Values by the name of the macro. A value with its own `toString` is computed anew for each address. */
export type MacroValues = Readonly<Record<string, unknown>>;

/**
 * Returns the address with https if it belongs to the service. On https pages, also changes the addresses of other
 * servers: all of them in the service's player, elsewhere only those that are known to support https.
 */
export function upgradeToHttpsIfAllowed(url: string): string {
  if (plainHttpPattern.test(url)) return url;
  const isPageSecure = location.protocol === 'https:';
  const isAllowed = isPageSecure && (adsSdkSettings.servicePlayerMode || knownSecurePattern.test(url));
  return isAllowed || isServiceUrl(url) ? forceHttps(url) : url;
}

/** Changes the address to https, even if it starts with "//". */
export const forceHttps = (url: string) => upgradeToHttps(url.replace(/^\/\//, `${serviceProtocol}://`));

/** Whether the address belongs to the service. */
export const isServiceUrl = (url: string) => servicePattern.test(url);

/** Whether the address can be that of a page with ads: it starts with http(s), and its host is a name with a dot. */
export function isUsableHttpUrl(url: string): boolean {
  const { host = '', scheme } = splitUrl(url.trim());
  return /^https?$/i.test(scheme ?? '') && host.includes('.') && /[^\d.]/.test(host);
}

/** Adds a description of the place where the ad will show, if the server expects one. */
export function addGedParameter(url: string, ged: string): string {
  return ged.trim() && splitUrl(url).host?.endsWith(engagementHostSuffix) ? addUrlParams(url, { ged }) : url;
}

export interface TrackingDetails {
  readonly viewability?: ViewabilityReport;
  /**
   * Descriptions of the page with the ad. Only needed if the toolkit runs in a frame of its own: by default, this page
   * is described.
   */
  readonly pageSignals?: readonly string[];
  /** If true, the server doesn't get the page's address. */
  readonly isPrivate?: boolean;
  /** The addresses that were already called for this event. They aren't called again. */
  readonly called?: Set<string>;
}

/** Calls tracking addresses of an ad. The result doesn't matter. */
export function sendTrackingPings(
  urls: readonly string[],
  macros: MacroValues = {},
  viewability?: ViewabilityReport,
): void {
  for (const url of urls.slice(0, MAX_EVENT_PINGS)) sendTrackingPing(url, macros, { viewability });
}

export function sendTrackingPing(url: string, macros?: MacroValues, details: TrackingDetails = {}): void {
  if (!url) return;
  const address = upgradeToHttpsIfAllowed(prepareTrackingUrl(url, macros, details));
  if (details.called?.has(address)) return;
  details.called?.add(address);
  const transport = getPingTransport();
  if (details.isPrivate) sendPrivately(address);
  else if (adsSdkSettings.hideReferrerForVendorPings) sendAutomatic(address, transport);
  else sendPlain(address, transport);
}

const PROBING_EXPERIMENT = 41351089;
const BEACON_EXPERIMENT = 634360102;

/** Returns how requests are sent. The service's own player sends images without testing them, and no beacons. */
function getPingTransport(): PingTransport {
  const { servicePlayerMode } = adsSdkSettings;
  const experiments = getAdsExperimentRegistry();
  return {
    probesImages: !servicePlayerMode || experiments.isAdsExperimentActive(PROBING_EXPERIMENT),
    usesBeacon: !servicePlayerMode && experiments.isAdsExperimentActive(BEACON_EXPERIMENT),
  };
}

/** Reports what a viewer did with one element of an ad. */
export function sendLabeledPing(url: string, label: string, values?: readonly unknown[]): void {
  if (url) sendTrackingPing(addUrlParams(url, { label, ...(values && { value: values.join(';') }) }));
}

export function prepareTrackingUrl(url: string, macros: MacroValues = {}, details: TrackingDetails = {}): string {
  return addPageSignals(addViewability(fillUrlMacros(url, macros), details.viewability), details.pageSignals);
}

/** Adds how much of the ad was seen, but only to addresses with a "label". */
function addViewability(url: string, report: ViewabilityReport | undefined): string {
  const label = report?.viewability ?? 'na';
  if (!report || !label.trim() || !/[?&]label=/.test(url)) return url;
  return addUrlParams(url, { acvw: label }).replace(/%2C/g, ',');
}

const SIGNALS = 'URL_SIGNALS';
/** Longer addresses are avoided, because some servers refuse them. */
const MAX_URL_LENGTH = 2048;

/** Fills in a description of the page, the first one with which the address isn't too long. */
function addPageSignals(url: string, pageSignals: readonly string[] | undefined): string {
  if (!url.includes(`[${SIGNALS}]`)) return url;
  const signals = pageSignals ?? getPageUrlSignals() ?? [];
  const filled = signals.map((signal) => fillUrlMacros(url, { [SIGNALS]: signal }));
  return filled.find(({ length }) => length < MAX_URL_LENGTH) ?? url;
}

/** Opens the address in a new window, which can't access this one. */
export function openUrlInNewWindow(url: string): void {
  if (url.trim() && isSafeUrl(url)) window.open(sanitizeUrl(url), '_blank', 'noopener');
}
