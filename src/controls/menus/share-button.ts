/*
 * Shows a share button for the current video and decides on a click who handles the sharing. If
 * the browser has `navigator.share` and there is video data, the device's dialog gets the title
 * and address; otherwise the click goes to the share panel. The panel also steps in later if the
 * device's call is rejected for a reason that the viewer hasn't caused. Visibility and label are
 * recomputed when the video or the player's size changes.
 */
import { setElementClass } from '../../base/dom/element-classes';
import type { Size } from '../../base/values/geometry';
import { PlayerTypes } from '../../base/values/player-numbers';
import { getPlayerConfig, logVisualElementClick } from '../../player/modules/player-facade';
import { getLocalizedMessage } from '../../player/view/messages';
import { makeShareIcon } from '../../ui/icons';
import { hasButtonLabels, LoggedButton } from '../buttons/control-button';
import { minimumWidths } from '../buttons/minimum-widths';
import type { ControlsHost } from '../controls-host';

const SHARE_BUTTON_TYPE = 28664;

/** Errors after which `SharePanel` doesn't open: the viewer has closed the device's dialog, or it is still open. */
const answeredErrors = ['AbortError', 'InvalidStateError'];

/** Opens the device's own dialog for sharing. If there is none, or if it fails, `SharePanel` opens. */
export class ShareButton extends LoggedButton {
  /**
   * Gets its value only after `super()` has returned. The template passed to `super()` therefore
   * reads the configuration through `host.api`.
   */
  private readonly config = getPlayerConfig(this.api);

  constructor(
    host: ControlsHost,
    private readonly topBar: Element,
  ) {
    super(
      host,
      {
        tag: 'button',
        classes: ['zvp-button', 'zvp-share-button'],
        attributes: {
          title: getLocalizedMessage('ZVP_SHARE'),
          'aria-haspopup': 'true',
          'data-tooltip-opaque': String(getPlayerConfig(host.api).useNewInfoBar),
        },
        children: [
          { tag: 'div', class: 'zvp-share-icon', children: [makeShareIcon()] },
          { tag: 'div', class: 'zvp-share-title', text: '{{share}}' },
        ],
      },
      SHARE_BUTTON_TYPE,
      { minimumWidth: minimumWidths.shareButton },
    );
    this.listen('click', this.onShareButtonClick);
    // Calls the method without an argument, so that it measures the player itself. The resize
    // event below passes the new size along.
    this.playerEvents.listen('videodatachange', () => this.updateShareButton());
    this.playerEvents.listen('appresize', (size) => this.updateShareButton(size));
    this.updateShareButton();
  }

  private updateShareButton({ width }: Size = this.api.getPlayerSize()): void {
    const { api, config } = this;
    // `suppressShare` has no effect while an ad is presented: the button then shows if there is a
    // video ID.
    const isSuppressed = config.suppressShare && api.getPresentingPlayerType() !== PlayerTypes.Ad;
    this.setComponentVisible(Boolean(api.getVideoData()?.videoId) && !isSuppressed);
    const hasLabel = hasButtonLabels(config, width);
    setElementClass(this.topBar, 'zvp-show-share-title', hasLabel);
    this.updateValue('share', hasLabel ? getLocalizedMessage('ZVP_SHARE') : null);
  }

  private onShareButtonClick(): void {
    const { api, config, element, host } = this;
    const videoData = api.getVideoData();
    logVisualElementClick(api, element);
    if (!navigator.share || !videoData) {
      host.menus.use(element, ({ share }) => share.toggle(element));
      return;
    }
    const url = config.getVideoUrl(videoData.videoId ?? '', api.getPlaylistId(), null, true);
    // In a frame that has no permission to share, this call fails, and `SharePanel` opens.
    navigator.share({ title: videoData.title, url }).catch(({ name }) => {
      // The promise may be rejected long after the click, when the button is already gone. As an
      // example, 'NotAllowedError' opens the panel, while 'AbortError' leaves it closed.
      if (this.isDisposed() || answeredErrors.includes(name)) return;
      host.menus.use(element, ({ share }) => share.showAnchored(element));
    });
  }
}
