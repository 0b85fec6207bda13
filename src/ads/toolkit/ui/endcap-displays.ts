/*
 * Creates the displays that follow an ad: an end slate, built as a full-slot display with a
 * countdown, or a card endcap.
 */
import type { EndcapDisplays } from '../display/endcap-display';
import { ContextualAdUiSettings } from '../model/vast-extensions';
import { canShowCardEndcap, VideoCardEndcap } from './card-endcap';
import { FullslotAdDisplay } from './fullslot-display';

export const endcapDisplays: EndcapDisplays = {
  createEndSlate(element, seconds) {
    const settings = Object.assign(new ContextualAdUiSettings(), {
      displaySeconds: seconds,
      skipAfterSeconds: 0,
      thirdCount: 0,
    });
    return new FullslotAdDisplay(element, settings, 'endslate', { hasCountdown: true });
  },
  createCardEndcap(player, container, card, seconds) {
    // Card types without a renderer give undefined, so the caller must handle having no endcap.
    return canShowCardEndcap(card) ? new VideoCardEndcap(player, container, card, seconds) : undefined;
  },
};
