import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import { HAVE_FUTURE_DATA, type MediaElement } from '../../media/element/media-element';
import type { MediaTime } from '../../media/time-lines';
import type { MediaSpan } from '../../streaming/buffers/media-changes';
import { ROUNDING_SECONDS } from '../../streaming/loader-context';
import { StateFlag } from '../state/player-state';
import type { PlayerContext } from '../video/player-context';

/** Seconds. Elements may stop by up to this much before the end of their media. */
const STOP_MARGIN = 0.5;
/**
 * Seconds. A shorter hole counts as having no length, because sound and picture rarely start at exactly the same time.
 */
const LEAST_LENGTH = 0.05;
/** Seconds by which a timer may fire too early. */
const TIMER_MARGIN = 0.05;

/**
 * Milliseconds. If the media begins later than the video, the player waits this long before it jumps there, because
 * most elements do this by themselves.
 */
const BEGINNING_PATIENCE_MS = 200;

/** Seconds by which `nudge` moves the element. */
const NUDGE_SECONDS = 0.1;
/** Milliseconds. If playback stands still for this long after a nudge, viewers notice it. */
const NUDGE_PATIENCE_MS = 400;

/**
 * Moves the element over the next hole in its media. The player's state doesn't change, so playback seems to go on
 * without a break.
 */
export class HoleJump extends Disposable {
  private hole: MediaSpan | null = null;
  private target: MediaTime = Number.NaN;
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.jump()));
  private readonly nudgeTimer = this.registerDisposable(new OneShotTimer(() => this.tellStall(), NUDGE_PATIENCE_MS));

  constructor(private readonly player: PlayerContext) {
    super();
  }

  reset(): void {
    this.hole = null;
    this.timer.stop();
  }

  expect(hole: MediaSpan): void {
    this.hole = hole;
    this.follow();
  }

  /** Plans the jump for the moment when playback reaches the hole. Called with each update of the position. */
  follow(): void {
    const { hole } = this;
    const element = this.player.mediaElement;
    if (!element || !hole) return;
    const seconds = (hole.start - element.getCurrentTime()) / element.getPlaybackRate();
    if (!isLateBeginning(hole)) this.timer.start(1000 * Math.max(0, seconds));
    else this.timer.startTimerIfIdle(BEGINNING_PATIENCE_MS);
  }

  /** Returns whether the element is waiting only because of a hole. If so, jumps over the hole. */
  onWaiting(element: MediaElement): boolean {
    return this.isUnderWay(element) || this.jump();
  }

  isUnderWay(element: MediaElement): boolean {
    return element.isSeeking() && this.isAtTarget(element);
  }

  private isAtTarget(element: MediaElement): boolean {
    return Math.abs(element.getCurrentTime() - this.target) < ROUNDING_SECONDS;
  }

  /**
   * Moves the element a little, because browsers show a replaced picture only after a seek. The state changes only if
   * playback isn't running now, or if it doesn't go on soon.
   */
  nudge(element: MediaElement): void {
    const { progress, seeking, states } = this.player;
    const isRunning = !states.state.isAwaitingPicture() && !states.state.hasStateFlag(StateFlag.Unstarted);
    element.seekTo(element.getCurrentTime() + NUDGE_SECONDS);
    if (!isRunning) return;
    // Reads the target back, because browsers round it, and limit it to the end of the video.
    this.target = element.getCurrentTime();
    progress.stallDetector.onSeek(seeking.toPlayerTime(this.target));
    this.nudgeTimer.start();
  }

  private tellStall(): void {
    const { mediaElement: element, states } = this.player;
    if (!element || element.isPaused() || !this.isAtTarget(element) || !states.state.isPlaying()) return;
    states.setPlayerState(states.state.addStateFlags(StateFlag.Buffering));
  }

  private jump(): boolean {
    const { mediaElement: element, seeking, progress } = this.player;
    const { hole } = this;
    if (!element || !hole || !isStoppedBy(hole, element)) return false;
    this.reset();
    this.target = Math.max(hole.end, element.getCurrentTime());
    seeking.moveTarget(this.target);
    progress.stallDetector.onSeek(seeking.toPlayerTime(this.target));
    element.seekTo(this.target);
    return true;
  }
}

/**
 * Whether the hole is so short that it counts as having no length. The element stops there all the same, and needs a
 * seek to go on.
 */
const isBreak = ({ start, end }: MediaSpan) => end < start + LEAST_LENGTH;
const isLateBeginning = (hole: MediaSpan) => hole.start === 0 && !isBreak(hole);

function isStoppedBy(hole: MediaSpan, element: MediaElement): boolean {
  const { start, end } = hole;
  const time = element.getCurrentTime();
  if (time > end && !isBreak(hole)) return false;
  if (element.isSeeking() || element.getReadyState() < HAVE_FUTURE_DATA) return time > start - STOP_MARGIN;
  return !isLateBeginning(hole) && !element.isPaused() && time > start - TIMER_MARGIN;
}
