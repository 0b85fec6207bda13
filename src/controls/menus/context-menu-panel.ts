/*
 * Fills a menu panel with rows that copy the video's links, embed code or debug text, switch
 * looping, and open the help page or the video statistics. A table describes the copy rows; the
 * constructor gives each an item and wires its click, and `refresh` later fits the rows to the
 * current video. Copying goes through a hidden text field. The first time the browser refuses,
 * that field is given up for good, and the copy rows then open a second panel with the text
 * selected.
 */
import { sendPing } from '../../base/net/pings';
import { addUrlParams } from '../../base/net/query-strings';
import { moviesPlaybackHelpUrl, playbackHelpUrl } from '../../base/page/help-pages';
import { moviesPlayerStyle } from '../../base/page/service-settings';
import { PlayerTypes } from '../../base/values/player-numbers';
import { getItag } from '../../media/media-format';
import type { PlayerModuleApi } from '../../player/api/module-api';
import {
  getPlayerConfig,
  logVisualElementClick,
  registerVisualElement,
  setVisualElementShown,
  toggleFullscreen,
} from '../../player/modules/player-facade';
import { PlayerListeners } from '../../player/modules/player-listeners';
import { getGpuRendererName, PlaybackError } from '../../player/state/playback-error';
import { getLocalizedMessage } from '../../player/view/messages';
import { makeCheckMarkIcon, makeCodeIcon, makeLinkIcon } from '../../ui/icons';
import { MenuItem, makeMenuItemTemplate } from '../../ui/menu-item';
import { PopupPanel } from '../../ui/popup-panel';
import { PublishingUiElement, type UiTemplate } from '../../ui/ui-component';
import type { VideoData } from '../../videodata/video-data';
import type { ControlsHost } from '../controls-host';
import { handleVideoLinkClick, selectElementText } from '../link-clicks';
import { createClipboardArea } from './clipboard';
import { SubmenuItem, ToggleMenuItem } from './menu-items';
import { MenuListPanel } from './menu-list-panel';
import type { PanelMenu } from './panel-menu';

interface CopyRow {
  readonly copyLabel: string;
  /** Replaces `copyLabel` if the browser refuses to copy: the row then only shows the text. */
  readonly getLabel: string;
  /**
   * Called at the click, so the text fits the video and the position of that moment.
   */
  readonly getText: (api: PlayerModuleApi) => string;
  readonly makeIcon: () => UiTemplate;
  /** Set if the row shares the video. The service counts each use under this name. */
  readonly sharing?: { readonly name: string; readonly visualType: number };
  /**
   * A further condition for the row; without it, the row needs none. It is read only for rows that
   * have `sharing`.
   */
  readonly isOffered?: (videoData: VideoData) => boolean;
}

/**
 * The constructor takes the items out by position, so a change of order here must be repeated
 * there.
 */
const copyRows: readonly CopyRow[] = [
  {
    copyLabel: 'ZVP_COPY_VIDEO_URL',
    getLabel: 'ZVP_GET_VIDEO_URL',
    getText: (api) => api.getVideoUrl(true, true),
    makeIcon: makeLinkIcon,
    sharing: { name: 'COPY_PASTE', visualType: 28659 },
  },
  {
    copyLabel: 'ZVP_COPY_VIDEO_URL_AT_TIME',
    getLabel: 'ZVP_GET_VIDEO_URL_AT_TIME',
    getText: (api) => api.getVideoUrl(false, true),
    makeIcon: makeLinkIcon,
    sharing: { name: 'COPY_PASTE', visualType: 28660 },
    isOffered: ({ isLivePlayback }) => !isLivePlayback,
  },
  {
    copyLabel: 'ZVP_EMBED_COPY',
    getLabel: 'ZVP_GET_EMBED',
    getText: (api) => api.getVideoEmbedCode(),
    makeIcon: makeCodeIcon,
    sharing: { name: 'EMBED', visualType: 28658 },
    isOffered: ({ allowEmbed }) => allowEmbed,
  },
  {
    copyLabel: 'ZVP_COPY_DEBUG_INFO',
    getLabel: 'ZVP_GET_DEBUG_INFO',
    // Has no `sharing`: `refresh` never hides this row, and its use is neither logged nor counted.
    getText: (api) => api.getDebugText(true),
    makeIcon: makeCheckMarkIcon,
  },
];

const LOOP_VISUAL_TYPE = 28661;

