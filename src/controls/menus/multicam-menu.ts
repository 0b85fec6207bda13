/*
 * Shows a popup with one button per camera feed and switches the camera when one is clicked. The
 * rows are brought up to date from the current video data before the menu opens and, while it is
 * visible, whenever the video data or the player's state changes. Rows belong to feeds by position
 * and not by id, so a row is reused when another feed takes its place. The feed whose id equals
 * the current video's id is marked as chosen, and the focus goes by that mark.
 */
import { PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { getPlayerConfig } from '../../player/modules/player-facade';
import { getLocalizedMessage } from '../../player/view/messages';
import { setBackgroundImage } from '../../ui/background-image';
import { makeCloseIcon } from '../../ui/icons';
import { UiElement } from '../../ui/ui-component';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import { getThumbnailUrl } from '../../videodata/thumbnails';
import type { ControlsHost } from '../controls-host';
import { PopupMenu } from '../popup-menu';

/** Duration of the movement in the style sheet. */
const FADE_MS = 250;

/** Lets the viewer switch between the cameras of an event, whose pictures run at the same time. */
export class MulticamMenu extends PopupMenu {
  /**
   * Row `i` stands for feed `i`. Each click handler keeps the index it was created with, so rows
   * may be added or removed only at the end.
   */
  private readonly cameraItems: CameraItem[] = [];

  constructor({ api }: ControlsHost) {
    super(
      api,
      {
        tag: 'div',
        class: 'zvp-multicam-menu',
        attributes: { role: 'dialog', 'aria-label': getLocalizedMessage('ZVP_SWITCH_CAMERA') },
        children: [
          {
            tag: 'div',
            class: 'zvp-multicam-menu-header',
            children: [
              { tag: 'div', class: 'zvp-multicam-menu-title', text: getLocalizedMessage('ZVP_SWITCH_CAMERA') },
              {
                tag: 'button',
                classes: ['zvp-multicam-menu-close', 'zvp-button'],
                attributes: { 'aria-label': getLocalizedMessage('ZVP_CLOSE') },
                children: [makeCloseIcon()],
              },
            ],
          },
          { tag: 'div', class: 'zvp-multicam-menu-items', attributes: { role: 'menu' } },
        ],
      },
      FADE_MS,
    );
    this.hide();
    this.listenOn(this.namedElements['zvp-multicam-menu-close'], 'click', this.close);
    for (const event of ['presentingplayerstatechange', 'videodatachange'] as const) {
      this.playerEvents.listen(event, () => {
        // A hidden list may be out of date, because `show` refreshes it anyway.
        if (this.visible) this.refreshCameraList();
      });
    }
  }

  override show(): void {
    // The list must be up to date before `show` moves the focus to one of its cameras.
    this.refreshCameraList();
    super.show();
  }

  override focus(): void {
    // Looks for the attribute's presence, not its value, as `showFeed` gives it to the selected
    // row alone. If no feed matches the video, the first row gets the focus, and an empty list
    // focuses nothing.
    const current = this.cameraItems.find(({ element }) => element.hasAttribute('aria-checked'));
    (current ?? this.cameraItems[0])?.focus();
  }

  private refreshCameraList(): void {
    const { api, cameraItems } = this;
    const videoData = api.getVideoData();
    const feeds = videoData?.multifeedMetadataList;
    const isHere = api.getPresentingPlayerType() !== PlayerTypes.Remote;
    if (isHere && feeds?.length) {
      feeds.forEach((feed, i) => {
        // Creates a row only where none exists yet, so a refresh keeps the elements, and with them
        // the focus.
        cameraItems[i] ??= this.createItem(i);
        cameraItems[i].showFeed(feed, feed.id === videoData?.videoId);
      });
      // Drops the rows beyond the last feed: with three rows and one feed, rows 1 and 2 are
      // disposed.
      for (const item of cameraItems.splice(feeds.length)) item.dispose();
    } else if (videoData?.hasPlayableContent()) {
      // Closes the menu, because the new video has no cameras, or an ad or another screen plays. While the viewer
      // switches cameras, nothing is playable for a moment, but the menu stays open.
      this.close();
    }
  }

  private createItem(index: number): CameraItem {
    const item = this.registerDisposable(new CameraItem(this.api));
    item.attachTo(this.namedElements['zvp-multicam-menu-items']);
    item.listen('click', () => this.api.application.cameras.switchToCamera(index));
    return item;
  }
}

class CameraItem extends UiElement {
  /**
   * Id of the feed whose picture is set, so that repeated refreshes don't set it again.
   */
  private videoId = '';

  constructor(private readonly api: PlayerModuleApi) {
    super({
      tag: 'button',
      classes: ['zvp-multicam-menu-item', 'zvp-button'],
      attributes: { role: 'menuitemradio', 'aria-checked': '{{selected}}', 'data-id': '{{videoId}}' },
      children: [{ tag: 'div', class: 'zvp-multicam-menu-item-title', text: '{{cameraName}}' }],
    });
  }

  showFeed(feed: PlayerArgs, isSelected: boolean): void {
    const { id: videoId, title: cameraName, thumbnail_url: picture } = feed as Record<string, string | undefined>;
    // A feed without an id leaves the previous picture in place.
    if (videoId && videoId !== this.videoId) {
      this.videoId = videoId;
      setBackgroundImage(this.element, picture || getThumbnailUrl(getPlayerConfig(this.api), videoId, 'default.jpg'));
    }
    // `null` instead of false leaves `aria-checked` off the row, which `MulticamMenu.focus`
    // depends on.
    this.update({ cameraName, videoId, selected: isSelected || null });
  }
}
