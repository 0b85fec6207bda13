/** Origin of the local stand-in for the service ("http://localhost:8081"), put in by the build; production has none. */
declare const LOCAL_SERVICE: string | undefined;

const localService = typeof LOCAL_SERVICE === 'string' ? LOCAL_SERVICE : undefined;
/** In a local build the stand-in answers for every host. */
const loopbackHosts = localService ? ['localhost', '127.0.0.1', '[::1]'] : [];

/** The host to use: in a local build always the stand-in's, with its port. */
/* @__NO_SIDE_EFFECTS__ */
export function host(productionHost: string): string {
  return localService ? localService.split('/')[2] : productionHost;
}

/** The domain to use: in a local build the stand-in's host name. */
/* @__NO_SIDE_EFFECTS__ */
function domain(productionDomain: string, subdomain = ''): string {
  return subdomain + (localService ? host('').replace(/:\d+$/, '') : productionDomain);
}

/** An address that takes the page's scheme. */
/* @__NO_SIDE_EFFECTS__ */
export function pageUrl(productionHost: string, path: string): string {
  return `//${host(productionHost)}${path}`;
}

/** Scheme for addresses that don't take the page's own. */
export const serviceProtocol = localService ? localService.split(':')[0] : 'https';

/** Names no host: only a local build's stand-in fits. */
const localPattern = addressPattern({ hosts: [], path: '' });

/** For what is never sent in the clear, except to a stand-in without https: browsers trust no certificate of its host. */
export function upgradeToHttps(url: string): string {
  return localService?.startsWith('http:') && localPattern.test(url) ? url : url.replace(/^http:/i, 'https:');
}

/** Whether the address counts as one of https. */
export function isSecureUrl(url: string): boolean {
  return /^https?:\/\//i.test(url) && upgradeToHttps(url) === url;
}

/** Cookies live here and are sent to everything below it. */
export const cookieDomain = domain('zuvio.com');
export const mainWebHost = host('www.zuvio.com');
/** The embed site that sets no cookies. */
export const privacyEnhancedHost = host('www.zuvio-nocookie.com');
export const gamingHost = host('gaming.zuvio.com');
export const shortLinkHost = host('go.zuvio.com');
export const imageHost = host('i.zuvioimages.com');
/** Whoever can't load this image is offline. */
export const networkProbeUrl = pageUrl('www.norbix.com', '/images/probe.gif');
/** Receives the playback statistics, unless the page names another host. */
export const defaultStatsHost = host('stats.zuvio.com');
/** Receives the statistics of players inside the parent company's own products. */
export const houseBrandStatsHost = host('video-stats.norbix.com');

/** Counts what happens to ads on the way to their first picture. */
export const adNetworkHost = host('ads.norbix.com');
/** Its own script that watches ads, for pages whose ads aren't played by the player. */
export const adClientTagUrl = `${serviceProtocol}://${adNetworkHost}/sitead/js/client_tag.js`;

/** Tells of the service's videos and channels. The key says who asks. */
export const dataApiHost = host('data.zuvio.com');
export const dataApiKey = 'zuvio-data-api-key_for-ads_000000000000';
/** Gathers how long the steps of the ads' code took, outside the player. */
export const adTimingHost = host('timing.norbix.com');
/** Has the script that reads the ads' errors out of the page. Without a host none is fetched. */
export const adErrorScriptHost = '';

/** Where the cookies of the ad service live, unless the page names the domain of a country. */
export const adCookieDomain = '.norbix.com';
/** Some countries have no ad service of their own. */
export const adCookieDomainPattern = /^\.norbix\.(?!(.*\.)?(cn|com\.bi|do|sl|ba|by|ma|am)$)(com?\.)?[a-z]{2,3}$/;

/** Hands out the tokens of one such domain. */
export function getAdIdentityUrl(adDomain: string): string {
  return `${serviceProtocol}://${host(`adservice${adDomain}`)}/adsid/integrator.js`;
}

/** The scripting interface for host pages, as its loader fetches it. */
export const staticContentHost = host('static.zuvioimages.com');
export const widgetApiPath = '/zvs/jsbin/www-widgetapi-zvf1/www-widgetapi.js';

