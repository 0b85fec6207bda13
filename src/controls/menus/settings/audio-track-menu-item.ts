/*
 * Offers the player's audio tracks in a settings submenu and switches to the one chosen. The
 * submenu knows only names, so a map made at each refresh leads from a name back to its track.
 */
import type { AudioTrack } from '../../../media/language-tracks';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import type { SettingsMenuApi } from '../../../player/modules/module-types';
import { getLocalizedMessage } from '../../../player/view/messages';
import { SettingsMenuItem } from './settings-menu-item';

export class AudioTrackMenuItem extends SettingsMenuItem {
  private tracksByName = new Map<string, AudioTrack>();

  constructor(api: PlayerModuleApi, settingsMenu: SettingsMenuApi) {
    super(getLocalizedMessage('ZVP_AUDIO_TRACK_TITLE'), 2, api, settingsMenu);
    for (const event of ['videodatachange', 'onPlaybackAudioChange'] as const) {
      this.playerEvents.listen(event, () => this.refresh());
    }
    this.refresh();
  }

  private refresh(): void {
    const tracks = this.api.getAvailableAudioTracks();
    // Tracks with the same name collapse into one entry, the last. The count below is therefore
    // taken from the names.
    this.tracksByName = new Map(tracks.map((track) => [String(track), track]));
    const names = Array.from(this.tracksByName.keys());
    this.setSubmenuOptions(names);
    this.setSelectedOption(String(this.api.getAudioTrack()));
    this.showCount(names.length);
    // A single track leaves nothing to choose.
    this.enable(names.length > 1);
  }

  protected override onOptionSelected(name: string): void {
    super.onOptionSelected(name);
    // The options are this map's keys, so the name is found.
    this.api.setAudioTrack(this.tracksByName.get(name)!);
    this.settingsMenu.goBack();
  }
}
