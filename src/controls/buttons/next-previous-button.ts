import { formatTime, getMessage } from '../../base/page/message-table';
import { PlayerTypes } from '../../base/values/player-numbers';
import {
  getModuleManager,
  getPlayerConfig,
  isAutonavAllowed,
  isPlaylistPlayback,
} from '../../player/modules/player-facade';
import { makeNextIcon, makePrevIcon } from '../../ui/icons';
import type { Playlist } from '../../videodata/playlist';
import { createPlaylistOrVideoData } from '../../videodata/suggestions';
import type { VideoData } from '../../videodata/video-data';
import type { ControlsHost } from '../controls-host';
import { KeyCode } from '../keyboard/key-codes';
import { handleVideoLinkClick, type LinkClick } from '../link-clicks';
import { ControlButton } from './control-button';
import { minimumWidths } from './minimum-widths';

/**
 * If playback is at least this many seconds into the video, "previous" seeks to the start instead of opening the
 * previous video.
 */
const RESTART_AFTER = 3;

/** What the button shows about the video that it opens. */
interface Destination {
  title?: string;
  url?: string;
  text?: string;
  duration?: string;
  preview?: string;
}

/**
 * The "next" or "previous" button. Moves through a playlist or the queue of a second screen. Without these, "next"
 * opens the first suggested video.
 */
export class NextPreviousButton extends ControlButton {
  private playlist: Playlist | null = null;
  private shuffleKey = 0;
  private restarts = false;
  private enabled = false;
  private hasLink = false;

  constructor(
    host: ControlsHost,
    private readonly isNext: boolean,
  ) {
    super(
      host,
      {
        tag: 'a',
        classes: [isNext ? 'zvp-next-button' : 'zvp-prev-button', 'zvp-button'],
        attributes: {
          title: '{{title}}',
          href: '{{url}}',
          role: '{{role}}',
          tabindex: '0',
          'data-preview': '{{preview}}',
          'data-tooltip-text': '{{text}}',
          'data-duration': '{{duration}}',
          'aria-disabled': '{{disabled}}',
        },
        children: [isNext ? makeNextIcon() : makePrevIcon()],
      },
      { hasTooltip: false, minimumWidth: isNext ? undefined : minimumWidths.previousButton },
    );
    const { playerEvents } = this;
    playerEvents.listen('fullscreentoggled', () => this.refresh());
    playerEvents.listen('videodatachange', () => this.refresh());
    playerEvents.listen('onPlaylistUpdate', () => this.refresh());
    playerEvents.listen('qrxpreviousnextchange', () => {
      this.showDestination();
      this.setComponentVisible(this.canMove());
    });
    if (!isNext) {
      playerEvents.listen('progresssync', () => {
        if (this.restarts !== this.wouldRestart()) this.showDestination();
      });
    }
    this.listen('click', this.onClick);
    this.listen('keydown', this.onKeyDown);
    this.refresh();
  }

  private refresh(): void {
    this.playlist?.unsubscribeByKey(this.shuffleKey);
    this.playlist = this.api.getPlaylist();
    this.shuffleKey = this.playlist?.subscribe('shuffle', this.refresh, this) ?? 0;
    this.element.removeAttribute('aria-busy');
    this.showDestination();
    this.setComponentVisible(this.canMove());
  }

  private wouldRestart(): boolean {
    const { api } = this;
    const mainVideo = api.getVideoData(PlayerTypes.Main);
    const mayRestart = !this.isNext && this.playlist && mainVideo && !mainVideo.isLivePlayback;
    return Boolean(
      mayRestart && api.getCurrentTime() >= RESTART_AFTER && api.getPresentingPlayerType() !== PlayerTypes.Ad,
    );
  }

  private isAtInterstitial(): boolean {
    return this.isNext && this.api.getPresentingPlayerType() === PlayerTypes.Interstitial;
  }

  /**
   * Returns whether there is a video to open. In a playlist there always is, because the first video follows the last
   * one.
   */
  private canMove(): boolean {
    const { api, isNext } = this;
    const { remote } = getModuleManager(api).slots;
    return (
      isPlaylistPlayback(api) ||
      (isNext && isAutonavAllowed(api)) ||
      Boolean(isNext ? remote?.hasNext() : remote?.hasPrevious())
    );
  }

  private showDestination(): void {
    this.restarts = this.wouldRestart();
    const canMove = this.canMove() || this.isAtInterstitial();
    const { title, url, text, duration, preview } = this.findDestination();
    this.enabled = canMove || this.restarts;
    this.hasLink = Boolean(url);
    this.setTooltip(this.enabled);
    this.update({ url, text, duration, preview, disabled: !canMove, role: url ? null : 'button' });
    this.setTitle(title);
  }

  private findDestination(): Destination {
    const { api, isNext, playlist } = this;
    if (this.isAtInterstitial()) return { title: 'Start video' };
    if (this.restarts) return { title: getMessage('ZVP_REPLAY') };
    const title = getMessage(isNext ? 'ZVP_NEXT' : 'ZVP_PREVIOUS');
    const config = getPlayerConfig(api);
    if (isPlaylistPlayback(api)) {
      const index = isNext ? playlist?.getNextPlaylistIndex() : playlist?.getPreviousPlaylistIndex();
      // While a playlist is loading (`length` is 0), it contains only the current video, so there is no other one to
      // show.
      const video = playlist?.length ? playlist.getVideoDataAt(index) : null;
      if (!video) return { title };
      const url = video.videoId && config.getVideoUrl(video.videoId, playlist?.getPlaylistId());
      return { ...this.describe(video), title, url };
    }
    const suggestion = isNext && isAutonavAllowed(api) && api.getVideoData(PlayerTypes.Main)?.suggestions?.[0];
    if (!suggestion) return { title };
    const target = createPlaylistOrVideoData(suggestion);
    return { ...this.describe(target), title, url: target.getWatchUrl(config) };
  }

  private describe(target: VideoData | Playlist): Destination {
    const seconds = 'lengthSeconds' in target && target.lengthSeconds;
    return {
      text: target.title || undefined,
      duration: seconds ? formatTime(seconds) : undefined,
      preview: target.getThumbnailUrlByName(getPlayerConfig(this.api), 'mqdefault.jpg'),
    };
  }

  private onClick(event: LinkClick): void {
    if (!this.enabled) return;
    const { api } = this;
    if (this.hasLink && !handleVideoLinkClick(event, api)) return;
    event.preventDefault();
    // Marks the button as busy: the player opens the video only when the playlist has loaded.
    if (this.playlist?.loaded === false) this.element.setAttribute('aria-busy', 'true');
    // `nextVideo(true)` and `previousVideo(true)` also go round: the last video of a playlist is followed by the first
    // one, even if the playlist isn't set to repeat.
    if (this.isAtInterstitial()) api.raiseInternalEvent('zvoprerollinternstitialnext');
    else if (this.isNext) api.nextVideo(true);
    else if (this.restarts) api.seekTo(0);
    else api.previousVideo(true);
  }

  /** Makes Enter and Space work while the link has no `href`: the browser then fires no click for these keys. */
  private onKeyDown(event: KeyboardEvent): void {
    if (this.hasLink || (event.keyCode !== KeyCode.Enter && event.keyCode !== KeyCode.Space)) return;
    event.preventDefault();
    if (!event.repeat) this.element.click();
  }

  protected override releaseResources(): void {
    this.playlist?.unsubscribeByKey(this.shuffleKey);
    super.releaseResources();
  }
}
