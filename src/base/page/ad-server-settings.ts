import { host, startsWith, webAddress } from './service-settings';

/*
 * Ad servers, as the addresses of ad tags name them. Only the ads' own script holds this file. The local stand-in answers
 * for all hosts of the parent company, so the path must tell them apart.
 */

/** Ad tags may take the page's scheme. */
/* @__NO_SIDE_EFFECTS__ */
const adTagPattern = (host: string, path: string) =>
  startsWith(webAddress([host], `(?=/)[^?#]*${path}`, '(https?:)?//'));

const adServingDomain = 'adserving.norbix.com';

/** Ads that fit the content around them. */
export const contextualAdPattern = adTagPattern('contextual.norbix.com', '/sitead/(live/)?ads');
/** Tags with their parameters in the path, behind semicolons. The outside ad server's path has a query instead. */
export const legacyAdServerPattern = adTagPattern(adServingDomain, '/(ad|pfad)[xij]?/(?!g/1\\?)');
export const publisherAdServerPattern = adTagPattern(adServingDomain, '/wospad/(live/)?ads');
/** Lists the breaks of one of the service's videos. */
export const midrollInfoPattern = adTagPattern('zuvio.com', '/get_midroll_info');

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
export const postRequestPattern = startsWith(webAddress([`requests.${adServingDomain}`, `secure.${adServingDomain}`]));

/** Have https, whatever page the toolkit runs in. */
export const knownSecurePattern = startsWith(
  webAddress(['norbix.com', 'norbixcontent.com', 'norbiximages.com', 'zuvio.com', 'zuvioimages.com'], '([/?#]|$)'),
);
/** Has none. */
export const plainHttpPattern = startsWith(webAddress(['plain-content.ads.norbix.com'], '([/?#]|$)'));

/** Has the toolkit's own frames and movies, for pages that use it without the player. */
export const toolkitHost = host(`static.${adServingDomain}`);

/** Shows questions instead of a video. */
export const surveyScriptPattern = startsWith(
  webAddress([`static.${adServingDomain}`], '/instream/html5/survey/survey\\.html'),
);

/* @__NO_SIDE_EFFECTS__ */
const networkAddress = (path: string) => webAddress(['ads.norbix.com'], path);
const networkPingAddress = networkAddress('/sitead/gen_204\\b');
const publisherAdAddress = webAddress([`publisher.${adServingDomain}`]);

/** Who may learn what measurement companies have seen of an ad, by the name of the macro that tells it. */
export const viewabilityMacroPatterns: Readonly<Record<string, RegExp>> = {
  MOAT_INIT: startsWith(
    webAddress(['zuvio.viewability-one.example', 'testing.viewability-one.example']),
    networkPingAddress,
    networkAddress('/tavrel/3pty/moat-secure'),
  ),
  MOAT_VIEWABILITY: startsWith(
    webAddress(['viewability-one.example']),
    networkPingAddress,
    publisherAdAddress,
    networkAddress('/tavrel/3pty/moat'),
  ),
  IAS_VIEWABILITY: startsWith(
    webAddress(['viewability-two.example', 'viewability-two-test.example']),
    networkPingAddress,
    publisherAdAddress,
    networkAddress('/tavrel/3pty/ias'),
  ),
  DV_VIEWABILITY: startsWith(
    webAddress(['viewability-three.example']),
    networkPingAddress,
    publisherAdAddress,
    networkAddress('/tavrel/3pty/doubleverify'),
  ),
  NORBIX_VIEWABILITY: startsWith(
    publisherAdAddress,
    webAddress([`click.${adServingDomain}`, 'delivery.norbix.com', 'ads.norbix.com', 'zuvio.com']),
    `https?://ad[.-]([\\w-]+\\.)?${adServingDomain.replace(/\./g, '\\.')}(:\\d+)?(/|$)`,
  ),
};
