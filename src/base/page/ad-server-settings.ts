import { type AddressPattern, type AddressRule, addressPattern, host } from './service-settings';

/*
 * Ad servers, as the addresses of ad tags name them. Only the ads' own script holds this file. The local stand-in answers
 * for all hosts of the parent company, so the path must tell them apart.
 */

/** Ad tags may take the page's scheme. */
/* @__NO_SIDE_EFFECTS__ */
const adTagPattern = (host: string, path: RegExp) => addressPattern({ hosts: [host], path, start: '//' });

const adServingDomain = 'adserving.norbix.com';

/** Ads that fit the content around them. */
export const contextualAdPattern = adTagPattern('contextual.norbix.com', /^[^?#]*\/sitead\/(live\/)?ads/);
/** Tags with their parameters in the path, behind semicolons. The outside ad server's path has a query instead. */
export const legacyAdServerPattern = adTagPattern(adServingDomain, /^[^?#]*\/(ad|pfad)[xij]?\/(?!g\/1\?)/);
export const publisherAdServerPattern = adTagPattern(adServingDomain, /^[^?#]*\/wospad\/(live\/)?ads/);
/** Lists the breaks of one of the service's videos. */
export const midrollInfoPattern = adTagPattern('zuvio.com', /^[^?#]*\/get_midroll_info/);

/** These hosts also want to know how the page treats its ads. */
export const engagementHostSuffix = `.g.${adServingDomain}`;
/** Trades each request. */
export const bidManagerHost = 'bidding.norbix.com';
/** An outside ad server that has https everywhere. */
export const rondelHostSuffix = '.rondel.example';
export const rondelHost = host('ads.rondel.example');

/** Tells where short links lead. Without a key it isn't asked. */
export const urlShortener = {
  host: host('shortener.norbix.com'),
  linkHost: 'link.norbix.com',
  key: '',
};

/** Take long requests in their body. */
export const postRequestPattern = addressPattern({
  hosts: [`requests.${adServingDomain}`, `secure.${adServingDomain}`],
});

/** Have https, whatever page the toolkit runs in. */
export const knownSecurePattern = addressPattern({
  hosts: ['norbix.com', 'norbixcontent.com', 'norbiximages.com', 'zuvio.com', 'zuvioimages.com'],
  path: '',
});
/** Has none. */
export const plainHttpPattern = addressPattern({ hosts: ['plain-content.ads.norbix.com'], path: '' });

/** Has the toolkit's own frames and movies, for pages that use it without the player. */
export const toolkitHost = host(`static.${adServingDomain}`);

/** Shows questions instead of a video. */
export const surveyScriptPattern = addressPattern({
  hosts: [`static.${adServingDomain}`],
  path: '/instream/html5/survey/survey.html',
});

const networkPing: AddressRule = { hosts: ['ads.norbix.com'], path: /^\/sitead\/gen_204\b/ };
const publisherAds: AddressRule = { hosts: [`publisher.${adServingDomain}`] };

/** Who may learn what measurement companies have seen of an ad, by the name of the macro that tells it. */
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
