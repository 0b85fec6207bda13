import { PlayerState, PlayerStateChange, StateFlag } from '../state/player-state';
import type { PlayerContext, StateChangesPart } from './player-context';

const ENDED = StateFlag.Ended | StateFlag.Paused | StateFlag.Playing;
/** With this many seconds buffered it is the decoder that playback waits for. */
const DECODER_STALL_AHEAD = 5;

/** Holds the state of a playback, keeps what depends on it in step, and tells of each change in order. */
export class StateChanges implements StateChangesPart {
  state = new PlayerState();
  /** Changes that are still to be told: a subscriber may make further ones. */
  private readonly queue: PlayerStateChange[] = [];
  private airPlayActive = false;

  constructor(private readonly player: PlayerContext) {}

  setPlayerState(state: PlayerState): void {
    if (state.isSameState(this.state)) return;
    const change = new PlayerStateChange(state, this.state);
    this.state = state;
    const isOutermost = !this.queue.length;
    this.queue.push(change);
    try {
      this.followChange(change);
      if (isOutermost) this.publishChanges();
    } finally {
      if (isOutermost) this.queue.length = 0;
    }
  }

  private followChange(change: PlayerStateChange): void {
    const { player } = this;
    if (change.getStateFlagChange(StateFlag.Buffering) > 0) this.checkRebuffer(change);
    this.followLoadTimeout(change);
    if (isSeekToResume(change)) player.playback.playVideo();
    if (change.state.hasStateFlag(StateFlag.Ended) && player.videoData.isLiveWithDvr()) this.fixLiveLength();
    this.followLiveManifest(change);
    if (player.statsReporter && !player.statsReporter.isDisposed()) player.statsReporter.onStateChange(change);
  }

  /** Playback ran dry, or the device can't keep up with the quality. */
  private checkRebuffer({ state, previous }: PlayerStateChange): void {
    const { resources, mediaElement, videoData, quality, diagnostics } = this.player;
    const isSeek = previous.hasStateFlag(StateFlag.Seeking) || mediaElement?.isSeeking();
    if (isSeek || !state.isPlaying() || !resources.loader) return;
    resources.loader.rebuffered = true;
    diagnostics.flushRebufferRecords();
    const ahead = mediaElement?.getBufferedAheadOfCurrentTime() ?? 0;
    if (ahead < DECODER_STALL_AHEAD || !videoData.videoFormat) return;
    if (quality.policy.recordPlaybackStall(videoData.videoFormat)) quality.applyQualityConstraint('b');
  }

  private followLoadTimeout(change: PlayerStateChange): void {
    const { loadTimeout, videoData } = this.player;
    const playing = change.getStateFlagChange(StateFlag.Playing);
    if (playing < 0 || change.getStateFlagChange(StateFlag.PausedByPage) > 0) loadTimeout.stop();
    const isHeldByPage = change.state.hasStateFlag(StateFlag.PausedByPage);
    if (playing > 0 && !videoData.playbackStarted && !isHeldByPage) loadTimeout.start();
  }

  /** Only its end tells how long a live video was. */
  private fixLiveLength(): void {
    const { player } = this;
    const end = player.seeking.getCurrentTime();
    if (end !== player.videoData.lengthSeconds) {
      player.videoData.lengthSeconds = end;
      player.raiseVideoDataChange();
    }
    player.progress.syncProgress(true);
  }

  private followLiveManifest(change: PlayerStateChange): void {
    const { isLivePlayback, manifest } = this.player.videoData;
    if (!isLivePlayback || !manifest) return;
    const playing = change.getStateFlagChange(StateFlag.Playing);
    if (playing < 0) manifest.refreshTimer?.stop();
    else if (playing > 0) manifest.resume();
  }

  private publishChanges(): void {
    const { player } = this;
    // The queue may grow meanwhile.
    for (const change of this.queue) {
      if (player.isDisposed()) return;
      player.cueRanges.evaluateCueRanges();
      if (change.previous.hasStateFlag(StateFlag.Seeking)) player.cueRanges.evaluateAfterSeek();
      player.publish('statechange', change);
    }
  }

  /** `forSeek`: playback goes on by itself after the seek. */
  pauseVideo(forSeek = false): void {
    if (!forSeek && this.isIdle()) {
      if (!this.state.hasStateFlag(StateFlag.Playing)) return;
      this.setPlayerState(this.state.updateStateFlags(StateFlag.Paused, StateFlag.Playing));
    }
    const { mediaElement, videoData, resources, config } = this.player;
    if (!mediaElement && !config.experiments.isEnabled('html5_pause_video_fix')) return;
    if (!this.state.isError()) {
      const paused = forSeek
        ? this.state.addStateFlags(StateFlag.PausedForSeek)
        : this.state.updateStateFlags(StateFlag.Paused, StateFlag.Playing);
      this.setPlayerState(paused);
    }
    mediaElement?.pause();
    if (videoData.isLiveWithoutDvr()) resources.loader?.pauseLoader(true);
  }

  /** Without a wish to play there is nothing to pause. */
  private isIdle(): boolean {
    const { state } = this;
    const keepsEnd = !this.player.config.experiments.isEnabled('web_player_ended_pause_killswitch');
    return state.hasStateFlag(StateFlag.Unstarted) || (keepsEnd && state.hasStateFlag(StateFlag.Ended));
  }

  /** Gives the media up. `keepPaused`: playback can be resumed where it stood. */
  stopVideo(keepPaused = false): void {
    const { player } = this;
    const { mediaElement, resources, seeking, videoData } = player;
    if (!mediaElement) return;
    resources.disposeLoader();
    if (!seeking.timeline) videoData.startSeconds = videoData.lastMediaTime = seeking.getCurrentTime();
    mediaElement.stopAndUnload();
    resources.prewarmMediaSource();
    if (!this.state.isError()) {
      const paused = this.state.updateStateFlags(StateFlag.Paused, StateFlag.Playing);
      this.setPlayerState(keepPaused ? paused : new PlayerState());
    }
    seeking.clearPendingSeek();
    if (videoData.videoId) player.config.vastInfoCards.remove(videoData.videoId);
  }

  stopLoading(): void {
    this.pauseVideo();
    const { loader } = this.player.resources;
    loader?.pauseLoader();
    loader?.clearTracks();
  }

  /** Whatever the state was, even an error, it becomes ended or, without `ended`, that of a new video. */
  endPlayback(ended = true): void {
    this.pauseVideo();
    this.setPlayerState(new PlayerState(ended ? ENDED : StateFlag.Unstarted));
  }

  /** The page or the browser paused the media, or refused to play it. */
  markDomPaused(reason: string): void {
    const added = StateFlag.PausedByPage | StateFlag.Paused;
    this.setPlayerState(this.state.updateStateFlags(added, StateFlag.Playing | StateFlag.Buffering));
    this.player.diagnostics.logQoeValue('dompaused', reason);
    this.player.publish('onDompaused');
  }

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
      this.stopVideo(true);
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

function isSeekToResume(change: PlayerStateChange): boolean {
  return (
    change.getStateFlagChange(StateFlag.Seeking) < 0 &&
    change.state.hasStateFlag(StateFlag.Playing) &&
    !change.state.hasStateFlag(StateFlag.SeekPending | StateFlag.Ended)
  );
}
