import { setGuardedTimeout } from '../../base/timing/timers';
import type { PlayerContext } from './player-context';

/** Reacts when the page is hidden or shown again, and when another device shows the picture. */
export class BackgroundPlayback {
  private airPlayActive = false;

  constructor(private readonly player: PlayerContext) {}

  onVisibilityChange(): void {
    const { player } = this;
    const { experiments } = player.config;
    const isHidden = player.isPageBackground();
    if (experiments.getNumber('html5_background_quality_cap') && player.resources.loader) {
      const isResize = !isHidden && experiments.isEnabled('html5_vis_upgrades_are_resizes');
      player.quality.applyQualityConstraint(isResize ? 'r' : 'v');
    }
    if (experiments.isEnabled('html5_cut_vss_on_visibility')) player.statsReporter?.watchTime.cutWatchTimeSegment();
    if (player.config.blocksBackgroundPlayback && !player.videoData.backgroundable) this.followBackground(isHidden);
  }

  private followBackground(isHidden: boolean): void {
    const { mediaElement, diagnostics, resources } = this.player;
    if (!mediaElement || this.isAirPlayActive()) return;
    if (!isHidden) {
      if (resources.ensureElementSource()) diagnostics.logQoeValue('bgmobile', 'resume');
    } else if (mediaElement.getSrc()) {
      diagnostics.logQoeValue('bgmobile', 'suspend');
      this.player.playback.stopVideo(true);
    }
  }

  /**
   * Restores the playback when the page comes back from the browser's cache: the browser may have emptied the media
   * element, or left it paused.
   */
  onPageReturn(): void {
    const { playback, recovery, resources, states, videoData } = this.player;
    // The element has paused with the page, but fires "pause" only later. So the state still tells whether the video
    // was playing.
    const wasPlaying = states.state.isEffectivelyPlaying();
    const isEmptied = resources.mediaSource?.isMediaSourceClosed();
    if (isEmptied) {
      // Separates the loader from the media source, because the browser is about to open this source again, but without
      // its buffers.
      resources.loader?.detachIfMediaSourceClosed();
      resources.disposeMediaSource();
      // Forgets the exact position, so that playback continues at `startSeconds`. This is never a position in the first
      // seconds, because a seek to there breaks some elements.
      videoData.lastMediaTime = 0;
    }
    // Restores playback in a later task, because the browser first loads the element again, which would stop the
    // playback.
    setGuardedTimeout(() => {
      if (!(isEmptied || wasPlaying) || !this.player.mediaElement?.getSrc()) return;
      recovery.restorePlayback();
      if (wasPlaying && !states.state.isEffectivelyPlaying()) playback.playVideo();
    }, 0);
  }

  onAirPlayActiveChange(): void {
    const { player } = this;
    const isActive = player.mediaElement?.isWirelessPlaybackActive() ?? false;
    if (isActive !== this.isAirPlayActive()) {
      this.airPlayActive = isActive;
      player.visibility.isWirelessActive = isActive;
      player.visibility.updateVisibilityState();
      if (isActive) this.chooseAirPlayFormats();
    }
    player.publish('airplayactivechange');
  }

  /** Loads the formats again for playback on another device, which needs addresses and can't use a media source. */
  private chooseAirPlayFormats(): void {
    const { videoData, config, quality } = this.player;
    const apply = () => quality.applyQualityConstraint('m');
    videoData.loadVideoFormats(config, true).then(apply, apply);
  }

  isAirPlayActive(): boolean {
    const { config, visibility } = this.player;
    const isSharedState = config.experiments.isEnabled('html5_new_vis_fullscreen_and_airplay');
    return isSharedState ? visibility.isWirelessActive : this.airPlayActive;
  }
}
