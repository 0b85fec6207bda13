import { isPlainLeftClick } from '../../base/dom/normalized-event';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { handleOutboundLinkClick, type LinkClick } from '../link-clicks';

/** Returns the address of the video's page on the service, also during an ad. */
export function getServicePageUrl(api: PlayerModuleApi): string {
  return api.getVideoUrl(true, false, false, true);
}

/**
 * Opens the video's page on the service at the current position. A click for a new tab or window opens it at the start.
 */
export function followServiceLink(event: LinkClick, api: PlayerModuleApi): void {
  handleOutboundLinkClick(api.getVideoUrl(!isPlainLeftClick(event), false, true, true), api, event);
}
