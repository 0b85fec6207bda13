import { setElementClass } from '../../base/dom/element-classes';
import { formatTime } from '../../base/page/message-table';
import { OneShotTimer } from '../../base/timing/timers';
import { PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerModuleApi } from '../../player/api/module-api';
import {
  getPlayerConfig,
  getPlayerRootElement,
  getPresentingPlayerState,
  isPlaylistPlayback,
  isVideoEndHandledByModule,
} from '../../player/modules/player-facade';
import { type PlayerState, type PlayerStateChange, StateFlag } from '../../player/state/player-state';
import { FadeAnimation } from '../../ui/fade-animation';
import { PlayerElement } from '../player-element';
import { LargePlayButton } from './large-play-button';
import { PosterImage } from './poster-image';

const FADE_MS = 250;

/**
 * Shows the poster, the play button and the length of a video that hasn't started. Clicks on them count as clicks on
 * the picture.
 */
export class CuedThumbnailOverlay extends PlayerElement {
  private readonly config = getPlayerConfig(this.api);
  private readonly firstVideo = this.api.getVideoData();
  /** The button is created when it is first needed, because most videos start by themselves. */
  private playButton: LargePlayButton | null = null;
  private readonly poster: PosterImage;
  private readonly fade = this.registerDisposable(new FadeAnimation(this, FADE_MS));
  /** Updates the overlay once, even if several events fire at the same time. */
  private readonly updateTimer = this.registerDisposable(new OneShotTimer(this.updateCuedOverlay, 0, this));

  constructor(api: PlayerModuleApi) {
    const poster = new PosterImage();
    super(api, {
      tag: 'div',
      class: 'zvp-cued-thumbnail-overlay',
      children: [poster, { tag: 'div', class: 'zvp-cued-thumbnail-overlay-duration', text: '{{duration}}' }],
    });
    this.poster = this.registerDisposable(poster);
    this.updateCuedOverlay();

    const updateWhileShown = () => {
      if (this.visible) this.updateTimer.startTimerIfIdle();
    };
    this.playerEvents.listen('videodatachange', updateWhileShown);
    this.playerEvents.listen('endscreenshown', updateWhileShown);
    this.playerEvents.listen('appresize', ({ width }) => {
      if (width > this.poster.playerWidth) updateWhileShown();
    });
    this.playerEvents.listen('videoplayerreset', () => {
      if (this.config.isDetailPage()) {
        this.fade.stop();
        this.hide();
      }
      this.updateTimer.startTimerIfIdle();
    });
    this.playerEvents.listen('presentingplayerstatechange', (change) => this.onStateChange(change));
  }

  private onStateChange({ state, previous }: PlayerStateChange): void {
    if (this.config.experiments.isEnabled('disable_new_pause_state3') && this.config.isWatchPagePlayer()) {
      const isReset = state.isNotStarted() && !previous.isNotStarted();
      const waitsForNext = state.hasStateFlag(StateFlag.Ended) && isPlaylistPlayback(this.api);
      this.element.style.transitionDelay = isReset || waitsForNext ? '2s' : '';
    }
    this.updateTimer.startTimerIfIdle();
  }

  private updateCuedOverlay(): void {
    const state = getPresentingPlayerState(this.api);
    const isBare = this.isPictureOnly(state);
    if (isBare || this.isWanted(state)) {
      this.showPlayButton(!isBare);
      this.fade.show();
      this.describeVideo(!isBare);
    } else {
      this.fade.hide();
      // If the video is already moving, the poster disappears at once, without a fade, because nothing may cover the
      // video.
      if (!state.hasStateFlag(StateFlag.Buffering)) this.fade.stop();
    }
  }

  private showPlayButton(shown: boolean): void {
    if (!this.playButton) {
      this.playButton = this.registerDisposable(new LargePlayButton(this.config, this.firstVideo));
      // Inserts the button between the poster and the video's length.
      this.playButton.attachTo(this.element, 1);
    }
    this.playButton.setComponentVisible(shown);
  }

  /**
   * Returns whether the poster is shown without a play button: while another screen plays, and on profile pages also
   * after the end, if a module such as the end screen takes over.
   */
  private isPictureOnly(state: PlayerState): boolean {
    const isEnded = state.hasStateFlag(StateFlag.Ended);
    if (isEnded && this.config.isProfilePage() && isVideoEndHandledByModule(this.api)) return true;
    const isRemote = this.api.getPresentingPlayerType() === PlayerTypes.Remote;
    return isRemote && !isEnded;
  }

  private isWanted(state: PlayerState): boolean {
    if (state.isNotStarted() && this.api.getPresentingPlayerType() !== PlayerTypes.Ad) return true;
    if (state.hasStateFlag(StateFlag.PausedByPage)) return true;
    if (!state.hasStateFlag(StateFlag.Ended) || isVideoEndHandledByModule(this.api)) return false;
    const { playlists } = this.api.application;
    return this.config.experiments.isEnabled('disable_new_pause_state3') || !playlists.hasNextVideo();
  }

  private describeVideo(mayShowDuration: boolean): void {
    const videoData = this.api.getVideoData();
    const lengthSeconds = videoData?.lengthSeconds ?? 0;
    const { config } = this;
    const wantsDuration =
      config.experiments.isEnabled('web_player_embed_duration') && config.isEmbed && !config.showWatermark;
    const showsDuration = mayShowDuration && wantsDuration && lengthSeconds > 0;
    setElementClass(this.element, 'zvp-cued-thumbnail-overlay-show-duration', showsDuration);
    this.update({ duration: formatTime(lengthSeconds) });
    const size = getPlayerRootElement(this.api).computePlayerSize();
    this.poster.updatePosterImage(config, size, this.api.getPlaylist(), videoData);
  }
}
