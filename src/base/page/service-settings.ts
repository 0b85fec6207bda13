/** Origin of the local service, such as "http://localhost:8081". The build sets it; in production it is undefined. */
declare const LOCAL_SERVICE: string | undefined;

const localService = typeof LOCAL_SERVICE === 'string' ? LOCAL_SERVICE : undefined;
/** Host names of the local service. A local build accepts them wherever another host is expected. */
const loopbackHosts = localService ? ['localhost', '127.0.0.1', '[::1]'] : [];

/** Returns the given host, or in a local build the local service's host with its port. */
/* @__NO_SIDE_EFFECTS__ */
export function host(productionHost: string): string {
  return localService ? localService.split('/')[2] : productionHost;
}

/** Returns the given domain, or in a local build the local service's host name. */
/* @__NO_SIDE_EFFECTS__ */
function domain(productionDomain: string, subdomain = ''): string {
  return subdomain + (localService ? host('').replace(/:\d+$/, '') : productionDomain);
}

/** Returns an address without a scheme, so that browsers use that of the page. */
/* @__NO_SIDE_EFFECTS__ */
export function pageUrl(productionHost: string, path: string): string {
  return `//${host(productionHost)}${path}`;
}

/** Scheme for addresses that don't use the page's scheme. */
export const serviceProtocol = localService ? localService.split(':')[0] : 'https';

/** Matches addresses of the local service. In production it matches nothing. */
const localPattern = addressPattern({ hosts: [], path: '' });

/** Changes http into https, except for a local service without https: browsers trust no certificate of its host. */
export function upgradeToHttps(url: string): string {
  return localService?.startsWith('http:') && localPattern.test(url) ? url : url.replace(/^http:/i, 'https:');
}

/** Whether the address uses https, or belongs to a local service without https. */
export function isSecureUrl(url: string): boolean {
  return /^https?:\/\//i.test(url) && upgradeToHttps(url) === url;
}

/** Domain of the cookies, which are also sent to its subdomains. */
export const cookieDomain = domain('zuvio.com');
export const mainWebHost = host('www.zuvio.com');
/** The embed site that sets no cookies. */
export const privacyEnhancedHost = host('www.zuvio-nocookie.com');
export const gamingHost = host('gaming.zuvio.com');
export const shortLinkHost = host('go.zuvio.com');
export const imageHost = host('i.zuvioimages.com');
/** Address of an image. If the image can't be loaded, the player assumes that the browser is offline. */
export const networkProbeUrl = pageUrl('www.norbix.com', '/images/probe.gif');
/** This host gets the playback statistics, unless the page names another host. */
export const defaultStatsHost = host('stats.zuvio.com');
/** This host gets the statistics of players inside the parent company's own products. */
export const houseBrandStatsHost = host('video-stats.norbix.com');

/** Host of the ad network. It also gets error reports about ads. */
export const adNetworkHost = host('ads.norbix.com');
/** Address of the ad network's script that observes ads. Only pages that show ads without the player load it. */
export const adClientTagUrl = `${serviceProtocol}://${adNetworkHost}/sitead/js/client_tag.js`;

/** Host of an API with data about videos and channels. `dataApiKey` identifies the caller. */
export const dataApiHost = host('data.zuvio.com');
export const dataApiKey = 'zuvio-data-api-key_for-ads_000000000000';
/** On pages without the player, this host gets the times that the steps of the ads' code take. */
export const adTimingHost = host('timing.norbix.com');
/** Host of a script that collects the ads' errors from the page. If it is empty, the script isn't loaded. */
export const adErrorScriptHost = '';

/** Domain of the ad service's cookies, unless the page names that of a country. */
export const adCookieDomain = '.norbix.com';
/** Matches the ad service's domains in all countries. The listed countries have none. */
export const adCookieDomainPattern = /^\.norbix\.(?!(.*\.)?(cn|com\.bi|do|sl|ba|by|ma|am)$)(com?\.)?[a-z]{2,3}$/;

/** Returns the address of the script that provides the advertising token for a domain. */
export function getAdIdentityUrl(adDomain: string): string {
  return `${serviceProtocol}://${host(`adservice${adDomain}`)}/adsid/integrator.js`;
}

/** Host and path of the scripting interface for host pages. `player_api.js` loads it from there. */
export const staticContentHost = host('static.zuvioimages.com');
export const widgetApiPath = '/zvs/jsbin/www-widgetapi-zvf1/www-widgetapi.js';

/**
 * Address of the cast platform's scripts. Used in browsers that don't contain the platform's library for connecting to
 * TVs.
 */
export const castStaticUrl = 'https://static.cast-platform.example';
export const castSenderUrl = `${castStaticUrl}/sender/v1/cast_sender.js`;
/**
 * Ids of browser extensions that contain the cast platform's library for connecting to TVs, in the order in which they
 * are tried.
 */
export const castExtensionIds: readonly string[] = ['zuvio-cast-extension', 'zuvio-cast-extension-beta'];
/** Id of the service's own app on the cast platform. */
export const castAppId = 'ZUVIOTV';

