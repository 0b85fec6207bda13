import { setElementClass } from '../../base/dom/element-classes';
import { makeCastOffIcon, makeCastOnIcon } from '../../ui/icons';
import type { ControlsHost } from '../controls-host';
import type { SettingsMenu } from '../menus/settings/settings-menu';
import type { SettingsMenuItem } from '../menus/settings/settings-menu-item';
import { LateButton } from './late-button';
import { minimumWidths } from './minimum-widths';

/** Priority of the row that lists the screens, in the settings menu. */
const SCREENS_PRIORITY = 0;

/** Lets the viewer play the video on another screen. */
export class RemoteButton extends LateButton {
  private isCasting: boolean | null = null;

  constructor(host: ControlsHost) {
    super(host, {
      tag: 'button',
      class: 'zvp-button',
      attributes: { title: 'Play on TV', 'aria-haspopup': 'true' },
      text: '{{icon}}',
    });
    this.playerEvents.listen('onQrxReceiversChange', () => this.refresh());
    this.playerEvents.listen('presentingplayerstatechange', () => this.refresh());
    this.playerEvents.listen('appresize', () => this.refresh());
    this.listen('click', this.onClick);
    this.refresh();
  }

  private refresh(): void {
    const { api } = this;
    const receivers = api.getOption('remote', 'receivers');
    // The first entry is this device, so other screens exist only if the list has more than one.
    const hasScreens = Array.isArray(receivers) && receivers.length > 1;
    const isCasting = hasScreens && Boolean(api.getOption('remote', 'casting'));
    // While the video plays on another screen, the button is shown at any width: the viewer needs it to return to this
    // device.
    this.setWanted(isCasting || (hasScreens && api.getPlayerSize().width >= minimumWidths.remoteButton));
    if (isCasting === this.isCasting) return;
    this.isCasting = isCasting;
    this.updateValue('icon', this.buildTemplateElement(isCasting ? makeCastOnIcon() : makeCastOffIcon()));
    setElementClass(this.element, 'zvp-remote-button-active', isCasting);
  }

  private onClick(): void {
    const { api, host } = this;
    if (api.getOption('remote', 'quickCast')) {
      // Opens the browser's own list of screens at once, because the player has no other screens to offer.
      api.setOption('remote', 'quickCast', true);
    } else {
      host.menus.use(this.element, ({ settings }) => this.toggleScreens(settings));
    }
  }

  private toggleScreens(menu: SettingsMenu): void {
    if (menu.isPopupShown()) {
      menu.close();
      return;
    }
    menu.createSettingsItems();
    const row = menu.rootPanel.items.find(({ priority }) => priority === SCREENS_PRIORITY);
    (row as SettingsMenuItem | undefined)?.open();
    menu.showAnchored(this.element);
  }
}
