import { isPlainLeftClick } from '../../base/dom/normalized-event';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { handleOutboundLinkClick, type LinkClick } from '../link-clicks';

/** Where the service shows this video. During an ad that is still the video's page. */
export function getServicePageUrl(api: PlayerModuleApi): string {
  return api.getVideoUrl(true, false, false, true);
}

/** The page goes on where the player stands, unless it opens beside it. */
export function followServiceLink(event: LinkClick, api: PlayerModuleApi): void {
  handleOutboundLinkClick(api.getVideoUrl(!isPlainLeftClick(event), false, true, true), api, event);
}
