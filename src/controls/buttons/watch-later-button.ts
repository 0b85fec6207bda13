/*
 * Offers a button that adds the current video to a list or removes it, with one request at a time.
 * A click sends the request directly if a user is signed in. Otherwise it opens a sign-in popup,
 * after which the video id is stored and the page reloaded; an embedded player then picks up the
 * id and sends the request. The answer settles `isAdded`, which decides what the next click does.
 * Opening another video resets the button, and a late answer is ignored.
 */
import { setElementClass } from '../../base/dom/element-classes';
import { sendAjaxRequest } from '../../base/net/requests';
import { getConfigValueOrUndefined } from '../../base/page/config-registry';
import { getMessage } from '../../base/page/message-table';
import { getWatchLaterPending, storeWatchLaterPending } from '../../base/storage/player-settings';
import type { Size } from '../../base/values/geometry';
import { getPlayerConfig, logVisualElementClick } from '../../player/modules/player-facade';
import { getLocalizedMessage } from '../../player/view/messages';
import { makeAlertIcon, makeCheckMarkIcon, makeWatchLaterIcon } from '../../ui/icons';
import { makeSpinnerTemplate } from '../../ui/spinner';
import type { ControlsHost } from '../controls-host';
import { openSignInPopup } from '../overlays/subscribe/sign-in-popup';
import { hasButtonLabels, LoggedButton } from './control-button';
import { minimumWidths } from './minimum-widths';

const WATCH_LATER_BUTTON_TYPE = 28665;
const SIGN_IN_SIZE: Size = { width: 800, height: 600 };

/**
 * These are functions, not finished icons, because a new element is built at each change of state.
 */
const icons = {
  added: makeCheckMarkIcon,
  ready: makeWatchLaterIcon,
  pending: makeSpinnerTemplate,
  failed: makeAlertIcon,
};
type State = keyof typeof icons;

interface Reply {
  errors?: unknown;
  error_message?: unknown;
}

/**
 * Adds the video to the viewer's "watch later" list, or removes it from there. Asks viewers who aren't signed in to
 * sign in first.
 */
export class WatchLaterButton extends LoggedButton {
  /**
   * Null until the first `showState`, so that the first icon counts as a change and is built.
   */
  private state: State | null = null;
  /** True if the viewer has added the video to the list. */
  private isAdded = false;
  /**
   * The id of the video for which a request is running. Null if there is none, or if another video has been opened
   * since.
   */
  private pendingVideoId: string | null = null;
  /**
   * Set right after `super` returns, in time for the calls at the end of the constructor. The
   * template is built earlier and has to fetch the config itself.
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
        classes: ['zvp-watch-later-button', 'zvp-button'],
        attributes: {
          title: '{{title}}',
          'data-tooltip-image': '{{image}}',
          'data-tooltip-opaque': String(getPlayerConfig(host.api).useNewInfoBar),
        },
        children: [
          { tag: 'div', class: 'zvp-watch-later-icon', text: '{{icon}}' },
          { tag: 'div', class: 'zvp-watch-later-title', text: '{{watch_later}}' },
        ],
      },
      WATCH_LATER_BUTTON_TYPE,
      { minimumWidth: minimumWidths.watchLaterButton },
    );
    // Makes screen readers announce changes to the tooltip's text without interrupting other
    // speech.
    host.tooltip.element.setAttribute('aria-live', 'polite');
    this.playerEvents.listen('videoplayerreset', () => this.startAnew());
    this.playerEvents.listen('appresize', (size) => this.fitWidth(size));
    this.listen('click', this.onClick);
    this.fitWidth(this.api.getPlayerSize());
    this.startAnew();
    // Has to come after `startAnew`, which would otherwise clear the pending id and replace the
    // spinner of the request sent here.
    this.resumeRequest();
  }

  private startAnew(): void {
    this.isAdded = false;
    this.pendingVideoId = null;
    this.showState('ready');
  }

  /** Sends the request of a viewer who had to sign in first. After the sign-in, the page was reloaded. */
  private resumeRequest(): void {
    const videoId = this.config.isEmbed && getWatchLaterPending()?.videoId;
    if (!videoId) return;
    // Cleared before the request is sent, so that a further reload doesn't repeat it.
    storeWatchLaterPending();
    this.sendRequest(videoId);
  }

  private fitWidth({ width }: Size): void {
    const hasLabel = hasButtonLabels(this.config, width);
    setElementClass(this.topBar, 'zvp-show-watch-later-title', hasLabel);
    this.updateValue('watch_later', hasLabel ? getMessage('ZVP_WATCH_LATER_2') : null);
  }

