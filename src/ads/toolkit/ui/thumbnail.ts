import { getVideoThumbnailUrl } from '../model/ad-urls';
import type { AdUiConfig } from './ad-ui-config';

/**
 * Adds a thumbnail of the video that the ad interrupts. Returns false if there is none, or if the settings don't allow
 * it.
 */
export function addContentThumbnail(
  { contentVideoId, showContentThumbnail }: AdUiConfig,
  parent: HTMLElement,
): boolean {
  const url = showContentThumbnail && getVideoThumbnailUrl(contentVideoId);
  if (!url) return false;
  const image = document.createElement('img');
  image.className = 'videoAdUiPreSkipThumbnailImage';
  image.alt = '';
  image.src = url;
  parent.appendChild(image);
  return true;
}
