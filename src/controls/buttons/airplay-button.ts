/*
 * Shows a button while the presenting player reports AirPlay as available, with an icon that tells
 * whether it is active.
 */
import { getMessage } from '../../base/page/message-table';
import { makeAirplayOffIcon, makeAirplayOnIcon } from '../../ui/icons';
import type { ControlsHost } from '../controls-host';
import { LateButton } from './late-button';

/** Opens the browser's list of AirPlay screens in the viewer's network. */
export class AirplayButton extends LateButton {
  constructor(host: ControlsHost) {
    super(host, {
      tag: 'button',
      classes: ['zvp-airplay-button', 'zvp-button'],
      attributes: { title: getMessage('ZVP_AIRPLAY') },
      text: '{{icon}}',
    });
    this.playerEvents.listen('airplayactivechange', () => this.refresh());
    this.playerEvents.listen('airplayavailabilitychange', () => this.refresh());
    // The player is looked up at each click, because another one may be presenting by then.
    // Without a player or a media element, the click does nothing.
    this.listen('click', () => this.getPlayer()?.mediaElement?.showPlaybackTargetPicker());
    this.refresh();
  }

  private getPlayer() {
    return this.api.application.players.presentingPlayer;
  }

  private refresh(): void {
    // Without a presenting player this is false, so the button isn't wanted.
    this.setWanted(Boolean(this.getPlayer()?.elementEvents.airPlayAvailable));
    this.updateValue(
      'icon',
      this.buildTemplateElement(this.api.isAirPlayActive() ? makeAirplayOnIcon() : makeAirplayOffIcon()),
    );
  }
}
