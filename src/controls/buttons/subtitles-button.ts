/*
 * Shows a captions toggle while the captions module has captions to offer, and mirrors its on/off
 * state in `aria-pressed`. The button stores no state of its own: a click only calls the module,
 * and the player events lead to one refresh that reads the module again.
 */
import { getMessage } from '../../base/page/message-table';
import { getModuleManager } from '../../player/modules/player-facade';
import { makeClosedCaptioningIcon } from '../../ui/icons';
import type { ControlsHost } from '../controls-host';
import { ControlButton } from './control-button';
import { minimumWidths } from './minimum-widths';

/** Switches captions on and off. */
export class SubtitlesButton extends ControlButton {
  constructor(host: ControlsHost) {
    super(
      host,
      {
        tag: 'button',
        classes: ['zvp-subtitles-button', 'zvp-button'],
        attributes: { 'aria-pressed': '{{pressed}}', title: getMessage('ZVP_SUBTITLES_TOOLTIP') },
        children: [makeClosedCaptioningIcon()],
      },
      { minimumWidth: minimumWidths.subtitlesButton },
    );
    const { playerEvents } = this;
    const refresh = () => this.refresh();
    playerEvents.listen('videodatachange', refresh);
    playerEvents.listen('onApiChange', refresh);
    playerEvents.listen('onCaptionsTrackListChanged', refresh);
    playerEvents.listen('captionschanged', refresh);
    this.listen('click', () => getModuleManager(this.api).captions.toggle());
    this.refresh();
  }

  private refresh(): void {
    const { captions } = getModuleManager(this.api);
    const hasCaptions = captions.areAvailable();
    this.setComponentVisible(hasCaptions);
    // Without captions the button is hidden and may keep an old pressed value. The refresh that
    // shows it again also sets the value anew.
    if (hasCaptions) this.updateValue('pressed', captions.areOn());
  }
}