export class ContextMenuPanel extends MenuListPanel {
  private readonly api = this.host.api;
  /** The hidden text field for copying. Null if the browser can't copy, or has refused once. */
  private clipboard = createClipboardArea();
  private readonly copyText = this.registerDisposable(
    new PublishingUiElement({
      tag: 'div',
      classes: ['zvp-copytext', 'zvp-no-contextmenu'],
      attributes: { draggable: 'false', tabindex: '1' },
    }),
  );
  /**
   * Must come after `copyText`, because fields are initialized from top to bottom.
   */
  private readonly copyTextPanel = this.registerDisposable(new PopupPanel(this.copyText));
  private readonly copyItems = copyRows.map((row) => ({ ...row, item: this.registerDisposable(new SubmenuItem(0)) }));
  private readonly loopItem = this.registerDisposable(new ToggleMenuItem(getLocalizedMessage('ZVP_LOOP'), 0));
  /**
   * The link's address is a placeholder that `refresh` fills in. `onHelpClick` relies on it, since
   * the address is read from the clicked link.
   */
  private readonly helpItem = this.registerDisposable(
    new MenuItem(
      makeMenuItemTemplate({ href: '{{href}}', target: '_blank' }, [], true),
      0,
      getLocalizedMessage('ZVP_TROUBLESHOOT_ISSUE'),
    ),
  );
  private readonly statsItem = this.registerDisposable(
    new MenuItem(makeMenuItemTemplate(), 0, getLocalizedMessage('ZVP_SHOW_VIDEO_INFO')),
  );

  constructor(
    private readonly host: ControlsHost,
    private readonly menu: PanelMenu,
  ) {
    super();
    const { api, loopItem, helpItem, statsItem } = this;
    // The names follow the order of `copyRows`, but the debug row is appended further down, after
    // the help item. A row added to the table must also be named and appended here, or it never
    // appears in the menu.
    const [url, urlAtTime, embedCode, debugInfo] = this.copyItems.map(({ item }) => item);
    for (const item of [url, urlAtTime, embedCode, loopItem, helpItem, debugInfo, statsItem]) this.appendMenuItem(item);
    for (const row of this.copyItems) {
      row.item.listen('click', () => this.onCopyClick(row));
      if (row.sharing) registerVisualElement(api, row.item.element, row.item, row.sharing.visualType);
    }
    registerVisualElement(api, loopItem.element, loopItem, LOOP_VISUAL_TYPE);
    loopItem.subscribe('select', (loop: boolean) => this.onLoopChosen(loop));
    helpItem.listen('click', (event) => this.onHelpClick(event));
    statsItem.listen('click', () => this.onStatsClick());
    // The field has to be part of the document, because the browser can't focus or select it
    // otherwise.
    this.clipboard?.attachTo(this.element);
    // Selects the text again if the viewer has lost the selection.
    this.copyText.listen('click', () => selectElementText(this.copyText.element));

    const playerEvents = this.registerDisposable(new PlayerListeners(api));
    playerEvents.listen('loopchange', (loop) => loopItem.setToggleChecked(loop));
    playerEvents.listen('videodatachange', () => {
      // While the menu is closed, a new video leaves the rows as they were, so `refresh` must run
      // before the menu is shown again.
      if (menu.isPopupShown()) this.refresh();
    });
    this.updateCopyLabels();
  }

  /** Shows only the rows that the current video allows. */
  refresh(): void {
    const { api } = this;
    const videoData = api.getVideoData();
    // Without video data, the rows keep their last state.
    if (!videoData) return;
    // An ad can be shared only if it is listed. For an unlisted one, the three sharing rows
    // disappear and the debug row stays.
    const isShareable =
      !getPlayerConfig(api).isHouseBrandPlayer &&
      Boolean(videoData.videoId) &&
      (api.getPresentingPlayerType() !== PlayerTypes.Ad || videoData.isListed);
    for (const { item, sharing, isOffered } of this.copyItems) {
      // For a shareable live video that allows embedding, the plain link and the embed code
      // remain, while the link with a time is hidden.
      if (sharing) item.setComponentVisible(isShareable && (!isOffered || isOffered(videoData)));
    }
    // Looping belongs to the main player, even while an ad is presented; `onLoopChosen` sets it
    // there too.
    this.loopItem.setToggleChecked(api.application.players.mainPlayer.loop);
    this.helpItem.update({ href: this.getHelpUrl(videoData) });
  }

