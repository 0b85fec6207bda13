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

/** Returns `isValid`. With `report`, also logs an invalid address. */
export function reportUrlCheck(isValid: boolean, url: string, report: boolean, label: string): boolean {
  if (!isValid && report) {
    logWarning(new Error(`Player URL validator detects invalid url. ${label}: ${url}`));
  }
  return isValid;
}

/**
 * Whether the address matches the pattern. Checks it as it is written and as the server reads it: browsers change
 * "/./url" into "/url", and servers read "/%75rl" as "/url", some also "/%2575rl".
 */
export function leadsTo(pattern: AddressPattern, url: string): boolean {
  if (!pattern.test(url)) return false;
  const served = resolveUrl(url).replace(/%(?:25)*(2[ef]|[4-7][\da-f])/gi, (_, code) => decodeURIComponent(`%${code}`));
  return pattern.test(resolveUrl(served));
}

/** Whether the address leads to the service. The page's own host counts as part of it. */
export function isServiceUrl(url: string): boolean {
  return Boolean(url) && (staysOnPageHost(url) || servicePattern.test(resolveUrl(url)));
}

/**
 * Whether the address is a page of the service itself. False for the service's redirect page, which can lead to any
 * site.
 */
export function isServicePage(url: string): boolean {
  return isServiceUrl(url) && !resolveUrl(url).includes('/redirect?');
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

/** Returns the part of an address that can be the service's base address, or "" if the host isn't allowed. */
export function extractServiceBaseUrl(url: string): string {
  if (!serviceBasePattern.test(url)) return '';
  const partCount = documentsFolderPattern.test(url) ? 5 : 3;
  return `${url.split('/', partCount).join('/')}/`;
}

/**
 * Replaces scheme, host and port of the address with those of the page. If the page's address has no port, the port
 * stays.
 */
export function moveUrlToPageHost(url: string): string {
  const parts = splitUrl(url);
  const { scheme, host, port } = getPageUrlParts();
  return joinUrl({ ...parts, scheme, host, port: port ?? parts.port });
}

export function applyPageProtocol(url: string): string {
  return joinUrl({ ...splitUrl(url), scheme: getPageUrlParts().scheme });
}
