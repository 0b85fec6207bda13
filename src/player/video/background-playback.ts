import { setGuardedTimeout } from '../../base/timing/timers';
import type { PlayerContext } from './player-context';

/** Follows a playback whose page is hidden, or whose picture another device shows. */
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

  /** The page is back from the browser's cache, which may have emptied the element, or leaves it standing still. */
  onPageReturn(): void {
    const { playback, recovery, resources, states, videoData } = this.player;
    // The element has paused as the page went, and tells of that only now.
    const wasPlaying = states.state.isEffectivelyPlaying();
    const isEmptied = resources.mediaSource?.isMediaSourceClosed();
    if (isEmptied) {
      // At once: the browser opens it again, but without its buffers.
      resources.loader?.detachIfMediaSourceClosed();
      resources.disposeMediaSource();
      // Playback goes on from the remembered start. Some elements break when they are sent into their first seconds.
      videoData.lastMediaTime = 0;
    }
    // The browser first loads the element anew, which would stop it.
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

  /** The other device plays by address only. */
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
