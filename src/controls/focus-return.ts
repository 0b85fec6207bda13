import type { PlayerModuleApi } from '../player/api/module-api';
import { getPlayerRootElement } from '../player/modules/player-facade';

/** For an element that is about to vanish: a focus that went with it would leave the keyboard to the page. */
export function returnFocusToPlayer(api: PlayerModuleApi, from: Element): void {
  if (from.contains(document.activeElement)) getPlayerRootElement(api).focus();
}
