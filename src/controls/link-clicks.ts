import { type ClickEvent, isPlainLeftClick } from '../base/dom/normalized-event';
import type { QueryValues } from '../base/net/query-strings';
import { navigateTo, openWindow } from '../base/page/page-navigation';
import { PlayerTypes } from '../base/values/player-numbers';
import type { PlayerModuleApi } from '../player/api/module-api';
import { getPlayerConfig, toggleFullscreen } from '../player/modules/player-facade';

export type LinkClick = ClickEvent & Pick<Event, 'preventDefault' | 'currentTarget'>;

/**
 * A link to another video. Answers whether the player takes the click; else the browser follows the link, while the
 * video pauses and the next page learns of `navigationData`.
 */
export function handleVideoLinkClick(
  event: LinkClick,
  api: PlayerModuleApi,
  forceExternal = false,
  navigationData?: QueryValues,
): boolean {
  if (!forceExternal && isPlainLeftClick(event)) {
    event.preventDefault();
    return true;
  }
  api.pauseVideo();
  navigateTo((event.currentTarget as HTMLAnchorElement).href, navigationData, true);
  return false;
}

/** A link that leads away from the player. Answers whether the watch page around it takes the click. */
export function handleOutboundLinkClick(url: string, api: PlayerModuleApi, event: LinkClick): boolean {
  const isPlain = isPlainLeftClick(event);
  if (getPlayerConfig(api).isWatchPagePlayer() && api.getPresentingPlayerType() !== PlayerTypes.Ad) {
    if (!isPlain) return false;
    if (api.isFullscreen()) toggleFullscreen(api);
    event.preventDefault();
    return true;
  }
  if (isPlain) api.pauseVideo();
  navigateTo(url, {}, true);
  if (isPlain) {
    openWindow(url);
    event.preventDefault();
  }
  return false;
}

/** So that the viewer only has to copy. */
export function selectElementText(element: Element): void {
  const selection = window.getSelection();
  if (!selection) return;
  const range = document.createRange();
  range.selectNodeContents(element);
  selection.removeAllRanges();
  selection.addRange(range);
}

/** Where only the browser refuses, the viewer may still try, and is told why. */
export function canToggleFullscreen(api: PlayerModuleApi): boolean {
  const isAllowed = !getPlayerConfig(api).fullscreenDisabled && api.getPresentingPlayerType() !== PlayerTypes.Remote;
  return api.isFullscreen() || isAllowed;
}
