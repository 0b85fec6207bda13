import { isTrustedImageUrl } from '../base/net/trusted-urls';
import { imageHost } from '../base/page/service-settings';
import type { PlayerArgs } from './argument-parsers';

/** Addresses of images by file name, such as "hqdefault.jpg". */
export type Thumbnails = Record<string, string>;

/** An image in the service's answer. */
export interface ResponseImage {
  url?: string;
  width?: number;
  height?: number;
}

/**
 * The poster images of a video. Each has a file name, an argument with its address, and the width by which it is
 * recognised in the service's answer.
 */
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

/**
 * Returns the addresses of the images, by file name. `prefix` is put before the arguments' names. WebP images are
 * preferred.
 */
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

/** Returns the standard address of a video's image. It is used if the video's arguments name none. */
export function getThumbnailUrl(config: { protocol: string }, videoId: string, name = 'hqdefault.jpg'): string {
  return `${config.protocol}://${imageHost}/vi/${videoId}/${name}`;
}
