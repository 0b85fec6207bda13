import type { PlayerModuleApi } from '../../player/api/module-api';
import { getPlayerConfig } from '../../player/modules/player-facade';
import { getLocalizedMessage } from '../../player/view/messages';
import { setBackgroundImage } from '../../ui/background-image';
import { makeCloseIcon } from '../../ui/icons';
import { generateElementId, UiElement, type UiTemplate } from '../../ui/ui-component';
import type { Playlist } from '../../videodata/playlist';
import type { ControlsHost } from '../controls-host';
import { handleOutboundLinkClick, handleVideoLinkClick, type LinkClick } from '../link-clicks';
import { PopupMenu } from '../popup-menu';

/** Duration of the movement in the style sheet. */
const FADE_MS = 250;

/** Lists the videos of the playlist, in the order in which they play. */
export class PlaylistMenu extends PopupMenu {
  /** The playlist that the menu shows. Null while the menu is closed. */
  private playlist: Playlist | null = null;
  private shuffleKey = 0;
  /** The `updateCount` of the playlist for which the rows were made. If it changes, the rows are made anew. */
  private itemsVersion = 0;
  private readonly items: PlaylistMenuItem[] = [];
  private currentItem: PlaylistMenuItem | undefined;
  private readonly closeButton = this.namedElements['zvp-playlist-menu-close'];
  private readonly itemsContainer = this.namedElements['zvp-playlist-menu-items'];

  constructor({ api }: ControlsHost) {
    super(
      api,
      {
        tag: 'div',
        class: 'zvp-playlist-menu',
        attributes: { role: 'dialog', id: generateElementId(), 'aria-label': getLocalizedMessage('ZVP_PLAYLIST') },
        children: [
          {
            tag: 'div',
            class: 'zvp-playlist-menu-header',
            children: [
              {
                tag: 'div',
                class: 'zvp-playlist-menu-title',
                children: [
                  {
                    tag: 'a',
                    class: 'zvp-playlist-menu-title-name',
                    attributes: { dir: 'auto', href: '{{playlisturl}}' },
                    text: '{{title}}',
                  },
                  {
                    tag: 'button',
                    classes: ['zvp-playlist-menu-close', 'zvp-button'],
                    attributes: { 'aria-label': getLocalizedMessage('ZVP_CLOSE') },
                    children: [makeCloseIcon()],
                  },
                ],
              },
              { tag: 'div', class: 'zvp-playlist-menu-subtitle', text: '{{subtitle}}' },
            ],
          },
          { tag: 'div', class: 'zvp-playlist-menu-items', attributes: { role: 'menu' } },
        ],
      },
      FADE_MS,
    );
    this.listenOn(this.closeButton, 'click', this.close);
    this.listenOn(this.namedElements['zvp-playlist-menu-title-name'], 'click', this.openPlaylistPage);
    this.listenOn(this.itemsContainer, 'scroll', this.fillItemsInView);
    for (const event of ['videodatachange', 'onPlaylistUpdate'] as const) {
      this.playerEvents.listen(event, () => this.refreshMenuPlaylist());
    }
    this.playerEvents.listen('appresize', () => this.fillItemsInView());
    this.hide();
  }

  override show(): void {
    super.show();
    this.refreshMenuPlaylist();
  }

  override hide(): void {
    super.hide();
    this.setMenuPlaylist(null);
    this.removeItems();
  }

  override focus(): void {
    this.currentItem?.focus();
    // While the playlist is loading, it has no links to focus. The close button gets the focus then.
    if (!this.element.contains(document.activeElement)) this.closeButton.focus();
  }

  /** Shows the player's current playlist. Closes the menu if there is none any more. */
  private refreshMenuPlaylist(): void {
    if (!this.isPopupShown()) return;
    this.setMenuPlaylist(this.api.getPlaylist());
    if (this.playlist) this.showPlaylist(this.playlist);
    else this.close();
  }

  private setMenuPlaylist(playlist: Playlist | null): void {
    if (playlist === this.playlist) return;
    this.playlist?.unsubscribeByKey(this.shuffleKey);
    this.shuffleKey = playlist?.subscribe('shuffle', this.refreshMenuPlaylist, this) ?? 0;
    this.playlist = playlist;
    this.itemsVersion = -1;
  }

  private showPlaylist(playlist: Playlist): void {
    const { title, author, index, length, updateCount } = playlist;
    const subtitle = getLocalizedMessage(author ? 'ZVP_PLAYLIST_AUTHOR_AND_POSITION' : 'ZVP_PLAYLIST_POSITION', {
      CURRENT_POSITION: index + 1,
      PLAYLIST_LENGTH: length,
      // These invisible characters isolate the name: without them, a Hebrew or Arabic name would change the order of
      // the numbers after it.
      AUTHOR: `\u2068${author}\u2069`,
    });
    this.update({
      // If the host page has made a list of single videos, the list has no title.
      title: title || getLocalizedMessage('ZVP_PLAYLIST'),
      // The length is unknown while the playlist is loading.
      subtitle: length ? subtitle : null,
      playlisturl: this.api.getVideoUrl(true),
    });
    if (updateCount !== this.itemsVersion) this.rebuildMenuItems(playlist);
    else this.markCurrentItem(index);
  }

