/*
 * Tests addresses against patterns and hosts from the page's ad server settings. Each function
 * takes the address alone and keeps no state.
 */
import { splitUrl } from '../../../base/net/url-parts';
import {
  bidManagerHost,
  contextualAdPattern,
  engagementHostSuffix,
  legacyAdServerPattern,
  midrollInfoPattern,
  publisherAdServerPattern,
} from '../../../base/page/ad-server-settings';

/** These functions recognise the kind of an ad server by the form of its addresses. */

export const isContextualAdRequestUrl = (url: string) => contextualAdPattern.test(url);
export const isPublisherAdServerUrl = (url: string) => publisherAdServerPattern.test(url);
export const isMidrollInfoUrl = (url: string) => midrollInfoPattern.test(url);
export const isBidManagerUrl = (url: string) => splitUrl(url).host === bidManagerHost;

export function isLegacyAdServerUrl(url: string): boolean {
  // Addresses that fit the pattern are still refused if their host has the engagement suffix.
  // Without a host, the pattern alone decides.
  return legacyAdServerPattern.test(url) && !splitUrl(url).host?.endsWith(engagementHostSuffix);
}

export function isKnownAdServerUrl(url: string): boolean {
  // Addresses that only fit `isMidrollInfoUrl` don't count here.
  return [isContextualAdRequestUrl, isLegacyAdServerUrl, isPublisherAdServerUrl, isBidManagerUrl].some((is) => is(url));
}
