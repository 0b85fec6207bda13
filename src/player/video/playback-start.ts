import { hasTimingTick } from '../../base/logging/latency-timing';
import { clearSchedulerPriorityThreshold } from '../../base/timing/job-scheduler';
import { clearGuardedTimeout, setGuardedInterval, type TimerHandle } from '../../base/timing/timers';
import { HAVE_CURRENT_DATA, type MediaElement } from '../../media/element/media-element';
import { StateFlag } from '../state/player-state';
import type { PlayerContext } from './player-context';
import { StartTiming } from './start-timing';

/** Milliseconds between checks for the first frame. The start of the playback is reported up to this much too late. */
const POLL_INTERVAL = 25;

/** Plays the media element, and notices when playback has really started. */
export class PlaybackStart {
  /** Whether the element has refused the last play call. */
  playRejected = false;
  private playPromise: Promise<void> | null = null;
  private pollInterval: TimerHandle | undefined;
  private readonly timing: StartTiming;

  constructor(private readonly player: PlayerContext) {
    this.timing = new StartTiming(player);
  }

  startElementPlayback(): void {
    const { mediaElement: element, playback, states } = this.player;
    if (!element) return;
    // Ends the playback if the element has ended, because `play` would make it start from the beginning. For a replay,
    // the player has already sought to the start.
    if (element.isEnded() && !states.state.hasStateFlag(StateFlag.Ended)) {
      playback.endPlayback();
      return;
    }
    const promise = element.startElementPlayback();
    const source = element.getSrc();
    this.playPromise = promise;
    this.playRejected = false;
    promise?.catch((error) => {
      // Ignores the error if the element was played again or unloaded in the meantime. Unloading rejects the call, too.
      const isCurrent = promise === this.playPromise && this.player.mediaElement === element;
      if (isCurrent && element.getSrc() === source) this.onPlayRejected(error);
    });
  }

  private onPlayRejected(error: unknown): void {
    const { states, config, mediaElement } = this.player;
    const { Paused, PausedForSeek, PausedByPage, Playing, Error: Failed } = StateFlag;
    // The browser has refused before and still waits for a tap, so the video stays paused.
    if (states.state.hasStateFlag(PausedByPage)) states.setPlayerState(states.state.removeStateFlags(Playing));
    // Ignores the error in these states: the player's own pause rejects the call as well, and so does a source that
    // can't be played.
    if (this.player.isDisposed() || states.state.hasStateFlag(Paused | PausedForSeek | Failed)) return;
    if (mediaElement?.getErrorCode()) return;
    const isNameLogged = !config.experiments.isEnabled('html5_log_dompause_err_killswitch');
    states.markDomPaused(isNameLogged ? `promise;m.${(error as Error | undefined)?.name}` : 'promise');
    this.playRejected = true;
  }

  startPolling(): void {
    this.stopPolling();
    this.pollInterval = setGuardedInterval(() => {
      this.checkPlaybackStarted();
      // Stops checking during a pause. The element's next "play" event starts the checks again.
      if (this.isPausedAtPicture()) this.stopPolling();
    }, POLL_INTERVAL);
  }

  private isPausedAtPicture(): boolean {
    const { mediaElement } = this.player;
    return Boolean(mediaElement?.isPaused() && mediaElement.getReadyState() >= HAVE_CURRENT_DATA);
  }

  stopPolling(): void {
    clearGuardedTimeout(this.pollInterval);
    this.pollInterval = undefined;
  }

  /** Checks whether playback has started. Returns true only the first time that it finds a start. */
  checkPlaybackStarted(): boolean {
    const { mediaElement, videoData, states } = this.player;
    const hasFailed = states.state.isError();
    if (hasFailed) this.stopPolling();
    if (hasFailed || !mediaElement || videoData.playbackStarted) return false;
    this.tickFirstPicture(mediaElement);
    const isPastStart = mediaElement.getDuration() > 0 && mediaElement.getCurrentTime() > this.getStartThreshold();
    // An element that seeks to a later start reports that position long before it plays, so this waits for the end of
    // the seek.
    // If the browser has refused to play, the element may still have sought to a later start, but hasn't played.
    const isRefused = states.state.hasStateFlag(StateFlag.PausedByPage);
    const hasStarted = isPastStart && !mediaElement.isSeeking() && !isRefused;
    if (hasStarted) this.onPlaybackStarted();
    else if (this.isPausedAtStart(mediaElement)) this.leaveStart();
    return hasStarted;
  }

  /**
   * Whether the viewer has paused before the first picture, and this picture is shown by now. Returns false for videos
   * that don't start at 0.
   */
  private isPausedAtStart(element: MediaElement): boolean {
    const { states, videoData } = this.player;
    const isPaused = states.state.isPausedByViewer() && !states.state.hasStateFlag(StateFlag.PausedByPage);
    const hasPicture = element.isPaused() && !element.isSeeking() && element.getReadyState() >= HAVE_CURRENT_DATA;
    return isPaused && hasPicture && !videoData.startSeconds;
  }

  private leaveStart(): void {
    const { states } = this.player;
    this.stopPolling();
    states.setPlayerState(states.state.removeStateFlags(StateFlag.Buffering | StateFlag.Unstarted));
  }

  private tickFirstPicture(element: MediaElement): void {
    if (element.getReadyState() < HAVE_CURRENT_DATA || !element.getBuffered().length) return;
    const { elementEvents, host } = this.player;
    if (elementEvents.timeSeen && !element.isEnded() && !hasTimingTick('vfp')) host.csiTimer.tick('vfp');
    if (element.isPaused() && element.getDuration() > 0 && !hasTimingTick('pbp')) host.csiTimer.tick('pbp');
  }

  private getStartThreshold(): number {
    const { config, videoData } = this.player;
    return config.experiments.isEnabled('html5_use_start_seconds_for_pbs') ? videoData.startSeconds + 0.1 : 0;
  }

  private onPlaybackStarted(): void {
    const { player } = this;
    const { videoData, config, statsReporter } = player;
    player.loadTimeout.stop();
    videoData.playbackStarted = true;
    config.hasPlayedOnce = true;
    config.brokenInstanceCount = 0;
    this.timing.recordPlaybackStartTiming();
    // `leaveStart` is called even if the video has been paused at this very moment, because no later event would report
    // its start.
    this.leaveStart();
    if (statsReporter && !statsReporter.begun) statsReporter.beginReporting();
    player.publish('playbackstarted');
    clearSchedulerPriorityThreshold();
  }
}
