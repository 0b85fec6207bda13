import { getLocalizedMessage } from '../../player/view/messages';
import { areIconsSprites } from '../../ui/icon-mode';
import { makeDiscPlayIcon, makeHouseBrandPlayIcon, makeLargePlayIcon } from '../../ui/icons';
import { UiElement, type UiTemplate } from '../../ui/ui-component';
import type { PlayerConfig } from '../../videodata/player-config';
import type { VideoData } from '../../videodata/video-data';

const COLOURED_DISC = 'zvp-large-play-button-circle';
const COLOURED_BADGE = 'zvp-dni-large-play-button-bg';

/**
 * The play button in the middle of the poster. Its look depends on the page and on the player's first video. Clicks on
 * it count as clicks on the picture.
 */
export class LargePlayButton extends UiElement {
  constructor(config: PlayerConfig, videoData: VideoData | null) {
    const color = videoData?.isDni ? videoData.dniColor : '';
    const isTouchDevice = config.isMobile && !color;
    super({
      tag: 'button',
      classes: ['zvp-large-play-button', 'zvp-button', ...(isTouchDevice ? ['zvp-touch-device'] : [])],
      attributes: { 'aria-label': getLocalizedMessage('ZVP_PLAY') },
      children: color
        ? makeColouredIcon()
        : [config.isHouseBrandPlayer ? makeHouseBrandPlayIcon() : makeLargePlayIcon()],
    });
    // The colour comes from outside the player, so it is set here. In the template's `style` text, it could also add
    // other styles.
    const disc = this.namedElements[COLOURED_DISC];
    if (disc) disc.style.backgroundColor = color;
    this.namedElements[COLOURED_BADGE]?.setAttribute('fill', color);
  }
}

function makeColouredIcon(): UiTemplate[] {
  return areIconsSprites()
    ? [{ tag: 'div', class: COLOURED_DISC }, makeDiscPlayIcon()]
    : [makeLargePlayIcon(COLOURED_BADGE)];
}