  private getHelpUrl(videoData: VideoData): string {
    if (getPlayerConfig(this.api).playerStyle !== moviesPlayerStyle) return playbackHelpUrl;
    // The movies help page receives details about this playback. `getItag` is called only if the
    // video has a format.
    return addUrlParams(moviesPlaybackHelpUrl, {
      contact_type: 'playbackissue',
      html5: 1,
      plid: videoData.playbackId,
      ei: videoData.eventId,
      v: videoData.videoId,
      p: 'movies_playback',
      fmt: videoData.videoFormat && getItag(videoData.videoFormat),
      cpn: videoData.clientPlaybackNonce,
      partnerid: videoData.partnerId,
    });
  }

  /**
   * Covers the copy rows and the loop item. No visual element is registered here for the help and
   * statistics items.
   */
  setCopyItemsShown(shown: boolean): void {
    for (const { item } of this.copyItems) setVisualElementShown(this.api, item.element, shown);
    setVisualElementShown(this.api, this.loopItem.element, shown);
  }

  private updateCopyLabels(): void {
    for (const { item, copyLabel, getLabel } of this.copyItems) {
      item.setMenuLabel(getLocalizedMessage(this.clipboard ? copyLabel : getLabel));
      // Without the text field, a click leads to the panel with the text, and the row is marked
      // accordingly.
      item.setHasPopup(!this.clipboard);
    }
  }

  /**
   * The icon flashes only if the text was copied. A sharing row is logged and counted in both
   * cases, because the viewer gets the text from the panel too.
   */
  private onCopyClick({ item, getText, makeIcon, sharing }: CopyRow & { item: MenuItem }): void {
    const { api } = this;
    if (this.copyTextToClipboard(getText(api))) this.host.bezel.flashBezel(makeIcon());
    if (!sharing) return;
    logVisualElementClick(api, item.element);
    const video = { v: api.getVideoData()?.videoId, list: api.getPlaylistId() };
    sendPing(addUrlParams('/sharing_services', { name: sharing.name, ...video }));
  }

  /**
   * Copies a text and closes the menu. If the browser refuses, shows and selects the text, so that the viewer can copy
   * it, and returns false.
   */
  private copyTextToClipboard(text: string): boolean {
    // Also falls through when there is no text field, as the result is then undefined.
    if (this.clipboard?.copy(text)) {
      this.menu.close();
      return true;
    }
    // Set as plain text, so that the embed code appears as markup to copy and isn't inserted as
    // elements.
    this.copyText.element.textContent = text;
    this.menu.pushPanel(this.copyTextPanel);
    // Comes after the panel is pushed, because a selection takes effect only in content that is in
    // the document.
    selectElementText(this.copyText.element);
    // One refusal is enough: later clicks go straight to the panel, and the labels of all copy
    // rows change with this one.
    if (this.clipboard) {
      this.clipboard.dispose();
      this.clipboard = null;
      this.updateCopyLabels();
    }
    return false;
  }

  private onLoopChosen(loop: boolean): void {
    this.api.application.commands.setMainPlayerLoop(loop);
    this.menu.close();
    logVisualElementClick(this.api, this.loopItem.element);
  }

  /**
   * Sends a report about the playback, then opens the help page. On the watch page, the page shows its own form
   * instead.
   */
  private onHelpClick(event: MouseEvent): void {
    const { api } = this;
    const player = api.application.players.presentingPlayer;
    // Sent before the link is handled, so the report goes out whichever way the help is opened.
    player?.recovery.onPlaybackError(new PlaybackError('feedback', false, { gpu: getGpuRendererName() }));
    // Outside the watch page, external opening is forced, so this is false and the link is
    // followed. On the watch page, a plain left click returns true and the page is asked for its
    // form; a click with a modifier key still follows the link.
    if (handleVideoLinkClick(event, api, !getPlayerConfig(api).isWatchPagePlayer())) {
      // The error fields are added only if the player's state holds an error.
      const error = player?.states.state.errorInfo;
      api.raiseApiEvent('onFeedbackStartRequest', {
        as3: false,
        html5: true,
        player: true,
        ...(error && { player_error: error.errorCode, player_error_details: error.errorDetail }),
        debug_text: api.getDebugText(true),
      });
      // Leaves fullscreen, which would cover the page's form. The check matters, because the call
      // toggles and would otherwise enter it.
      if (api.isFullscreen()) toggleFullscreen(api);
    }
    this.menu.close();
  }

  private onStatsClick(): void {
    this.api.showVideoInfo();
    this.menu.close();
  }

  protected override releaseResources(): void {
    // The text field isn't registered as a disposable, because a refusal may already have disposed
    // of it; it is null then.
    this.clipboard?.dispose();
    super.releaseResources();
  }
}
