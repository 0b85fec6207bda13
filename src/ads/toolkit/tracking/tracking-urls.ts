import { addUrlParams } from '../../../base/net/query-strings';
import { isSafeUrl } from '../../../base/net/safe-urls';
import { isAudienceMeasurementUrl, isBrandSurveyUrl, isViewabilityVendorUrl } from '../../../base/net/trusted-urls';
import { fillUrlMacros } from '../../../base/net/url-macros';
import { servicePattern, upgradeToHttps } from '../../../base/page/service-settings';
import { adsSdkSettings } from '../core/settings';
import type { ViewabilityReport } from './direct-monitor';

/** Values by the name of the macro. One with a text form of its own is asked anew for each address. */
export type MacroValues = Readonly<Record<string, unknown>>;

/** A page that came over https loads nothing else; the service has it everywhere. */
export function upgradeToHttpsIfAllowed(url: string): string {
  return location.protocol === 'https:' || servicePattern.test(url) ? upgradeToHttps(url) : url;
}

/** Calls the addresses that ad servers have left for an event. Nobody waits for them. */
export function sendTrackingPings(
  urls: readonly string[],
  macros: MacroValues = {},
  viewability?: ViewabilityReport,
): void {
  for (const url of urls) sendTrackingPing(addPageSignals(addViewability(fillUrlMacros(url, macros), viewability)));
}

/** Only addresses with a label want the report. */
function addViewability(url: string, report: ViewabilityReport | undefined): string {
  if (!report || !/[?&]label=/.test(url)) return url;
  return addUrlParams(url, { acvw: report.viewability ?? 'na' }).replace(/%2C/g, ',');
}

const SIGNALS = 'URL_SIGNALS';
/** What every server takes. */
const MAX_URL_LENGTH = 2048;
type SignalsWindow = Window & { Norb_Adlume_Tavrel_getUrlSignalsArray?: () => readonly string[] };

/** The ad network's script on the page knows more of it, in texts of several lengths: the first that fits is sent. */
function addPageSignals(url: string): string {
  if (!url.includes(`[${SIGNALS}]`)) return url;
  try {
    const signals = (window as SignalsWindow).Norb_Adlume_Tavrel_getUrlSignalsArray?.() ?? [];
    const filled = signals.map((signal) => fillUrlMacros(url, { [SIGNALS]: signal }));
    return filled.find(({ length }) => length < MAX_URL_LENGTH) ?? url;
  } catch {
    return url;
  }
}

/** The browser may drop an image that nobody holds before it has loaded. */
const pendingImages = /* @__PURE__ */ new Set<HTMLImageElement>();

export function sendTrackingPing(url: string): void {
  if (!url) return;
  const image = new Image();
  if (adsSdkSettings.hideReferrerForVendorPings && isVendorUrl(url)) image.referrerPolicy = 'no-referrer';
  pendingImages.add(image);
  image.onload = image.onerror = () => pendingImages.delete(image);
  image.src = upgradeToHttpsIfAllowed(url);
}

/** Measurement companies must not learn on which page an ad is shown. */
function isVendorUrl(url: string): boolean {
  return isAudienceMeasurementUrl(url) || isViewabilityVendorUrl(url) || isBrandSurveyUrl(url);
}

/** The advertiser's page can't reach back to this one. */
export function openUrlInNewWindow(url: string): void {
  if (isSafeUrl(url)) window.open(url, '_blank', 'noopener');
}
