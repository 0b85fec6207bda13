import { runInTask } from '../../base/timing/prompt-timer';
import { HAVE_FUTURE_DATA } from '../../media/element/media-element';
import { isLivePlaybackSupported } from '../../media/mime-support';
import { PlayerState, StateFlag } from '../state/player-state';
import type { PlayerContext } from './player-context';

const ENDED = StateFlag.Ended | StateFlag.Paused | StateFlag.Playing;
/**
 * Seconds. If the position is this much older than the oldest media of a live stream, playback continues with the
 * oldest media.
 */
const WINDOW_TOLERANCE = 15;

/**
 * Plays, pauses and stops the video. Commands such as `playVideo` change the state only in part: the rest of the change
 * follows from the element's events.
 */
export class Playback {
  /** The element's position at the moment when playback was ended. */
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
    // Stops here if a listener of the new state has paused the video again.
    if (this.isWaitingForMedia() && !this.leavePause()) return;
    if (hasNewSource && this.player.config.deferPlaybackStart) {
      runInTask(() => this.player.playbackStart.startElementPlayback());
    } else {
      this.player.playbackStart.startElementPlayback();
    }
  }

  private isWaitingForMedia(): boolean {
    const { mediaElement, states } = this.player;
    return states.state.isPausedByViewer() && mediaElement !== null && mediaElement.getReadyState() < HAVE_FUTURE_DATA;
  }

  /**
   * Makes the state say that the video is to play, because the element fires "playing" only when it has media. Returns
   * false if a listener has paused the video again.
   */
  leavePause(): boolean {
    const { states } = this.player;
    const paused = StateFlag.Paused | StateFlag.PausedByPage;
    states.setPlayerState(states.state.updateStateFlags(StateFlag.Playing | StateFlag.Buffering, paused));
    return states.state.isEffectivelyPlaying();
  }

  /**
   * Seeks if the live stream can't play on from here, or if playback should be at the live head. Returns false while
   * the player is seeking to the live head, because this seek starts playback by itself.
   */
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

  /** Pauses the video. With `forSeek`, playback continues by itself after the seek. */
  pauseVideo(forSeek = false): void {
    const { mediaElement, playbackStart, videoData, resources, config, states } = this.player;
    playbackStart.checkPlaybackStarted();
    const { Buffering, Paused, PausedForSeek, Playing } = StateFlag;
    const isIdle = !forSeek && this.isIdle();
    if (isIdle && !states.state.hasStateFlag(Playing)) return;
    // Pauses the element before the state changes, because listeners of the state may play the video again.
    mediaElement?.pause();
    if (mediaElement && videoData.isLiveWithoutDvr()) resources.loader?.pauseLoader(true);
    const isPauseKnown = isIdle || mediaElement || config.experiments.isEnabled('html5_pause_video_fix');
    if (!isPauseKnown || states.state.isError()) return;
    // An element without a source doesn't wait for media, so the state loses its `Buffering` flag.
    const waiting = isIdle && !mediaElement?.getSrc() ? Buffering : 0;
    const paused = forSeek
      ? states.state.addStateFlags(PausedForSeek)
      : states.state.updateStateFlags(Paused, Playing | waiting);
    states.setPlayerState(paused);
  }

  /** Whether there is nothing to pause: the video hasn't started, or has ended. */
  private isIdle(): boolean {
    const { state } = this.player.states;
    const keepsEnd = !this.player.config.experiments.isEnabled('web_player_ended_pause_killswitch');
    return state.hasStateFlag(StateFlag.Unstarted) || (keepsEnd && state.hasStateFlag(StateFlag.Ended));
  }

  /** Removes the media from the element. With `keepPaused`, playback can continue later at the same position. */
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

  /**
   * Whether playback was ended at this position. A "seeking" event with the same position was fired late, and isn't a
   * new seek by the viewer.
   */
  hasEndedAt(position: number): boolean {
    return this.player.states.state.hasStateFlag(StateFlag.Ended) && position === this.endPosition;
  }

  /**
   * Ends the playback: changes any state, even an error, to "ended". If `ended` is false, changes it to the state of a
   * new video.
   */
  endPlayback(ended = true): void {
    const { mediaElement } = this.player;
    // An element that has reached its end by itself doesn't have to be paused.
    if (!mediaElement?.isEnded()) {
      this.pauseVideo();
      // Pauses again, because a listener of the first pause may have played the video.
      mediaElement?.pause();
    }
    this.endPosition = mediaElement?.getCurrentTime() ?? Number.NaN;
    this.player.states.setPlayerState(new PlayerState(ended ? ENDED : StateFlag.Unstarted));
  }
}