/** Scripts of the cast platform, for browsers that don't bring its sender library. */
export const castStaticUrl = 'https://static.cast-platform.example';
export const castSenderUrl = `${castStaticUrl}/sender/v1/cast_sender.js`;
/** Browser extensions that carry the library, in the order in which they are tried. */
export const castExtensionIds: readonly string[] = ['zuvio-cast-extension', 'zuvio-cast-extension-beta'];
/** The service's own app, as the cast platform knows it. */
export const castAppId = 'ZUVIOTV';

/** Media servers live below this domain. */
export const mediaDomain = domain('zuviovideo.com');
/** Sends a request for a failed media server on to another one. */
export const mediaRedirectorHost = host('redirector.zuviovideo.com');
export const mediaA1Domain = domain('zuviovideo.com', 'a1.');
/** Old media caches ("r1.c.zuvio.com") live below this domain. */
export const legacyCacheDomain = domain('zuvio.com', 'c.');
/** Streams from this content-delivery host don't take the "alr" parameter. */
export const cdnHostWithoutAlr = 'zuvio.cdn-one.example';

/** Start of the names that the service's own stream metadata carries. A name, never fetched: the same in every build. */
export const metadataNamespace = 'http://zuvio.com';

/** Player styles of the parent company's own products, each with the namespace of its statistics. */
export const houseBrandStyles: ReadonlyMap<string, string> = new Map([
  ['norbix-movies', 'nm'],
  ['norbix-live', 'nl'],
  ['norbix-docs', 'nd'],
  ['norbix-mail', 'ni'],
  ['norbix-photos', 'np'],
  ['norbix-social', 'ns'],
  ['norbix-news', 'nn'],
  ['norbix-maps', 'na'],
  ['norbix-classroom', 'nc'],
]);
/** The film shop has help pages of its own. */
export const moviesPlayerStyle = 'norbix-movies';
/** Its pages are told apart by the viewer's accounts, in their path. */
export const communityHost = host('social.norbix.com');
/** Document pages may switch the player's context menu off. */
export const documentsPlayerStyle = 'norbix-docs';
/** Images of the videos that stand in documents, and the one for a video without an image. */
export const documentsThumbnailUrl = 'https://docs.norbix.com/thumbnail';
export const documentsBlankImageUrl = 'https://docs.norbix.com/images/blank.gif';
/** These products keep the links to the video on the service's site. */
export const stylesWithServiceLinks: readonly string[] = ['norbix-movies', 'norbix-live'];

/** Describes addresses on these hosts or anything below them, on any port. */
export interface AddressRule {
  readonly hosts: readonly string[];
  /** What the labels in front of the host's name must hold ("www."). */
  readonly subdomain?: RegExp;
  /** How the path begins. Unless it is given, the address may end with the host. */
  readonly path?: string | RegExp;
  /** The least that stands before the host, if that isn't "http://" or "https://": "//" takes the page's scheme. */
  readonly start?: '//' | '';
}

/** Answers like a regular expression, which would cost the browser several times as much. */
export interface AddressPattern {
  test(url: string): boolean;
}

