import { setGuardedTimeout } from '../../base/timing/timers';
import { HAVE_FUTURE_DATA } from '../../media/element/media-element';
import { isLivePlaybackSupported } from '../../media/mime-support';
import { PlayerState, StateFlag } from '../state/player-state';
import type { PlayerContext } from './player-context';

const ENDED = StateFlag.Ended | StateFlag.Paused | StateFlag.Playing;
/** Seconds before the start of a live window from which playback can't go on. */
const WINDOW_TOLERANCE = 15;

/** Plays, pauses and stops. The state tells what was asked for; the element's events tell what became of it. */
export class Playback {
  /** Where the element stood when it was told that playback is over. */
  private endPosition = Number.NaN;

  constructor(private readonly player: PlayerContext) {}

  playVideo(): void {
    const { player } = this;
    const { states, addressRenewal, loading, networkWait, videoData } = player;
    if (states.state.isError()) {
      networkWait.playNow();
      return;
    }
    if (addressRenewal.isPutOff()) {
      this.leavePause();
      addressRenewal.startIfPutOff();
      return;
    }
    loading.requestPlayback();
    if (states.state.hasStateFlag(StateFlag.Unstarted)) {
      states.setPlayerState(states.state.addStateFlags(StateFlag.Playing));
    }
    if (!loading.playbackReady || !player.mediaElement || states.state.isError()) return;
    if (!videoData.hasVideoFormats()) this.reportMissingFormats();
    else if (!videoData.isLivePlayback || this.prepareLivePosition()) this.playFromSource();
  }

  private reportMissingFormats(): void {
    const isLiveUnsupported = this.player.videoData.isLivePlayback && !isLivePlaybackSupported();
    const errorCode = isLiveUnsupported ? 'html5.unsupportedlive' : 'fmt.noneavailable';
    this.player.recovery.setPlayerError(errorCode, 'ZVP_HTML5_NO_AVAILABLE_FORMATS_FALLBACK', 'selectableFormats.1');
  }

  private playFromSource(): void {
    const hasNewSource = this.player.resources.ensureElementSource();
    if (this.player.states.state.isError()) return;
    // Whoever hears of it may pause again.
    if (this.isWaitingForMedia() && !this.leavePause()) return;
    if (hasNewSource && this.player.config.deferPlaybackStart) {
      setGuardedTimeout(() => this.player.playbackStart.startElementPlayback(), 0);
    } else {
      this.player.playbackStart.startElementPlayback();
    }
  }

  private isWaitingForMedia(): boolean {
    const { mediaElement, states } = this.player;
    return states.state.isPausedByViewer() && mediaElement !== null && mediaElement.getReadyState() < HAVE_FUTURE_DATA;
  }

  /**
   * The element tells that it plays once it has media. Until then the state shows what the viewer has asked for. Answers
   * whether that still holds.
   */
  leavePause(): boolean {
    const { states } = this.player;
    const paused = StateFlag.Paused | StateFlag.PausedByPage;
    states.setPlayerState(states.state.updateStateFlags(StateFlag.Playing | StateFlag.Buffering, paused));
    return states.state.isEffectivelyPlaying();
  }

  /** Moves to where a live stream can go on. False while a seek to its head is under way, which plays by itself. */
  private prepareLivePosition(): boolean {
    const { states, videoData, seeking, live } = this.player;
    const start = seeking.getSeekableStart();
    if (videoData.isLiveWithoutDvr() && states.state.hasStateFlag(StateFlag.Paused)) {
      this.seekNow(Number.POSITIVE_INFINITY, 'unpauseLiveOnly');
    } else if (seeking.getCurrentTime() < start - WINDOW_TOLERANCE) {
      this.seekNow(start, 'outOfWindow');
    }
    if (!live.isAtLiveHead(undefined, true) && live.isPeggedToLive()) {
      this.seekNow(Number.POSITIVE_INFINITY, 'peggedToLive');
    }
    const isSeekingHead =
      states.state.hasStateFlag(StateFlag.PausedForSeek) &&
      videoData.playbackStarted &&
      seeking.timeline?.targetTime === Number.POSITIVE_INFINITY;
    if (isSeekingHead) states.setPlayerState(states.state.updateStateFlags(StateFlag.Playing, StateFlag.Paused));
    return !isSeekingHead;
  }

  private seekNow(target: number, reason: string): void {
    this.player.seeking.seekTo(target, true);
    this.player.diagnostics.logSeekReason(reason);
  }

  /** `forSeek`: playback goes on by itself after the seek. */
  pauseVideo(forSeek = false): void {
    const { mediaElement, playbackStart, videoData, resources, config, states } = this.player;
    playbackStart.checkPlaybackStarted();
    const { Buffering, Paused, PausedForSeek, Playing } = StateFlag;
    const isIdle = !forSeek && this.isIdle();
    if (isIdle && !states.state.hasStateFlag(Playing)) return;
    // First of all: whoever hears of the pause may play on.
    mediaElement?.pause();
    if (mediaElement && videoData.isLiveWithoutDvr()) resources.loader?.pauseLoader(true);
    const isPauseKnown = isIdle || mediaElement || config.experiments.isEnabled('html5_pause_video_fix');
    if (!isPauseKnown || states.state.isError()) return;
    // Nothing is on its way to an element without a source.
    const waiting = isIdle && !mediaElement?.getSrc() ? Buffering : 0;
    const paused = forSeek
      ? states.state.addStateFlags(PausedForSeek)
      : states.state.updateStateFlags(Paused, Playing | waiting);
    states.setPlayerState(paused);
  }

  /** Without a wish to play there is nothing to pause. */
  private isIdle(): boolean {
    const { state } = this.player.states;
    const keepsEnd = !this.player.config.experiments.isEnabled('web_player_ended_pause_killswitch');
    return state.hasStateFlag(StateFlag.Unstarted) || (keepsEnd && state.hasStateFlag(StateFlag.Ended));
  }

  /** Gives the media up. `keepPaused`: playback can be resumed where it stood. */
  stopVideo(keepPaused = false): void {
    const { player } = this;
    const { mediaElement, resources, seeking, states, videoData } = player;
    if (!mediaElement) return;
    resources.disposeLoader();
    if (!seeking.timeline) videoData.startSeconds = videoData.lastMediaTime = seeking.getCurrentTime();
    mediaElement.stopAndUnload();
    resources.prewarmMediaSource();
    if (!states.state.isError()) {
      const paused = states.state.updateStateFlags(StateFlag.Paused, StateFlag.Playing);
      states.setPlayerState(keepPaused ? paused : new PlayerState());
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

  /** An event from before the end may come after it. The viewer's own seek leads elsewhere. */
  hasEndedAt(position: number): boolean {
    return this.player.states.state.hasStateFlag(StateFlag.Ended) && position === this.endPosition;
  }

  /** Whatever the state was, even an error, it becomes ended or, without `ended`, that of a new video. */
  endPlayback(ended = true): void {
    const { mediaElement } = this.player;
    // Nobody has paused what has come to its end by itself.
    if (!mediaElement?.isEnded()) {
      this.pauseVideo();
      // Whoever heard of the pause may have played on.
      mediaElement?.pause();
    }
    this.endPosition = mediaElement?.getCurrentTime() ?? Number.NaN;
    this.player.states.setPlayerState(new PlayerState(ended ? ENDED : StateFlag.Unstarted));
  }
}
