import { getPlayerRootElement } from '../../player/modules/player-facade';
import { Layer } from '../../player/view/layers';
import { makeLinkedText } from '../../ui/linked-text';
import type { ControlsHost } from '../controls-host';
import { PopupMenu } from '../popup-menu';

const FADE_MS = 100;

/**
 * A popup that says why a button doesn't work in this browser or page. In `message`, marks show which words link to
 * `helpUrl`.
 */
export class NoticePopup extends PopupMenu {
  constructor(host: ControlsHost, message: string, helpUrl: string, role?: 'alert') {
    super(
      host.api,
      {
        tag: 'div',
        classes: ['zvp-popup', 'zvp-generic-popup'],
        attributes: { role, tabindex: '0' },
        children: makeLinkedText(message, helpUrl, { newWindow: true }),
      },
      FADE_MS,
      true,
    );
    this.hide();
    getPlayerRootElement(host.api).insertIntoPlayerLayer(this.element, Layer.Overlay);
    this.subscribe('show', (shown) => host.trackPopupVisibility(this, shown));
  }
}