  private rebuildMenuItems(playlist: Playlist): void {
    const hadFocus = this.itemsContainer.contains(document.activeElement);
    this.removeItems();
    const fragment = document.createDocumentFragment();
    for (let i = 0; i < playlist.length; i++) {
      const item = new PlaylistMenuItem(this.api, playlist, i);
      item.attachTo(fragment);
      this.items.push(item);
    }
    this.itemsContainer.appendChild(fragment);
    this.itemsVersion = playlist.updateCount;
    this.markCurrentItem(playlist.index);
    this.scrollToItem(playlist.index);
    this.fillItemsInView();
    if (hadFocus) this.focus();
  }

  private removeItems(): void {
    for (const item of this.items.splice(0)) item.dispose();
    this.currentItem = undefined;
  }

  private markCurrentItem(index: number): void {
    this.currentItem?.setCurrent(false);
    this.currentItem = this.items[index];
    this.currentItem?.setCurrent(true);
  }

  /** Returns a row's height in pixels. All rows have the same. */
  private getItemHeight(): number {
    return this.items[0]?.element.offsetHeight || 1;
  }

  /** Scrolls the row into the middle of the list. */
  private scrollToItem(index: number): void {
    const { itemsContainer } = this;
    const itemHeight = this.getItemHeight();
    itemsContainer.scrollTop = (index + 0.5) * itemHeight - itemsContainer.clientHeight / 2;
  }

  /**
   * Fills only the rows near the visible part, because a playlist may have thousands of videos. The first and the last
   * row are filled, too, because the keys "Home" and "End" focus them.
   */
  private fillItemsInView(): void {
    const { items } = this;
    if (!items.length) return;
    const { scrollTop, clientHeight } = this.itemsContainer;
    const itemHeight = this.getItemHeight();
    const first = Math.max(0, Math.floor((scrollTop - clientHeight) / itemHeight));
    const near = items.slice(first, Math.ceil((scrollTop + 2 * clientHeight) / itemHeight));
    for (const item of [items[0], ...near, items[items.length - 1]]) item.fill();
  }

  private openPlaylistPage(event: LinkClick): void {
    handleOutboundLinkClick(this.api.getVideoUrl(true), this.api, event);
  }

  protected override releaseResources(): void {
    this.setMenuPlaylist(null);
    this.removeItems();
    super.releaseResources();
  }
}

const rowContent: readonly UiTemplate[] = [
  { tag: 'div', class: 'zvp-video-menu-item-index', text: '{{position}}' },
  { tag: 'div', class: 'zvp-video-menu-item-now-playing', text: '▶' },
  { tag: 'div', class: 'zvp-video-menu-item-thumbnail' },
  {
    tag: 'div',
    class: 'zvp-video-menu-item-text',
    children: [
      { tag: 'div', class: 'zvp-video-menu-item-title', attributes: { dir: 'auto' }, text: '{{title}}' },
      { tag: 'div', class: 'zvp-video-menu-item-author', attributes: { dir: 'auto' }, text: '{{author}}' },
    ],
  },
];

/** A row of the playlist. It is empty until the viewer scrolls near it. */
class PlaylistMenuItem extends UiElement {
  private isFilled = false;

  constructor(
    private readonly api: PlayerModuleApi,
    private readonly playlist: Playlist,
    private readonly index: number,
  ) {
    super({
      tag: 'a',
      classes: ['zvp-video-menu-item', 'zvp-button'],
      attributes: { role: 'menuitemradio', 'aria-checked': 'false', 'aria-label': '{{label}}', href: '{{url}}' },
      text: '{{content}}',
    });
  }

  setCurrent(isCurrent: boolean): void {
    this.element.setAttribute('aria-checked', String(isCurrent));
  }

  /** Adds the row's contents. While the playlist is loading, only the row's number is known. */
  fill(): void {
    if (this.isFilled) return;
    this.isFilled = true;
    const { api, index, playlist } = this;
    this.setContent(rowContent.map((template) => this.buildTemplateElement(template)));
    this.updateValue('position', index + 1);
    const video = playlist.getVideoDataAt(index);
    if (!video) return;
    const config = getPlayerConfig(api);
    const { title, author, videoId = '' } = video;
    this.update({ label: title, title, author, url: config.getVideoUrl(videoId, playlist.getPlaylistId()) });
    const picture = this.namedElements['zvp-video-menu-item-thumbnail'];
    setBackgroundImage(picture, video.getThumbnailUrlByName(config, 'default.jpg'));
    this.listen('click', this.onClick);
  }

  private onClick(event: LinkClick): void {
    if (handleVideoLinkClick(event, this.api)) this.api.playVideoAt(this.index);
  }
}
