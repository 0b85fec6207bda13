import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import { HAVE_FUTURE_DATA, type MediaElement } from '../../media/element/media-element';
import type { MediaTime } from '../../media/time-lines';
import type { MediaSpan } from '../../streaming/buffers/media-changes';
import type { PlayerContext } from '../video/player-context';

/** Seconds by which elements stop before the end of their media. */
const STOP_MARGIN = 0.5;
/** Sound and picture don't begin in the same instant. */
const LEAST_LENGTH = 0.05;
/** Timers are about as exact. */
const TIMER_MARGIN = 0.05;

/** Most elements begin by themselves where the first media lies, if it comes only a little late. */
const BEGINNING_PATIENCE_MS = 200;

/** Takes the element over the next hole in its media. To everybody else playback just goes on. */
export class HoleJump extends Disposable {
  private hole: MediaSpan | null = null;
  private target: MediaTime = Number.NaN;
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.jump()));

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

  /** Due with each update of the position. */
  follow(): void {
    const { hole } = this;
    const element = this.player.mediaElement;
    if (!element || !hole) return;
    const seconds = (hole.start - element.getCurrentTime()) / element.getPlaybackRate();
    if (!isLateBeginning(hole)) this.timer.start(1000 * Math.max(0, seconds));
    else this.timer.startTimerIfIdle(BEGINNING_PATIENCE_MS);
  }

  /** Answers whether the element waits for nothing but its way over the hole. */
  onWaiting(element: MediaElement): boolean {
    return this.isUnderWay(element) || this.jump();
  }

  isUnderWay(element: MediaElement): boolean {
    return element.isSeeking() && element.getCurrentTime() === this.target;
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

/** A hole without length is a place where the element has to begin anew. */
const isBreak = ({ start, end }: MediaSpan) => end < start + LEAST_LENGTH;
const isLateBeginning = (hole: MediaSpan) => hole.start === 0 && !isBreak(hole);

function isStoppedBy(hole: MediaSpan, element: MediaElement): boolean {
  const { start, end } = hole;
  const time = element.getCurrentTime();
  if (time > end && !isBreak(hole)) return false;
  if (element.isSeeking() || element.getReadyState() < HAVE_FUTURE_DATA) return time > start - STOP_MARGIN;
  return !isLateBeginning(hole) && !element.isPaused() && time > start - TIMER_MARGIN;
}