/** Domain of the media servers. */
export const mediaDomain = domain('zuviovideo.com');
/** This host redirects requests to another media server. Used if a media server has failed. */
export const mediaRedirectorHost = host('redirector.zuviovideo.com');
export const mediaA1Domain = domain('zuviovideo.com', 'a1.');
/** Domain of old media caches, such as "r1.c.zuvio.com". */
export const legacyCacheDomain = domain('zuvio.com', 'c.');
/** Streams from this content-delivery host don't accept the "alr" parameter. */
export const cdnHostWithoutAlr = 'zuvio.cdn-one.example';

/**
 * The names in the service's stream metadata begin with this text. Nothing is requested from there, so local builds use
 * it, too.
 */
export const metadataNamespace = 'http://zuvio.com';

/** For each player style of the parent company's products, its namespace in the statistics. */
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
/** Player style of the film shop, which has its own help pages. */
export const moviesPlayerStyle = 'norbix-movies';
/** Host of the community's site. Links to it contain the viewer's account in their path. */
export const communityHost = host('social.norbix.com');
/** Player style in documents of the parent company. Their pages may turn off the browser's context menu. */
export const documentsPlayerStyle = 'norbix-docs';
/** Address of the image of a video in a document. If the video has no id, `documentsBlankImageUrl` is shown. */
export const documentsThumbnailUrl = 'https://docs.norbix.com/thumbnail';
export const documentsBlankImageUrl = 'https://docs.norbix.com/images/blank.gif';
/** Styles of products that show links to the service's site. All others hide these links. */
export const stylesWithServiceLinks: readonly string[] = ['norbix-movies', 'norbix-live'];

/** Describes which addresses match: those on these hosts and their subdomains, on any port. */
export interface AddressRule {
  readonly hosts: readonly string[];
  /** What the subdomain must match, such as "www.". If unset, any subdomain matches. */
  readonly subdomain?: RegExp;
  /** How the path must begin. If unset, any path matches, even an empty one. */
  readonly path?: string | RegExp;
  /** What must stand before the host. If unset: "http://" or "https://". With "//", the scheme may also be missing. */
  readonly start?: '//';
}

/** Tests addresses like a regular expression, but is several times as fast. */
export interface AddressPattern {
  test(url: string): boolean;
}

/** Splits an address into the part before the host, the host, and the part after the port. Matches any text. */
const partsPattern = /^((?:https?:)?\/\/|)([^/?#]*?)(?::\d+)?([/?#][\s\S]*|)$/;

/** Returns a pattern for addresses that match one of the rules. Hosts must be spelled exactly as in the rule. */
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

/** Whether the path begins with `beginning`. If `beginning` is unset, the path must begin with "/" or be empty. */
function beginsWith(path: string, beginning: string | RegExp = path && '/'): boolean {
  return typeof beginning === 'string' ? path.startsWith(beginning) : beginning.test(path);
}

const serviceDomains = ['zuvio.com', 'zuvio-nocookie.com', 'zuvioeducation.com'];
/** Hosts with users' content. Their scheme may be missing. */
const userContent: AddressRule = {
  hosts: ['images.norbixcontent.com', 'users.norbixcontent.com'],
  path: '/',
  start: '//',
};
/** The sandbox domain also has users' content. Its "/url" path is excluded, because it redirects to any site. */
const sandbox: AddressRule = { hosts: ['sandbox.norbixcontent.com'], path: /^\/(?!\/*url\b)/i };

/*
 * Patterns of addresses that the player trusts. Hosts that end in ".example" are placeholders, which nobody can
 * register: replace them with the hosts of contracted partners.
 */

/** Addresses of the service. Their scheme may be missing. */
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

/** Addresses of media files for ads that are also videos of the service. */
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

/** Sites whose address can be the service's base address. */
export const serviceBasePattern = addressPattern(
  { hosts: serviceDomains, subdomain: /www|web|canary|dev|^[\w-]{1,3}\.$/, path: '/' },
  {
    hosts: ['api.zuvio.com', 'dev.corp.norbix.com', 'docs.norbix.com', 'prod.corp.norbix.com', 'store.norbix.com'],
    path: '/',
  },
);
/** Documents of other companies. Their base address includes the company's folder, such as "/a/example.org/". */
export const documentsFolderPattern = addressPattern({ hosts: ['docs.norbix.com'], path: /^\/a\/[\w.-]+\// });

/**
 * Pages that may embed the player with more rights: they can choose the page type and the player styles of the parent
 * company's products, and use the extended API.
 */
export const trustedEmbedderPattern = addressPattern(
  { hosts: serviceDomains, path: '/' },
  { hosts: ['norbix.com', 'partner-site.example'], path: '/' },
  { hosts: ['norbixcontent.com'], path: '/ad-templates/' },
  { hosts: ['sister-site.example'], path: '/watch/' },
);

/** On these pages, all videos may play media from other sites. Elsewhere, only ads may play such media. */
export const trustedAdDomainPattern = addressPattern(
  { hosts: ['zuvio.com', 'ads.norbix.com', 'adservices.norbix.com'], path: '/' },
  { hosts: ['norbixcontent.com'], path: '/ad-templates/' },
);

/** Origins (scheme, host, port) that may call the player's internal methods by name. */
export const trustedOriginPattern = addressPattern(
  { hosts: ['corp.norbix.com'], path: /^$/ },
  /^https:\/\/(([\w-]+\.)*zuvio|(docs|sandbox|search|ads|apps)\.norbix)\.com$/,
);
