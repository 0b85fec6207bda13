import { getMessage } from '../../base/page/message-table';
import { makePipIcon } from '../../ui/icons';
import type { ControlsHost } from '../controls-host';
import { ControlButton } from './control-button';

/** Asks the host page to shrink the player into a corner of the page. */
export class MiniplayerButton extends ControlButton {
  constructor(host: ControlsHost) {
    super(host, {
      tag: 'button',
      classes: ['zvp-miniplayer-button', 'zvp-button'],
      attributes: { title: getMessage('ZVP_MINIPLAYER_BUTTON') },
      children: [makePipIcon()],
    });
    this.listen('click', () => this.api.raiseApiEvent('onCollapseMiniplayer'));
  }
}
