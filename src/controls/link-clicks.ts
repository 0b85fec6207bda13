import { type ClickEvent, isPlainLeftClick } from '../base/dom/normalized-event';
import type { QueryValues } from '../base/net/query-strings';
import { navigateTo, openWindow } from '../base/page/page-navigation';
import { PlayerTypes } from '../base/values/player-numbers';
import type { PlayerModuleApi } from '../player/api/module-api';
import { getPlayerConfig, toggleFullscreen } from '../player/modules/player-facade';

export type LinkClick = ClickEvent & Pick<Event, 'preventDefault' | 'currentTarget'>;

/**
 * Handles a click on a link to another video. Returns true if the player should open the video itself. If false, the
 * browser follows the link, the video pauses, and the next page gets `navigationData`.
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

/**
 * Handles a click on a link that leads away from the player. Returns true if the caller must ask the watch page around
 * the player to open the page. If false, the link is opened by the browser.
 */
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

/** Selects a text, so that the viewer only has to copy it. */
export function selectElementText(element: Element): void {
  const selection = window.getSelection();
  if (!selection) return;
  const range = document.createRange();
  range.selectNodeContents(element);
  selection.removeAllRanges();
  selection.addRange(range);
}

/**
 * Returns whether the viewer may use the fullscreen button. Also true if the browser refuses fullscreen: a click then
 * opens a notice that says why.
 */
export function canToggleFullscreen(api: PlayerModuleApi): boolean {
  const isAllowed = !getPlayerConfig(api).fullscreenDisabled && api.getPresentingPlayerType() !== PlayerTypes.Remote;
  return api.isFullscreen() || isAllowed;
}
