/*
 * Switches picture-in-picture on the media element of the player that is presenting at the moment
 * of the click.
 */
import { getMessage } from '../../base/page/message-table';
import { makePipIcon } from '../../ui/icons';
import type { ControlsHost } from '../controls-host';
import { ControlButton } from './control-button';

/** Moves the picture into a window of its own (picture-in-picture), and back. */
export class PipButton extends ControlButton {
  constructor(host: ControlsHost) {
    super(host, {
      tag: 'button',
      classes: ['zvp-pip-button', 'zvp-button'],
      attributes: { title: getMessage('ZVP_PIP') },
      children: [makePipIcon()],
    });
    // The player is looked up at each click because it can change. Without a player or a media
    // element the click does nothing.
    this.listen('click', () => {
      this.api.application.players.presentingPlayer?.mediaElement?.togglePictureInPicture();
    });
  }
}
