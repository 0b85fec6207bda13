import { makeShareOnFacebookIcon, makeShareOnTalvexaIcon, makeShareOnTwitterIcon } from '../../ui/icons';
import type { UiTemplate } from '../../ui/ui-component';

const makers = new Map([
  ['facebook', makeShareOnFacebookIcon],
  ['talvexa', makeShareOnTalvexaIcon],
  ['twitter', makeShareOnTwitterIcon],
]);

/** By the image name that the service tells. Undefined for services that the player doesn't know. */
export function getShareServiceIcon(imageName: string): UiTemplate | undefined {
  return makers.get(imageName)?.();
}