  private onClick(): void {
    logVisualElementClick(this.api, this.element);
    const videoId = this.api.getVideoData()?.videoId ?? '';
    // The value "0" counts as signed in, since it is a non-empty string.
    if (this.config.authUser) {
      this.sendRequest(videoId);
      return;
    }
    // Stores the id read at the click, even if the player has moved on to another video during the
    // sign-in.
    const signedIn = () => {
      storeWatchLaterPending({ videoId });
      window.location.reload();
    };
    const { width, height } = SIGN_IN_SIZE;
    openSignInPopup(signedIn, undefined, 'wl_button', width, height, this.config.getCanonicalHost());
  }

  private sendRequest(videoId: string): void {
    // Clicks during a running request are dropped, so an "add" and a "delete" can't overtake each
    // other.
    if (this.pendingVideoId !== null) return;
    this.pendingVideoId = videoId;
    this.showState('pending');
    // Fixed now, because a reset may change `isAdded` before the answer arrives.
    const adds = !this.isAdded;
    // False if the reloaded page shows another video, as after a sign-in in the middle of a playlist.
    const isShown = this.api.getVideoData()?.videoId === videoId;
    const { baseZvUrl, authUser, pageId } = this.config;
    const action = adds ? 'add_to_watch_later_list' : 'delete_from_watch_later_list';
    const finish = (error: string) => {
      // After a reset the pending id is null, or that of a newer request, so an answer for the
      // earlier video stops here.
      if (this.isDisposed() || this.pendingVideoId !== videoId) return;
      this.pendingVideoId = null;
      this.finishRequest(adds, isShown, error);
    };
    // Without a base address the path starts with "/" and goes to the page's own origin.
    sendAjaxRequest(`${baseZvUrl || '/'}playlist_video_ajax?action_${action}=1`, {
      method: 'POST',
      withCredentials: true,
      queryParams: { authuser: authUser || undefined, pageid: pageId || undefined },
      formParams: { video_ids: videoId, plid: getConfigValueOrUndefined('PLAYBACK_ID') },
      onSuccess: (_request, reply: Reply) => finish(getError(reply)),
      onError: (_request, reply: Reply) =>
        finish(getError(reply) || getLocalizedMessage('ZVP_ERROR_GENERIC_WITHOUT_LINK')),
    });
  }

  private finishRequest(adds: boolean, isShown: boolean, error: string): void {
    const { api, config } = this;
    // `isAdded` stays as it was, so the next click tries the same action again.
    if (error) {
      this.showState('failed', error);
      if (config.isTrustedEmbedder) api.raiseApiEvent('WATCH_LATER_ERROR', error);
      return;
    }
    // True only after an "add" for the video on display. A removal, or an "add" for another video,
    // leads back to "ready".
    this.isAdded = adds && isShown;
    this.showState(this.isAdded ? 'added' : 'ready');
    if (this.isAdded && config.isMobile) this.host.tooltip.showTooltipStatus(this.element);
    // Reports what was done to the list, so an "add" is announced even if another video is on
    // display.
    if (config.isTrustedEmbedder) api.raiseApiEvent(adds ? 'WATCH_LATER_VIDEO_ADDED' : 'WATCH_LATER_VIDEO_REMOVED');
  }

  private showState(state: State, error = ''): void {
    // The icon is kept if the state is the same, which avoids rebuilding it. The title below is
    // updated in either case.
    if (state !== this.state) this.updateValue('icon', this.buildTemplateElement(icons[state]()));
    this.state = state;
    const USER_NAME = this.config.userDisplayName;
    // The two texts differ only for a viewer with a display name. Without one, the title is the
    // same before and after adding.
    const key = this.isAdded ? 'ZVP_ADDED_TO_WATCH_LATER_AS' : 'ZVP_WATCH_LATER_AS_2';
    const title = USER_NAME ? getLocalizedMessage(key, { USER_NAME }) : getMessage('ZVP_WATCH_LATER_2');
    // An error message is shown without the viewer's picture.
    this.updateValue('image', !error && USER_NAME ? this.config.getUserAvatarUrl() || null : null);
    this.setTitle(error || title);
  }
}

/**
 * Returns the service's error message, or '' if there is none. Even a response with a success status may contain an
 * error.
 */
function getError({ errors, error_message }: Reply): string {
  // The first entry of `errors` wins over `error_message`. With an empty list `first` is
  // undefined, and `error_message` is used if there is one.
  const first = Array.isArray(errors) ? errors[0] : undefined;
  return String(first || error_message || '');
}
