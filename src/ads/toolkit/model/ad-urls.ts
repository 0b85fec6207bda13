import { adMediaPattern, servicePattern, shortLinkHost } from '../../../base/page/service-settings';

/** The service's video that an ad's file is, if it is one. */
export function getVideoIdFromAdUrl(url: string): string | undefined {
  const fileId = adMediaPattern.test(url) ? findFirst(url, /\/zv_vid\/([\w-]{11})/) : undefined;
  return fileId ?? (servicePattern.test(url) ? getVideoIdFromServiceUrl(url) : undefined);
}

function getVideoIdFromServiceUrl(url: string): string | undefined {
  const isShortLink = url.split('/')[2] === shortLinkHost;
  const path = isShortLink ? /\/\/[^/]+\/([\w-]+)$/ : /\/\/[^/]+\/(?:video|watch)\/([\w-]+)$/;
  return findFirst(url, path, /[?&]v=([\w-]+)/, /[?&]video_id=([\w-]+)/);
}

function findFirst(text: string, ...patterns: RegExp[]): string | undefined {
  for (const pattern of patterns) {
    const match = pattern.exec(text);
    if (match) return match[1];
  }
  return undefined;
}