/** Cuts any text into what stands before the host, the host, and all that follows its port. */
const partsPattern = /^((?:https?:)?\/\/|)([^/?#]*?)(?::\d+)?([/?#][\s\S]*|)$/;

/** A pattern for addresses that one of the rules describes, letter by letter: other spellings of a host don't count. */
/* @__NO_SIDE_EFFECTS__ */
export function addressPattern(...rules: readonly (AddressRule | RegExp)[]): AddressPattern {
  return {
    test(url) {
      const [, start, host, path] = partsPattern.exec(url)!;
      return rules.some((rule) =>
        rule instanceof RegExp
          ? rule.test(url)
          : start.endsWith(rule.start ?? '://') && isOnHost(host, rule) && beginsWith(path, rule.path),
      );
    },
  };
}

function isOnHost(host: string, { hosts, subdomain }: AddressRule): boolean {
  return [...hosts, ...loopbackHosts].some((name) => {
    const labels = host.slice(0, -name.length);
    return host.endsWith(name) && /^([\w-]{1,63}\.)*$/.test(labels) && (!subdomain || subdomain.test(labels));
  });
}

/** Without a beginning to look for, the path only must be one, if there is any. */
function beginsWith(path: string, beginning: string | RegExp = path && '/'): boolean {
  return typeof beginning === 'string' ? path.startsWith(beginning) : beginning.test(path);
}

const serviceDomains = ['zuvio.com', 'zuvio-nocookie.com', 'zuvioeducation.com'];
/** The scheme of these may be missing. */
const userContent: AddressRule = {
  hosts: ['images.norbixcontent.com', 'users.norbixcontent.com'],
  path: '/',
  start: '',
};
/** User content may stand on the sandbox domain, but its "/url" path redirects anywhere. */
const sandbox: AddressRule = { hosts: ['sandbox.norbixcontent.com'], path: /^\/(?!url\b)/ };

/*
 * Patterns of what the player trusts. Hosts of outside companies end in ".example", which nobody can register: put the
 * contracted partner's host in their place.
 */

/** Its addresses may take the page's scheme, like those of `adMediaPattern`. */
export const servicePattern = addressPattern({ hosts: serviceDomains, start: '//' });

export const trustedStreamPattern = addressPattern(
  { hosts: ['zuvio.com', 'norbix.com', 'zuviovideo.com', 'cdn-one.example', 'cdn-two.example'] },
  userContent,
  sandbox,
);

export const trustedImagePattern = addressPattern(
  { hosts: ['zuvio.com', 'norbix.com', 'zuvioimages.com'] },
  userContent,
  { hosts: ['favicons.norbixcontent.com'], path: /^\/favicons\b/ },
  sandbox,
  /^https?:\/\/zuvio\d+\.norbiximages\.com\//,
);

export const trustedCaptionsPattern = addressPattern(
  { hosts: serviceDomains },
  { hosts: ['corp.norbix.com', 'docs.norbix.com', 'mail.norbix.com', 'social.norbix.com'] },
  sandbox,
);

export const promotedVideoPattern = addressPattern(
  { hosts: ['ads.norbix.com', 'adservices.norbix.com'], path: /^\/(adclk|sitead\/conversion)\b/ },
  { hosts: ['www.zuvio.com'], path: /^\/sitead\/conversion\b/ },
);

export const viewabilityVendorPattern = addressPattern(
  {
    hosts: ['pixel.viewability-one.example', 'pixel.viewability-two.example', 'pixel.viewability-three.example'],
    path: '/',
  },
  { hosts: ['ads.norbix.com'], path: /^\/sitead\/viewability\b/ },
);

/** Files of ads that are videos of the service themselves. */
export const adMediaPattern = addressPattern({
  hosts: ['syndication.norbix.com', 'ad-media.norbixcontent.com'],
  path: '/',
  start: '//',
});

export const brandSurveyPattern = addressPattern({
  hosts: ['www.norbix.com', 'www.zuvio.com'],
  path: /^\/sitead\/(sul|xsul|psul|slav)\b/,
});

export const audienceMeasurementPattern = addressPattern(
  { hosts: ['secure.audience-measurement.example', 'cdn.audience-measurement.example'], path: '/' },
  /^https?:\/\/.*#ocr$/,
);

/** Sites whose root may serve as the service's base address. */
export const serviceBasePattern = addressPattern(
  { hosts: serviceDomains, subdomain: /www|web|canary|dev|^[\w-]{1,3}\.$/, path: '/' },
  {
    hosts: ['api.zuvio.com', 'dev.corp.norbix.com', 'docs.norbix.com', 'prod.corp.norbix.com', 'store.norbix.com'],
    path: '/',
  },
);
/** Documents of other companies lie in a folder for each domain, which is the base address there. */
export const documentsFolderPattern = addressPattern({ hosts: ['docs.norbix.com'], path: /^\/a\/[\w.-]+\// });

/** Pages that may embed the player with more rights: page type, house styles, the extended API. */
export const trustedEmbedderPattern = addressPattern(
  { hosts: serviceDomains, path: '/' },
  { hosts: ['norbix.com', 'partner-site.example'], path: '/' },
  { hosts: ['norbixcontent.com'], path: '/ad-templates/' },
  { hosts: ['sister-site.example'], path: '/watch/' },
);

/** Pages whose videos may all play media of outside sources. */
export const trustedAdDomainPattern = addressPattern(
  { hosts: ['zuvio.com', 'ads.norbix.com', 'adservices.norbix.com'], path: '/' },
  { hosts: ['norbixcontent.com'], path: '/ad-templates/' },
);

/** Origins (scheme, host, port) that may call the player's internal methods by name. */
export const trustedOriginPattern = addressPattern(
  { hosts: ['corp.norbix.com'], path: /^$/ },
  /^https:\/\/(([\w-]+\.)*zuvio|(docs|sandbox|search|ads|apps)\.norbix)\.com$/,
);
