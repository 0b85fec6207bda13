import { addUrlParams } from '../../../base/net/query-strings';
import { splitUrl } from '../../../base/net/url-parts';
import {
  adMediaPattern,
  imageHost,
  mainWebHost,
  servicePattern,
  serviceProtocol,
  shortLinkHost,
} from '../../../base/page/service-settings';
import { readUrlParams } from '../core/url-params';

/** Returns the id of the service's video that is used as the ad's file, if it is one. */
export function getVideoIdFromAdUrl(url: string): string | undefined {
  if (adMediaPattern.test(url)) {
    const fileId = /\/zv_vid\/([\w-]{11})/.exec(url)?.[1];
    if (fileId) return fileId;
  }
  return servicePattern.test(url) ? getVideoIdFromServiceUrl(url) : undefined;
}

function getVideoIdFromServiceUrl(url: string): string | undefined {
  const isShortLink = url.split('/')[2] === shortLinkHost;
  const path = isShortLink ? /\/\/[^/]+\/([\w-]+)$/ : /\/\/[^/]+\/(?:video|watch)\/([\w-]+)$/;
  const values = readUrlParams(url);
  return path.exec(url)?.[1] ?? (([] as string[]).concat(values.v, values.video_id).find(Boolean) || undefined);
}

/** Returns the service's page for a video that was shown as an ad. */
export function buildWatchUrl(videoId: string, isSkippable: boolean, baseUrl = `//${mainWebHost}/`): string {
  const feature = isSkippable ? 'paxon-instream' : 'instream';
  const { query = '' } = splitUrl(baseUrl);
  const base = baseUrl.split(/[?#]/, 1)[0];
  return addUrlParams(`${base}watch${query && `?${query}`}`, { v: videoId, feature });
}

export function getVideoThumbnailUrl(videoId: string): string | undefined {
  return videoId.trim() ? `${serviceProtocol}://${imageHost}/vi/${videoId}/mqdefault.jpg` : undefined;
}

/** The file addresses of ads for medicines end in "#pharma". */
export const isPharmaUrl = (url: string) => splitUrl(url).fragment?.toLowerCase() === 'pharma';
