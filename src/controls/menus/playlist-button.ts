/*
 * Shows the video's place in the playlist, such as 3/200, on a button that toggles the playlist
 * menu. Player events and the playlist's own shuffle event all end in one method, which derives
 * visibility, text and title from the playlist held at that time. The subscription to shuffles
 * follows the playlist: it moves when the player's playlist is read again and ends when the button
 * is disposed of.
 */
import { setElementClass } from '../../base/dom/element-classes';
import type { Size } from '../../base/values/geometry';
import { PlayerTypes } from '../../base/values/player-numbers';
import { getLocalizedMessage } from '../../player/view/messages';
import { makePlaylistIcon } from '../../ui/icons';
import type { Playlist } from '../../videodata/playlist';
import { ControlButton } from '../buttons/control-button';
import { minimumWidths } from '../buttons/minimum-widths';
import type { ControlsHost } from '../controls-host';

/** Shows the video's position in the playlist, and opens the list. */
export class PlaylistButton extends ControlButton {
  private playlist: Playlist | null = null;
  /**
   * Belongs to the playlist held in `playlist`. It is 0 when there is none, and is not used then.
   */
  private shuffleKey = 0;

  constructor(host: ControlsHost) {
    super(host, {
      tag: 'button',
      classes: ['zvp-playlist-menu-button', 'zvp-button'],
      attributes: {
        title: '{{title}}',
        'aria-label': getLocalizedMessage('ZVP_PLAYLIST'),
        'aria-haspopup': 'true',
      },
      children: [
        { tag: 'div', class: 'zvp-playlist-menu-button-icon', children: [makePlaylistIcon()] },
        { tag: 'div', class: 'zvp-playlist-menu-button-text', text: '{{text}}' },
      ],
    });
    for (const event of ['videodatachange', 'onPlaylistUpdate'] as const) {
      this.playerEvents.listen(event, () => this.watchPlaylist());
    }
    this.playerEvents.listen('presentingplayerstatechange', () => this.updatePlaylistButton());
    this.playerEvents.listen('appresize', (size) => this.fitWidth(size));
    this.listen('click', () => host.menus.use(this.element, ({ playlist }) => playlist.toggle(this.element)));
    // The events report only later changes, so the first width and playlist are read here.
    this.fitWidth(this.api.getPlayerSize());
    this.watchPlaylist();
  }

  /**
   * A player exactly as wide as the minimum still gets the full button.
   */
  private fitWidth({ width }: Size): void {
    setElementClass(this.element, 'zvp-playlist-menu-button-tiny', width < minimumWidths.playlistPosition);
  }

  /**
   * The old subscription must go before `playlist` is replaced, because its key is valid only
   * there. This also keeps a repeated event for the same playlist from subscribing twice.
   */
  private watchPlaylist(): void {
    this.playlist?.unsubscribeByKey(this.shuffleKey);
    this.playlist = this.api.getPlaylist();
    this.shuffleKey = this.playlist?.subscribe('shuffle', this.updatePlaylistButton, this) ?? 0;
    this.updatePlaylistButton();
  }

  /**
   * While hidden, the button keeps its old text and title. They are brought up to date when an
   * event shows it again, for example after an ad.
   */
  private updatePlaylistButton(): void {
    const { api, playlist } = this;
    const isShown = playlist !== null && api.getPresentingPlayerType() !== PlayerTypes.Ad;
    this.setComponentVisible(isShown);
    if (!isShown) return;
    const { title, index, length } = playlist;
    // The index counts from zero: index 2 of 200 videos gives 3/200.
    const position = { CURRENT_POSITION: index + 1, PLAYLIST_LENGTH: length };
    // Shows no position while the playlist is loading, because its length (0) is still unknown.
    this.updateValue('text', length ? getLocalizedMessage('ZVP_PLAYLIST_POSITION', position) : null);
    this.setTitle(getLocalizedMessage(title ? 'ZVP_PLAYLIST_NAME' : 'ZVP_PLAYLIST', { PLAYLIST_NAME: title }));
  }

  /**
   * The playlist comes from the player and may outlive the button, so it must not keep calling it.
   */
  protected override releaseResources(): void {
    this.playlist?.unsubscribeByKey(this.shuffleKey);
    super.releaseResources();
  }
}
