import { logWarning } from './error-log';
import {
  audienceMeasurementPattern,
  brandSurveyPattern,
  promotedVideoPattern,
  serviceBaseUrlPattern,
  trustedCaptionsPattern,
  trustedImagePattern,
  trustedStreamPattern,
  viewabilityVendorPattern,
} from './service-settings';
import { getPageUrlParts, joinUrl, splitUrl } from './url-parts';

/** Answers `isValid`; a rejected address is reported when the caller asks for it. */
export function reportUrlCheck(isValid: boolean, url: string, report: boolean, label: string): boolean {
  if (!isValid && report) {
    logWarning(new Error(`Player URL validator detects invalid url. ${label}: ${url}`));
  }
  return isValid;
}

export function isTrustedStreamUrl(url: string, report = false): boolean {
  return reportUrlCheck(trustedStreamPattern.test(url), url, report, 'Trusted Stream URL');
}

export function isTrustedImageUrl(url: string, report = false): boolean {
  return reportUrlCheck(trustedImagePattern.test(url), url, report, 'Trusted Image URL');
}

export function isTrustedCaptionsUrl(url: string, report = false): boolean {
  return reportUrlCheck(trustedCaptionsPattern.test(url), url, report, 'Captions URL');
}

export function isTrustedPromotedVideoUrl(url: string, report = false): boolean {
  return reportUrlCheck(promotedVideoPattern.test(url), url, report, 'Trusted Promoted Video Domain URL');
}

export function isViewabilityVendorUrl(url: string, report = false): boolean {
  return reportUrlCheck(viewabilityVendorPattern.test(url), url, report, 'Seenwell 3rd Party Integration URL');
}

export function isBrandSurveyUrl(url: string, report = false): boolean {
  return reportUrlCheck(brandSurveyPattern.test(url), url, report, 'Norbix/Zuvio Surveon URL');
}

export function isAudienceMeasurementUrl(url: string, report = false): boolean {
  return reportUrlCheck(audienceMeasurementPattern.test(url), url, report, 'Audience measurement URL');
}

/** The part of an address that can serve as the service's base address, empty for other hosts. */
export function extractServiceBaseUrl(url: string): string {
  return serviceBaseUrlPattern.exec(url)?.[0] ?? '';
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
