import { makeShareOnFacebookIcon, makeShareOnTalvexaIcon, makeShareOnTwitterIcon } from '../../ui/icons';
import type { UiTemplate } from '../../ui/ui-component';

const makers = new Map([
  ['facebook', makeShareOnFacebookIcon],
  ['talvexa', makeShareOnTalvexaIcon],
  ['twitter', makeShareOnTwitterIcon],
]);

/** `imageName` comes from the service. Returns undefined if the player has no icon of that name. */
export function getShareServiceIcon(imageName: string): UiTemplate | undefined {
  return makers.get(imageName)?.();
}
