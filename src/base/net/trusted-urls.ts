import { logWarning } from '../logging/error-log';
import {
  type AddressPattern,
  audienceMeasurementPattern,
  brandSurveyPattern,
  documentsFolderPattern,
  promotedVideoPattern,
  serviceBasePattern,
  servicePattern,
  trustedCaptionsPattern,
  trustedImagePattern,
  trustedStreamPattern,
  viewabilityVendorPattern,
} from '../page/service-settings';
import { resolveUrl, staysOnPageHost } from './safe-urls';
import { getPageUrlParts, joinUrl, splitUrl } from './url-parts';

/** Answers `isValid`; a rejected address is reported when the caller asks for it. */
export function reportUrlCheck(isValid: boolean, url: string, report: boolean, label: string): boolean {
  if (!isValid && report) {
    logWarning(new Error(`Player URL validator detects invalid url. ${label}: ${url}`));
  }
  return isValid;
}

/**
 * The address must match as it stands and as it arrives: browsers take "/./url" for "/url", servers "/%75rl" as well.
 * Without slashes in front the host is only a path to the browser.
 */
function leadsTo(pattern: AddressPattern, url: string): boolean {
  if (!url || !pattern.test(url)) return false;
  return !/^(https?:)?\/\//.test(url) || pattern.test(resolveUrl(url).replace(/%[4-7][\da-f]/gi, decodeURIComponent));
}

/** Whether the browser will ask the service itself. Addresses without a host belong to the page, and so do count. */
export function isServiceUrl(url: string): boolean {
  return Boolean(url) && (staysOnPageHost(url) || servicePattern.test(resolveUrl(url)));
}

export function isTrustedStreamUrl(url: string, report = false): boolean {
  return reportUrlCheck(leadsTo(trustedStreamPattern, url), url, report, 'Trusted Stream URL');
}

export function isTrustedImageUrl(url: string, report = false): boolean {
  return reportUrlCheck(leadsTo(trustedImagePattern, url), url, report, 'Trusted Image URL');
}

export function isTrustedCaptionsUrl(url: string, report = false): boolean {
  return reportUrlCheck(leadsTo(trustedCaptionsPattern, url), url, report, 'Captions URL');
}

export function isTrustedPromotedVideoUrl(url: string, report = false): boolean {
  return reportUrlCheck(leadsTo(promotedVideoPattern, url), url, report, 'Trusted Promoted Video Domain URL');
}

export function isViewabilityVendorUrl(url: string, report = false): boolean {
  return reportUrlCheck(leadsTo(viewabilityVendorPattern, url), url, report, 'Seenwell 3rd Party Integration URL');
}

export function isBrandSurveyUrl(url: string, report = false): boolean {
  return reportUrlCheck(leadsTo(brandSurveyPattern, url), url, report, 'Norbix/Zuvio Surveon URL');
}

export function isAudienceMeasurementUrl(url: string, report = false): boolean {
  return reportUrlCheck(leadsTo(audienceMeasurementPattern, url), url, report, 'Audience measurement URL');
}

/** The part of an address that can serve as the service's base address, empty for other hosts. */
export function extractServiceBaseUrl(url: string): string {
  if (!serviceBasePattern.test(url)) return '';
  const partCount = documentsFolderPattern.test(url) ? 5 : 3;
  return `${url.split('/', partCount).join('/')}/`;
}

/** Moves an address to the page's own scheme and host. A page on the default port leaves the address's port alone. */
export function moveUrlToPageHost(url: string): string {
  const parts = splitUrl(url);
  const { scheme, host, port } = getPageUrlParts();
  return joinUrl({ ...parts, scheme, host, port: port ?? parts.port });
}

export function applyPageProtocol(url: string): string {
  return joinUrl({ ...splitUrl(url), scheme: getPageUrlParts().scheme });
}
