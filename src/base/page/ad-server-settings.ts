import { type AddressPattern, type AddressRule, addressPattern, host } from './service-settings';

/*
 * Hosts and addresses of ad servers. Only the ads' script contains this file. In a local build, all hosts here are the
 * local service, so the patterns of ad tags also need a path to tell the servers apart.
 */

/** Returns a pattern for ad tags, whose scheme may be missing. */
/* @__NO_SIDE_EFFECTS__ */
const adTagPattern = (host: string, path: RegExp) => addressPattern({ hosts: [host], path, start: '//' });

const adServingDomain = 'adserving.norbix.com';

/** Addresses of ads that fit the content around them. */
export const contextualAdPattern = adTagPattern('contextual.norbix.com', /^[^?#]*\/sitead\/(live\/)?ads/);
/**
 * Addresses with parameters in the path, after semicolons. Paths with "g/1?" don't match: they belong to `rondelHost`.
 */
export const legacyAdServerPattern = adTagPattern(adServingDomain, /^[^?#]*\/(ad|pfad)[xij]?\/(?!g\/1\?)/);
export const publisherAdServerPattern = adTagPattern(adServingDomain, /^[^?#]*\/wospad\/(live\/)?ads/);
/** Addresses that return the ad breaks of one of the service's videos. */
export const midrollInfoPattern = adTagPattern('zuvio.com', /^[^?#]*\/get_midroll_info/);

/** Requests to hosts with this suffix also contain a description of how the page treats its ads. */
export const engagementHostSuffix = `.g.${adServingDomain}`;
/** Host that auctions each ad request. */
export const bidManagerHost = 'bidding.norbix.com';
/** Suffix of all hosts of another company's ad server. They support https. */
export const rondelHostSuffix = '.rondel.example';
export const rondelHost = host('ads.rondel.example');

/** This service returns the target of a short link. It needs a `key`. */
export const urlShortener = {
  host: host('shortener.norbix.com'),
  linkHost: 'link.norbix.com',
  key: '',
};

/** Ad servers that accept a request's parameters in its body. */
export const postRequestPattern = addressPattern({
  hosts: [`requests.${adServingDomain}`, `secure.${adServingDomain}`],
});

/** Hosts that are known to support https. */
export const knownSecurePattern = addressPattern({
  hosts: ['norbix.com', 'norbixcontent.com', 'norbiximages.com', 'zuvio.com', 'zuvioimages.com'],
  path: '',
});
/** A host that doesn't support https. */
export const plainHttpPattern = addressPattern({ hosts: ['plain-content.ads.norbix.com'], path: '' });

/** Host of the ads toolkit's frames and Flash files, for pages that use the toolkit without the player. */
export const toolkitHost = host(`static.${adServingDomain}`);

/** Addresses of ads that show survey questions instead of a video. */
export const surveyScriptPattern = addressPattern({
  hosts: [`static.${adServingDomain}`],
  path: '/instream/html5/survey/survey.html',
});

const networkPing: AddressRule = { hosts: ['ads.norbix.com'], path: /^\/sitead\/gen_204\b/ };
const publisherAds: AddressRule = { hosts: [`publisher.${adServingDomain}`] };

/** For each macro that stands for a measurement company's report about an ad, the servers that may get this report. */
export const viewabilityMacroPatterns: Readonly<Record<string, AddressPattern>> = {
  MOAT_INIT: addressPattern(
    { hosts: ['zuvio.viewability-one.example', 'testing.viewability-one.example'] },
    networkPing,
    { hosts: ['ads.norbix.com'], path: '/tavrel/3pty/moat-secure' },
  ),
  MOAT_VIEWABILITY: addressPattern({ hosts: ['viewability-one.example'] }, networkPing, publisherAds, {
    hosts: ['ads.norbix.com'],
    path: '/tavrel/3pty/moat',
  }),
  IAS_VIEWABILITY: addressPattern(
    { hosts: ['viewability-two.example', 'viewability-two-test.example'] },
    networkPing,
    publisherAds,
    { hosts: ['ads.norbix.com'], path: '/tavrel/3pty/ias' },
  ),
  DV_VIEWABILITY: addressPattern({ hosts: ['viewability-three.example'] }, networkPing, publisherAds, {
    hosts: ['ads.norbix.com'],
    path: '/tavrel/3pty/doubleverify',
  }),
  NORBIX_VIEWABILITY: addressPattern(
    publisherAds,
    { hosts: [`click.${adServingDomain}`, 'delivery.norbix.com', 'ads.norbix.com', 'zuvio.com'] },
    /^https?:\/\/ad[.-]([\w-]+\.)?adserving\.norbix\.com(:\d+)?(\/|$)/,
  ),
};
