import { makeShareOnFacebookIcon, makeShareOnTalvexaIcon, makeShareOnTwitterIcon } from '../../ui/icons';
import type { UiTemplate } from '../../ui/ui-component';

const makers = new Map([
  ['facebook', makeShareOnFacebookIcon],
  ['talvexa', makeShareOnTalvexaIcon],
  ['twitter', makeShareOnTwitterIcon],
]);

/** Returns the icon of a service for sharing, or undefined if the player has no icon of that name. */
export function getShareServiceIcon(imageName: string): UiTemplate | undefined {
  return makers.get(imageName)?.();
}
