import { isTrustedImageUrl } from '../base/net/trusted-urls';
import { imageHost } from '../base/page/service-settings';
import type { PlayerArgs } from './argument-parsers';

/** File name ("hqdefault.jpg") to address. */
export type Thumbnails = Record<string, string>;

/** An image as the service's answer lists it. */
export interface ResponseImage {
  url?: string;
  width?: number;
  height?: number;
}

/** The poster images of a video: file name, argument, width in the service's answer. */
const images: readonly (readonly [fileName: string, argument: string, width?: number])[] = [
  ['default.jpg', 'iurl', 120],
  ['mqdefault.jpg', 'iurlmq', 320],
  ['hqdefault.jpg', 'iurlhq', 480],
  ['sddefault.jpg', 'iurlsd', 640],
  ['pop1.jpg', 'iurlpop1', 560],
  ['pop2.jpg', 'iurlpop2', 854],
  ['hq720.jpg', 'iurlhq720', 1280],
  ['maxresdefault.jpg', 'iurlmaxres'],
];

const LARGEST_NAMED_WIDTH = 1280;

/** `prefix` stands before the names of the arguments. WebP images win over the others. */
export function getThumbnailsFromArgs(args: PlayerArgs, prefix = ''): Thumbnails {
  const thumbnails: Thumbnails = {};
  for (const [fileName, argument] of images) {
    const url = String(args[`${prefix}${argument}_webp`] || args[prefix + argument] || '');
    if (isTrustedImageUrl(url)) thumbnails[fileName] = url;
  }
  return thumbnails;
}

export function getThumbnailsFromResponse(list: readonly ResponseImage[] | null | undefined): Thumbnails {
  const thumbnails: Thumbnails = {};
  let widest = 0;
  for (const { url = '', width = 0 } of list ?? []) {
    const address = url.startsWith('//') ? `https:${url}` : url;
    if (!isTrustedImageUrl(address)) continue;
    const image = images.find(([, , imageWidth]) => imageWidth === width);
    if (image) thumbnails[image[0]] = address;
    if (width > Math.max(widest, LARGEST_NAMED_WIDTH)) {
      widest = width;
      thumbnails['maxresdefault.jpg'] = address;
    }
  }
  return thumbnails;
}

/** Every video has its images under these addresses, too. */
export function getThumbnailUrl(config: { protocol: string }, videoId: string, name = 'hqdefault.jpg'): string {
  return `${config.protocol}://${imageHost}/vi/${videoId}/${name}`;
}
