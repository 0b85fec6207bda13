import { addUrlParams, parseUrlQuery } from '../../base/net/query-strings';
import { resolveUrl } from '../../base/net/safe-urls';
import { isServicePage } from '../../base/net/trusted-urls';
import { joinUrl, splitUrl } from '../../base/net/url-parts';
import { openWindow } from '../../base/page/page-navigation';
import { communityHost } from '../../base/page/service-settings';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { getPlayerConfig } from '../../player/modules/player-facade';
import type { Annotation, AnnotationLink } from './annotation';

function getQueryText(params: Record<string, string | string[]>, name: string): string {
  return String(params[name] ?? '');
}

export function getLinkVideoId({ value }: AnnotationLink): string {
  return isServicePage(value) ? getQueryText(parseUrlQuery(value), 'v') : '';
}

/** Returns the second at which the linked video starts. Returns 0 if the link has no start time. */
export function getLinkStartSeconds(link: AnnotationLink): number {
  const { path, fragment = '' } = splitUrl(resolveUrl(link.value));
  if (path !== '/watch' || !getLinkVideoId(link)) return 0;
  const text = getQueryText(parseUrlQuery(link.value), 't') || getQueryText(parseUrlQuery(`?${fragment}`), 't');
  return parseTimeText(text) || 0;
}

/** Reads times such as "1h2m3s". Each part may be missing, and seconds need no letter. Invalid times give NaN. */
export function parseTimeText(text: string): number {
  const match = /^(?:([\d.]+)h)?(?:([\d.]+)m)?(?:([\d.]+)s?)?$/.exec(text);
  if (!match) return Number.NaN;
  const [hours, minutes, seconds] = match.slice(1).map((part) => Number(part ?? 0));
  return hours * 3600 + minutes * 60 + seconds;
}

/** Whether the player itself can open the link, without leaving the page. */
export function isInPlayerLink(api: PlayerModuleApi, link: AnnotationLink): boolean {
  const id = getLinkVideoId(link);
  const { list, p } = parseUrlQuery(link.value);
  if (link.target === 'new' || !id || list || p) return false;
  const videoData = api.getVideoData();
  return id === videoData?.videoId || Boolean(getPlayerConfig(api).isEmbed && videoData?.allowInPlaceSwitch);
}

/** Opens a link that leads to a moment of this video, to another video, or to another page. */
export function openAnnotationLink(api: PlayerModuleApi, { itct }: Annotation, link: AnnotationLink): void {
  if (!isInPlayerLink(api, link)) {
    api.pauseVideo();
    const url = addUrlParams(addAccountPath(api, link.value), { ei: undefined });
    openWindow(url, link.target === 'current' ? '_top' : undefined, { itct });
    return;
  }
  const id = getLinkVideoId(link);
  const seconds = getLinkStartSeconds(link);
  const isOtherVideo = id !== api.getVideoData()?.videoId;
  if (isOtherVideo) api.application.loading.openVideo(id);
  if (!isOtherVideo || (seconds && api.isSeekAllowed())) api.seekTo(seconds);
}

/**
 * If the link leads to the community's site, adds the viewer's account and page to its path, as in "/u/0/b/123/...".
 */
function addAccountPath(api: PlayerModuleApi, url: string): string {
  const parts = splitUrl(resolveUrl(url));
  if (parts.host !== communityHost) return url;
  const { authUser, pageId } = getPlayerConfig(api);
  return joinUrl({ ...parts, path: addSocialPagePath(pageId, authUser, parts.path) });
}

export function addSocialPagePath(pageId: string, sessionIndex: string, path: string): string {
  const prefix = (mark: string, id: string) => (/^\d+$/.test(id) ? `/${mark}/${id}` : '');
  return prefix('u', sessionIndex) + prefix('b', pageId) + path.replace(/\/[ub]\/\d+/g, '');
}
