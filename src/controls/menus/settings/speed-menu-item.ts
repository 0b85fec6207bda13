/*
 * Offers the available playback rates in a settings submenu and marks the one in use. Rates travel
 * as strings: `String(rate)` makes the option key, and `Number(key)` turns the chosen key back
 * into a rate for the player. The player's rate event moves the mark too, so it follows changes
 * made elsewhere.
 */
import type { PlayerModuleApi } from '../../../player/api/module-api';
import type { SettingsMenuApi } from '../../../player/modules/module-types';
import { getLocalizedMessage } from '../../../player/view/messages';
import { isOwnVideoPresented, SettingsMenuItem } from './settings-menu-item';

export class SpeedMenuItem extends SettingsMenuItem {
  constructor(api: PlayerModuleApi, settingsMenu: SettingsMenuApi) {
    super(getLocalizedMessage('ZVP_SPEED_TITLE'), 4, api, settingsMenu);
    this.setSubmenuOptions(api.getAvailablePlaybackRates().map(String));
    this.setSelectedOption(String(api.getPlaybackRate()));
    this.playerEvents.listen('onPlaybackRateChange', (rate) => this.setSelectedOption(String(rate)));
    this.playerEvents.listen('presentingplayerstatechange', () => this.enable(isOwnVideoPresented(api)));
    this.enable(isOwnVideoPresented(api));
  }

  protected override getOptionLabel(key: string): string {
    // The rate 1 has the key '1' and shows a message; 1.5 shows as '1.5'.
    return key === '1' ? getLocalizedMessage('ZVP_NORMAL_SPEED') : key;
  }

  protected override onOptionSelected(key: string): void {
    super.onOptionSelected(key);
    this.api.setPlaybackRate(Number(key), true);
    this.settingsMenu.goBack();
  }
}
