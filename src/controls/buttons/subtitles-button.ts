import { getMessage } from '../../base/page/message-table';
import { getModuleManager } from '../../player/modules/player-facade';
import { makeClosedCaptioningIcon } from '../../ui/icons';
import type { ControlsHost } from '../controls-host';
import { ControlButton } from './control-button';

const MINIMUM_WIDTH = 300;

/** Switches captions on and off. */
export class SubtitlesButton extends ControlButton {
  constructor(host: ControlsHost) {
    super(host, {
      tag: 'button',
      classes: ['zvp-subtitles-button', 'zvp-button'],
      attributes: { 'aria-pressed': '{{pressed}}', title: getMessage('ZVP_SUBTITLES_TOOLTIP') },
      children: [makeClosedCaptioningIcon()],
    });
    const { playerEvents } = this;
    const refresh = () => this.refresh();
    playerEvents.listen('videodatachange', refresh);
    playerEvents.listen('appresize', refresh);
    playerEvents.listen('onApiChange', refresh);
    playerEvents.listen('onCaptionsTrackListChanged', refresh);
    playerEvents.listen('captionschanged', refresh);
    this.listen('click', () => getModuleManager(this.api).captions.toggle());
    this.refresh();
  }

  private refresh(): void {
    const { api } = this;
    const { captions } = getModuleManager(api);
    const hasCaptions = captions.areAvailable();
    this.setComponentVisible(hasCaptions && api.getPlayerSize().width >= MINIMUM_WIDTH);
    if (hasCaptions) this.updateValue('pressed', captions.areOn());
  }
}
