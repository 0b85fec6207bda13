/*
 * Shows the volume as an icon and switches the sound off and on. Whether the device supports
 * muting is decided once, in the constructor, and shapes the template, the tooltip and what a
 * click does. Volume events and the first call in the constructor both go through `showVolume`,
 * which redraws the icon and, where muting works, the title.
 */
import { volumeHelpUrl } from '../../base/page/help-pages';
import { getMessage } from '../../base/page/message-table';
import type { VolumeState } from '../../player/app/application-context';
import { getPlayerConfig, logVisualElementClick } from '../../player/modules/player-facade';
import { areIconsSprites } from '../../ui/icon-mode';
import { makeVolumeHighIcon, makeVolumeLowIcon, makeVolumeMutedIcon } from '../../ui/icons';
import type { ControlsHost } from '../controls-host';
import { LoggedButton } from './control-button';
import { minimumWidths } from './minimum-widths';
import { NoticePopup } from './notice-popup';
import { VolumeIcon } from './volume-icon';

const MUTE_BUTTON_TYPE = 28662;

/** Shows the volume, and mutes the sound. On devices where pages can't do that, a click opens a notice. */
export class MuteButton extends LoggedButton {
  /**
   * Null when icons are sprites: `showVolume` then builds a new image on each change instead of
   * updating this one.
   */
  private readonly icon = areIconsSprites() ? null : this.registerDisposable(new VolumeIcon());
  /** Says that the page can't mute the sound on this device. Null if it can. */
  private readonly notice: NoticePopup | null;

  constructor(host: ControlsHost) {
    const canMute = getPlayerConfig(host.api).supportsMute;
    super(
      host,
      {
        tag: 'button',
        classes: ['zvp-mute-button', 'zvp-button'],
        attributes: canMute
          ? { title: '{{title}}' }
          : { 'aria-disabled': 'true', 'aria-haspopup': 'true', 'aria-label': getMessage('ZVP_MUTE') },
        text: '{{icon}}',
      },
      MUTE_BUTTON_TYPE,
      { hasTooltip: canMute, minimumWidth: minimumWidths.muteButton },
    );
    const { api } = this;
    // Must be set before the first `showVolume`, which reads it to decide whether there is a title
    // to update.
    this.notice = canMute ? null : this.createNotice();
    this.updateValue('icon', this.icon);
    this.playerEvents.listen('onVolumeChange', (state) => this.showVolume(state));
    this.listen('click', this.onClick);
    this.showVolume({ volume: api.getVolume(), muted: api.isMuted() });
  }

  private createNotice(): NoticePopup {
    const message = getMessage('ZVP_VOLUME_UNSUPPORTED_ERROR') ?? '';
    return this.registerDisposable(new NoticePopup(this.host, message, volumeHelpUrl));
  }

  private showVolume({ volume, muted }: VolumeState): void {
    // Brings the volume from 0–100 to 0–1, so 50 becomes 0.5. Muted counts as 0, whatever the
    // volume is.
    const level = muted ? 0 : volume / 100;
    if (this.icon) this.icon.showLevel(level);
    else this.updateValue('icon', this.buildTemplateElement(makeVolumeImage(level)));
    // The title names what the next click will do, not the present state.
    if (!this.notice) this.setTitle(getMessage(muted ? 'ZVP_UNMUTE' : 'ZVP_MUTE'));
  }

  private onClick(): void {
    const { api } = this;
    if (this.notice) this.notice.toggle(this.element, true);
    else if (api.isMuted()) api.unMute();
    else api.mute();
    logVisualElementClick(api, this.element);
  }
}

/**
 * Volume 0 gets the muted icon even if the sound isn't muted. A volume of 49 gives 0.49 and the
 * low icon, 50 gives 0.5 and the high one.
 */
function makeVolumeImage(level: number) {
  if (level === 0) return makeVolumeMutedIcon();
  return level < 0.5 ? makeVolumeLowIcon() : makeVolumeHighIcon();
}
