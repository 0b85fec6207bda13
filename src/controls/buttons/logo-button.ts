/*
 * Builds a link whose address follows the current video. The template leaves `{{url}}` open, and
 * `refresh` fills it in, once at construction and again whenever the video data changes. Clicks go
 * through the shared link handling and are then logged.
 */
import { getPlayerConfig, logVisualElementClick } from '../../player/modules/player-facade';
import { getLocalizedMessage } from '../../player/view/messages';
import { makeGamingLogoIcon, makeLogoIcon } from '../../ui/icons';
import type { ControlsHost } from '../controls-host';
import type { LinkClick } from '../link-clicks';
import { LoggedButton } from './control-button';
import { followServiceLink, getServicePageUrl } from './service-link';

const LOGO_BUTTON_TYPE = 28666;

/** Leads to the video's page on the service. */
export class LogoButton extends LoggedButton {
  constructor(host: ControlsHost) {
    // The config comes from `host.api` because `this` can't be used before `super` returns, and
    // the template already depends on it.
    const config = getPlayerConfig(host.api);
    const isGaming = config.playerStyle === 'gaming';
    const gamingClasses = isGaming ? ['zvp-zuvio-gaming-button'] : [];
    super(
      host,
      {
        tag: 'a',
        classes: ['zvp-zuvio-button', 'zvp-button', 'zv-uix-sessionlink', ...gamingClasses],
        attributes: {
          href: '{{url}}',
          target: '_blank',
          title: getLocalizedMessage('ZVP_URL_NAVIGATE_TO', { WEBSITE: config.getSiteHost().replace(/^www\./, '') }),
          'data-sessionlink': 'feature=player-button',
        },
        children: [isGaming ? makeGamingLogoIcon() : makeLogoIcon()],
      },
      LOGO_BUTTON_TYPE,
    );
    this.playerEvents.listen('videodatachange', () => this.refresh());
    this.listen('click', this.onClick);
    this.refresh();
  }

  private refresh(): void {
    const hasVideo = Boolean(this.api.getVideoData()?.videoId);
    this.setComponentVisible(hasVideo);
    // Without a video id the old address stays in place, which does no harm to the viewer because
    // the button is hidden then.
    if (hasVideo) this.updateValue('url', getServicePageUrl(this.api));
  }

  private onClick(event: LinkClick): void {
    followServiceLink(event, this.api);
    logVisualElementClick(this.api, this.element);
  }
}
