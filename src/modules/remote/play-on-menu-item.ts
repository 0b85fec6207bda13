/*
 * Shows the known receivers as a submenu and passes the viewer's choice to the remote module
 * through a player option. The list and the selection are read again on each receiver or player
 * state change, and only the map from key to receiver is kept here. The map is filled before the
 * options are set, because labels and choices are looked up in it by key.
 */
import { translateMessage } from '../../base/page/message-table';
import { SettingsMenuItem } from '../../controls/menus/settings/settings-menu-item';
import type { PlayerModuleApi } from '../../player/api/module-api';
import type { SettingsMenuApi } from '../../player/modules/module-types';
import { CAST_RECEIVER_KEY, type Receiver } from './client/second-screen-client';

/** The row of the settings menu in which the viewer chooses a screen. */
export class PlayOnMenuItem extends SettingsMenuItem {
  private receivers = new Map<string, Receiver>();

  constructor(api: PlayerModuleApi, settingsMenu: SettingsMenuApi) {
    super(translateMessage('Play on'), 0, api, settingsMenu);
    this.playerEvents.listen('onQrxReceiversChange', () => this.refresh());
    this.playerEvents.listen('presentingplayerstatechange', () => this.refresh());
    this.refresh();
  }

  private refresh(): void {
    const { api } = this;
    // While the module is being created, the option is still undefined.
    const receivers = (api.getOption('remote', 'receivers') ?? []) as Receiver[];
    // The module's list starts with this device, so a single entry means that there is no screen
    // to choose. `quickCast` is true when the cast entry is the only alternative, which needs no
    // submenu.
    if (receivers.length < 2 || api.getOption('remote', 'quickCast')) {
      this.enable(false);
      return;
    }
    this.receivers = new Map(receivers.map((receiver) => [receiver.key, receiver]));
    this.setSubmenuOptions([...this.receivers.keys()]);
    this.setSelectedOption((api.getOption('remote', 'currentReceiver') as Receiver).key);
    this.enable(true);
  }

  protected override getOptionLabel(key: string): string {
    return key === CAST_RECEIVER_KEY ? translateMessage('Cast...') : (this.receivers.get(key)?.name ?? '');
  }

  protected override onOptionSelected(key: string): void {
    super.onOptionSelected(key);
    this.api.setOption('remote', 'currentReceiver', this.receivers.get(key));
    this.settingsMenu.close();
  }
}
