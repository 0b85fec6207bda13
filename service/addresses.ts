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

/** Where a player of production looks for them. */
export const realAddresses: ServiceAddresses = {
  pages: `https://${mainWebHost}`,
  scripts: `https://${staticContentHost}`,
  images: `https://${imageHost}`,
  media: `https://r1---sn-sample.${mediaDomain}`,
  stats: `https://${defaultStatsHost}`,
  ads: 'https://ads.advertiser.example',
};

/** Further hosts, or whole domains, of a part. */
const furtherHosts: Partial<Record<ServicePart, string[]>> = {
  pages: [privacyEnhancedHost],
  // Samples name some pictures by their path alone.
  images: [mainWebHost, new URL(networkProbeUrl, 'https://localhost').host],
  media: [`.${mediaDomain}`],
  ads: ['.norbix.com'],
};

const isLocal = ({ hostname }: URL) => /^(localhost|127\.0\.0\.1)$/.test(hostname);

/** For who asked the pages' server at `url`. On this machine only media and ads come from another host. */
export function getAddresses(url: URL): ServiceAddresses {
  const { origin } = url;
  if (!isLocal(url)) return { ...realAddresses, pages: origin };
  const media = origin.replace('//localhost', '//127.0.0.1');
  return { pages: origin, scripts: origin, images: origin, media, stats: origin, ads: media };
}

/** Whether the part answers at this address. On this machine each answers at all. */
export function isServedBy(part: ServicePart, url: URL): boolean {
  const hosts = [new URL(realAddresses[part]).host, ...(furtherHosts[part] ?? [])];
  return isLocal(url) || hosts.some((host) => (host.startsWith('.') ? url.host.endsWith(host) : url.host === host));
}
