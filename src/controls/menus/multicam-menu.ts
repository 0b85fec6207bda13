import { buildQueryString } from '../../base/net/query-strings';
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

/** As long as the movement in the style sheet. */
const FADE_MS = 250;

/** Shows the same moment from other cameras. Each of them is a video of its own, with a player beside the main one. */
export class MulticamMenu extends PopupMenu {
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
        if (this.visible) this.refreshCameraList();
      });
    }
  }

  override show(): void {
    // Before the focus goes to one of them.
    this.refreshCameraList();
    super.show();
  }

  override focus(): void {
    const current = this.cameraItems.find(({ element }) => element.hasAttribute('aria-checked'));
    (current ?? this.cameraItems[0])?.focus();
  }

  private refreshCameraList(): void {
    const { api, cameraItems } = this;
    const videoData = api.getVideoData();
    const feeds = videoData?.multifeedMetadataList;
    if (feeds?.length) {
      feeds.forEach((feed, i) => {
        cameraItems[i] ??= this.createItem(i);
        cameraItems[i].showFeed(feed, feed.id === videoData?.videoId);
      });
      for (const item of cameraItems.splice(feeds.length)) item.dispose();
    } else if (videoData?.hasPlayableContent()) {
      // Another video has come, or an ad. Between two cameras nothing is known for a moment.
      this.close();
    }
  }

  private createItem(index: number): CameraItem {
    const item = this.registerDisposable(new CameraItem(this.api));
    item.attachTo(this.namedElements['zvp-multicam-menu-items']);
    item.listen('click', () => this.switchToCamera(index));
    return item;
  }

  /** The other camera goes on where this one is. */
  private switchToCamera(index: number): void {
    const { api } = this;
    const { loading, players } = api.application;
    const feeds = players.getVideoData().multifeedMetadataList;
    const { id } = feeds[index];
    if (id === players.getVideoData().videoId) return;
    const mainVideo = players.getMainVideoData();
    const time = mainVideo.isLivePlayback ? undefined : api.getCurrentTime();
    if (id === mainVideo.videoId) {
      players.setPresentingPlayer(PlayerTypes.Main);
      if (time !== undefined) api.seekTo(time);
      api.playVideo();
      return;
    }
    players.setPresentingPlayer(PlayerTypes.Camera);
    players.presentingPlayer?.setRate(players.mainPlayer.playbackRate);
    const vars = {
      video_id: id,
      title: mainVideo.title,
      // Not "start", which would mark the rest as a clip.
      startSeconds: time,
      // The service tells it only with the main video.
      multifeed_metadata_list: feeds.map(buildQueryString).join(),
    };
    loading.loadVideoFromVars(vars, PlayerTypes.Camera, true);
  }
}

class CameraItem extends UiElement {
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
    if (videoId && videoId !== this.videoId) {
      this.videoId = videoId;
      setBackgroundImage(this.element, picture || getThumbnailUrl(getPlayerConfig(this.api), videoId, 'default.jpg'));
    }
    this.update({ cameraName, videoId, selected: isSelected || null });
  }
}
