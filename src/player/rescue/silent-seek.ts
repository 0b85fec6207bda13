import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import type { MediaElement } from '../../media/element/media-element';
import type { MediaTime } from '../../media/time-lines';
import { ROUNDING_SECONDS } from '../../streaming/loader-context';
import { StateFlag } from '../state/player-state';
import type { PlayerContext } from '../video/player-context';

/** Seconds by which `nudge` moves the element. */
const NUDGE_SECONDS = 0.1;
/** Milliseconds. If playback stands still for this long after a nudge, viewers notice it. */
const NUDGE_PATIENCE_MS = 400;

/** Seeks of the element that don't change the player's state, so that playback seems to go on without a break. */
export class SilentSeek extends Disposable {
  private target: MediaTime = Number.NaN;
  private readonly nudgeTimer = this.registerDisposable(new OneShotTimer(() => this.tellStall(), NUDGE_PATIENCE_MS));

  constructor(private readonly player: PlayerContext) {
    super();
  }

  isUnderWay(element: MediaElement): boolean {
    return element.isSeeking() && this.isAtTarget(element);
  }

  private isAtTarget(element: MediaElement): boolean {
    return Math.abs(element.getCurrentTime() - this.target) < ROUNDING_SECONDS;
  }

  /** Call for each seek of the element that must not change the state. */
  expect(target: MediaTime): void {
    const { progress, seeking } = this.player;
    this.target = target;
    progress.stallDetector.onSeek(seeking.toPlayerTime(target));
  }

  /**
   * Moves the element a little, because browsers show a replaced picture only after a seek. The state changes only if
   * playback isn't running now, or if it doesn't go on soon.
   */
  nudge(element: MediaElement): void {
    const { state } = this.player.states;
    const isRunning = !state.isAwaitingPicture() && !state.hasStateFlag(StateFlag.Unstarted);
    element.seekTo(element.getCurrentTime() + NUDGE_SECONDS);
    if (!isRunning) return;
    // Reads the target back, because browsers round it, and limit it to the end of the video.
    this.expect(element.getCurrentTime());
    this.nudgeTimer.start();
  }

  private tellStall(): void {
    const { mediaElement: element, states } = this.player;
    if (!element || element.isPaused() || !this.isAtTarget(element) || !states.state.isPlaying()) return;
    states.setPlayerState(states.state.addStateFlags(StateFlag.Buffering));
  }
}
