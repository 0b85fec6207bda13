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
