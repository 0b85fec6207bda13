import {
  defaultStatsHost,
  imageHost,
  mainWebHost,
  mediaDomain,
  networkProbeUrl,
  privacyEnhancedHost,
  staticContentHost,
} from '../src/base/page/service-settings';

/** Origins of the service's parts. */
export interface ServiceAddresses {
  pages: string;
  scripts: string;
  images: string;
  media: string;
  stats: string;
  /** The server of an advertiser. */
  ads: string;
}

export type ServicePart = keyof ServiceAddresses;

/** The addresses that a production player uses. */
export const realAddresses: ServiceAddresses = {
  pages: `https://${mainWebHost}`,
  scripts: `https://${staticContentHost}`,
  images: `https://${imageHost}`,
  media: `https://r1---sn-sample.${mediaDomain}`,
  stats: `https://${defaultStatsHost}`,
  ads: 'https://ads.advertiser.example',
};

/** Further hosts that belong to each part. A name that begins with a dot stands for a whole domain. */
const furtherHosts: Partial<Record<ServicePart, string[]>> = {
  pages: [privacyEnhancedHost],
  // The pages' host also has pictures, because some samples name theirs without a host.
  images: [mainWebHost, new URL(networkProbeUrl, 'https://localhost').host],
  media: [`.${mediaDomain}`],
  ads: ['.norbix.com'],
};

const isLocal = ({ hostname }: URL) => /^(localhost|127\.0\.0\.1)$/.test(hostname);

/**
 * Returns the addresses for a page that was requested at `url`. On this machine only media and ads have another host.
 */
export function getAddresses(url: URL): ServiceAddresses {
  const { origin } = url;
  if (!isLocal(url)) return { ...realAddresses, pages: origin };
  const media = origin.replace('//localhost', '//127.0.0.1');
  return { pages: origin, scripts: origin, images: origin, media, stats: origin, ads: media };
}

/** Returns whether `url` belongs to the part. On this machine every address belongs to all parts. */
export function isServedBy(part: ServicePart, url: URL): boolean {
  const hosts = [new URL(realAddresses[part]).host, ...(furtherHosts[part] ?? [])];
  return isLocal(url) || hosts.some((host) => (host.startsWith('.') ? url.host.endsWith(host) : url.host === host));
}
