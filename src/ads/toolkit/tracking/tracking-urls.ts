import { addUrlParams } from '../../../base/net/query-strings';
import { isSafeUrl } from '../../../base/net/safe-urls';
import { fillUrlMacros } from '../../../base/net/url-macros';
import { splitUrl } from '../../../base/net/url-parts';
import { engagementHostSuffix, knownSecurePattern, plainHttpPattern } from '../../../base/page/ad-server-settings';
import { servicePattern, serviceProtocol, upgradeToHttps } from '../../../base/page/service-settings';
import { getAdsExperimentRegistry } from '../core/experiments';
import { getPageUrlSignals } from '../core/page-signals';
import { adsSdkSettings } from '../core/settings';
import type { ViewabilityReport } from './direct-monitor';
import { type PingTransport, sendAutomatic, sendPlain, sendPrivately } from './pinger';

/** Values by the name of the macro. One with a text form of its own is asked anew for each address. */
export type MacroValues = Readonly<Record<string, unknown>>;

/** In the player, a page that came over https loads nothing else; the service has it everywhere. */
export function upgradeToHttpsIfAllowed(url: string): string {
  if (plainHttpPattern.test(url)) return url;
  const isPageSecure = location.protocol === 'https:';
  const isAllowed = isPageSecure && (adsSdkSettings.servicePlayerMode || knownSecurePattern.test(url));
  return isAllowed || isServiceUrl(url) ? forceHttps(url) : url;
}

/** Also for addresses that leave the scheme to the page. */
export const forceHttps = (url: string) => upgradeToHttps(url.replace(/^\/\//, `${serviceProtocol}://`));

/** Whether an ad leads to the service itself. */
export const isServiceUrl = (url: string) => servicePattern.test(url);

/** Whether the address can be the page on which ads are shown. */
export function isUsableHttpUrl(url: string): boolean {
  const { host = '', scheme } = splitUrl(url.trim());
  return /^https?$/i.test(scheme ?? '') && host.includes('.') && /[^\d.]/.test(host);
}

/** Tells the hosts that ask for it how the page treats its ads. */
export function addGedParameter(url: string, ged: string): string {
  return ged.trim() && splitUrl(url).host?.endsWith(engagementHostSuffix) ? addUrlParams(url, { ged }) : url;
}

export interface TrackingDetails {
  readonly viewability?: ViewabilityReport;
  /** What the page lets ads tell of it, else its own script is asked. */
  readonly pageSignals?: readonly string[];
  /** The receiver must not learn of the page, whoever it is. */
  readonly isPrivate?: boolean;
}

/** Calls the addresses that ad servers have left for an event. Nobody waits for them. */
export function sendTrackingPings(
  urls: readonly string[],
  macros: MacroValues = {},
  viewability?: ViewabilityReport,
): void {
  for (const url of urls) sendTrackingPing(url, macros, { viewability });
}

export function sendTrackingPing(url: string, macros?: MacroValues, details: TrackingDetails = {}): void {
  if (!url) return;
  const address = upgradeToHttpsIfAllowed(prepareTrackingUrl(url, macros, details));
  const transport = getPingTransport();
  if (details.isPrivate) sendPrivately(address);
  else if (adsSdkSettings.hideReferrerForVendorPings) sendAutomatic(address, transport);
  else sendPlain(address, transport);
}

const PROBING_EXPERIMENT = 41351089;
const BEACON_EXPERIMENT = 634360102;

/** The service's own player needs no detours. */
function getPingTransport(): PingTransport {
  const { servicePlayerMode } = adsSdkSettings;
  const experiments = getAdsExperimentRegistry();
  return {
    probesImages: !servicePlayerMode || experiments.isAdsExperimentActive(PROBING_EXPERIMENT),
    usesBeacon: !servicePlayerMode && experiments.isAdsExperimentActive(BEACON_EXPERIMENT),
  };
}

/** What a viewer did with one element of an ad. */
export function sendLabeledPing(url: string, label: string, values?: readonly unknown[]): void {
  if (url) sendTrackingPing(addUrlParams(url, { label, ...(values && { value: values.join(';') }) }));
}

export function prepareTrackingUrl(url: string, macros: MacroValues = {}, details: TrackingDetails = {}): string {
  return addPageSignals(addViewability(fillUrlMacros(url, macros), details.viewability), details.pageSignals);
}

/** Only addresses with a label want the report. */
function addViewability(url: string, report: ViewabilityReport | undefined): string {
  const label = report?.viewability ?? 'na';
  if (!report || !label.trim() || !/[?&]label=/.test(url)) return url;
  return addUrlParams(url, { acvw: label }).replace(/%2C/g, ',');
}

const SIGNALS = 'URL_SIGNALS';
/** What every server takes. */
const MAX_URL_LENGTH = 2048;

/** The page is described in texts of several lengths: the first that fits is sent. */
function addPageSignals(url: string, pageSignals: readonly string[] | undefined): string {
  if (!url.includes(`[${SIGNALS}]`)) return url;
  const signals = pageSignals ?? getPageUrlSignals() ?? [];
  const filled = signals.map((signal) => fillUrlMacros(url, { [SIGNALS]: signal }));
  return filled.find(({ length }) => length < MAX_URL_LENGTH) ?? url;
}

/** The advertiser's page can't reach back to this one. */
export function openUrlInNewWindow(url: string): void {
  if (url.trim() && isSafeUrl(url)) window.open(url, '_blank', 'noopener');
}
