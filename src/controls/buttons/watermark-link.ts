/*
 * Puts a logo link over the picture and keeps its address and visibility in step with the player.
 * Player state changes hide it once the video has ended, while changes of the video data set
 * `hasVideo` and the address together. The constructor also runs both updates once, because the
 * events report only later changes.
 */
import { getPlayerConfig, getPresentingPlayerState } from '../../player/modules/player-facade';
import { StateFlag } from '../../player/state/player-state';
import { getLocalizedMessage } from '../../player/view/messages';
import { makeWatermarkIcon } from '../../ui/icons';
import type { ControlsHost } from '../controls-host';
import type { LinkClick } from '../link-clicks';
import { PlayerElement } from '../player-element';
import { followServiceLink, getServicePageUrl } from './service-link';

/** The service's logo over the picture, for players whose controls have no room for it. */
export class WatermarkLink extends PlayerElement {
  private hasVideo = false;

  constructor({ api }: ControlsHost) {
    super(api, {
      tag: 'a',
      classes: ['zvp-watermark', 'zv-uix-sessionlink'],
      attributes: {
        target: '_blank',
        href: '{{url}}',
        'aria-label': getLocalizedMessage('ZVP_URL_NAVIGATE_TO', { WEBSITE: getPlayerConfig(api).getSiteHost() }),
        'data-sessionlink': 'feature=player-watermark',
      },
      children: [makeWatermarkIcon()],
    });
    // The default parameter reads the current state for the first call below, which has no event
    // to take it from.
    const followState = (state = getPresentingPlayerState(api)) =>
      this.setComponentVisible(!state.hasStateFlag(StateFlag.Ended));
    this.playerEvents.listen('presentingplayerstatechange', ({ state }) => followState(state));
    this.playerEvents.listen('videodatachange', () => this.refresh());
    this.listen('click', (event: LinkClick) => this.hasVideo && followServiceLink(event, api));
    followState();
    this.refresh();
  }

  private refresh(): void {
    // A missing or empty video id counts as no video; a click is then not passed to
    // `followServiceLink`.
    this.hasVideo = Boolean(this.api.getVideoData()?.videoId);
    this.updateValue('url', this.hasVideo ? getServicePageUrl(this.api) : null);
  }
}
