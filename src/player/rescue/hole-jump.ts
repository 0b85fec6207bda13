import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import { HAVE_FUTURE_DATA, type MediaElement } from '../../media/element/media-element';
import type { MediaSpan } from '../../streaming/buffers/media-changes';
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

/** Moves the element over the next hole in its media. */
export class HoleJump extends Disposable {
  private hole: MediaSpan | null = null;
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.jump() || this.wake()));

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
    if (isLateBeginning(hole)) this.timer.startTimerIfIdle(BEGINNING_PATIENCE_MS);
    else if (isWaitingBefore(hole, element)) this.timer.startTimerIfIdle(1000 * seconds);
    else this.timer.start(1000 * Math.max(0, seconds));
  }

  /** Returns whether the element is waiting only because of a hole. If so, jumps over the hole. */
  onWaiting(element: MediaElement): boolean {
    return this.player.silentSeek.isUnderWay(element) || this.jump();
  }

  private jump(): boolean {
    const { mediaElement: element, seeking, silentSeek } = this.player;
    const { hole } = this;
    if (!element || !hole || !isStoppedBy(hole, element)) return false;
    this.reset();
    const target = Math.max(hole.end, element.getCurrentTime());
    seeking.moveTarget(target);
    silentSeek.expect(target);
    element.seekTo(target);
    return true;
  }

  /**
   * An element that has stopped several times may want more media than there is before the hole, and would wait for ever.
   * After a seek, a little is enough.
   */
  private wake(): void {
    const { mediaElement: element, silentSeek } = this.player;
    if (element && this.hole && isWaitingBefore(this.hole, element)) silentSeek.nudge(element);
  }
}

/**
 * Whether the hole is so short that it counts as having no length. The element stops there all the same, and needs a
 * seek to go on.
 */
const isBreak = ({ start, end }: MediaSpan) => end < start + LEAST_LENGTH;
const isLateBeginning = (hole: MediaSpan) => hole.start === 0 && !isBreak(hole);

const isWaitingBefore = ({ start }: MediaSpan, element: MediaElement) =>
  !element.isSeeking() && element.getReadyState() < HAVE_FUTURE_DATA && element.getCurrentTime() < start - STOP_MARGIN;

function isStoppedBy(hole: MediaSpan, element: MediaElement): boolean {
  const { start, end } = hole;
  const time = element.getCurrentTime();
  if (time > end && !isBreak(hole)) return false;
  if (element.isSeeking() || element.getReadyState() < HAVE_FUTURE_DATA) return time > start - STOP_MARGIN;
  return !isLateBeginning(hole) && !element.isPaused() && time > start - TIMER_MARGIN;
}
