import { translateMessage } from '../../../base/page/message-table';
import type { UiTemplate } from '../../../ui/ui-component';
import { renderAdSettingsTooltip } from '../core/ad-settings-tooltip';

/** Size in pixels of all companions (banners beside the player) that are made from an ad's cards. */
export const CARDS_SIZE = { width: 300, height: 250 };

export const makeAdBadge = (): UiTemplate => ({
  tag: 'span',
  classes: ['zv-badge', 'zv-badge-ad'],
  text: translateMessage('Ad'),
});

/** An icon with a text that explains the ad. A script of the service's page shows the text. */
export function makeAdInfoCard(...classes: string[]): UiTemplate {
  return {
    tag: 'div',
    classes: ['zv-uix-hovercard', 'ad-info-container', ...classes],
    children: [
      {
        tag: 'span',
        class: 'zv-uix-hovercard-target',
        attributes: { 'data-position': 'topright', 'data-orientation': 'horizontal' },
        children: [{ tag: 'span', class: 'ad-info-icon' }],
      },
      {
        tag: 'div',
        class: 'zv-uix-hovercard-content',
        children: [{ tag: 'p', children: [renderAdSettingsTooltip()] }],
      },
    ],
  };
}
