import { hasTimingTick } from '../../base/logging/latency-timing';
import { clearSchedulerPriorityThreshold } from '../../base/timing/job-scheduler';
import { clearGuardedTimeout, setGuardedInterval, type TimerHandle } from '../../base/timing/timers';
import { HAVE_CURRENT_DATA, type MediaElement } from '../../media/element/media-element';
import { StateFlag } from '../state/player-state';
import type { PlayerContext } from './player-context';
import { StartTiming } from './start-timing';

/** The host hears of the start no later than this after the first frame. */
const POLL_INTERVAL = 25;

/** Plays the media element, and notices when playback has really started. */
export class PlaybackStart {
  /** The element refused the last play call. */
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
    // It would start over. A replay has sent it back to its start before.
    if (element.isEnded() && !states.state.hasStateFlag(StateFlag.Ended)) {
      playback.endPlayback();
      return;
    }
    const promise = element.startElementPlayback();
    const source = element.getSrc();
    this.playPromise = promise;
    this.playRejected = false;
    promise?.catch((error) => {
      // A newer call has its own answer, and unloading the element rejects the call, too.
      const isCurrent = promise === this.playPromise && this.player.mediaElement === element;
      if (isCurrent && element.getSrc() === source) this.onPlayRejected(error);
    });
  }

  private onPlayRejected(error: unknown): void {
    const { states, config, mediaElement } = this.player;
    const { Paused, PausedForSeek, PausedByPage, Playing, Error: Failed } = StateFlag;
    // Told to play once more, it still waits for a touch.
    if (states.state.hasStateFlag(PausedByPage)) states.setPlayerState(states.state.removeStateFlags(Playing));
    // The player's own pause rejects the call as well, and so does a source that can't be played.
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
      // Its "play" event begins anew.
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

  /** True when this very call found playback started. */
  checkPlaybackStarted(): boolean {
    const { mediaElement, videoData, states } = this.player;
    const hasFailed = states.state.isError();
    if (hasFailed) this.stopPolling();
    if (hasFailed || !mediaElement || videoData.playbackStarted) return false;
    this.tickFirstPicture(mediaElement);
    const isPastStart = mediaElement.getDuration() > 0 && mediaElement.getCurrentTime() > this.getStartThreshold();
    // An element that is sent to a later start stands there at once, long before it plays.
    const hasStarted = isPastStart && !mediaElement.isSeeking();
    if (hasStarted) this.onPlaybackStarted();
    else if (this.isPausedAtStart(mediaElement)) this.leaveStart();
    return hasStarted;
  }

  /** The viewer has paused before the first picture, which shows by now. At a later start the position tells. */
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
    // Also when it was paused in the very moment: no later event would tell that it has started.
    this.leaveStart();
    if (statsReporter && !statsReporter.begun) statsReporter.beginReporting();
    player.publish('playbackstarted');
    clearSchedulerPriorityThreshold();
  }
}
