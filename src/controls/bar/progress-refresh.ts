import { Disposable } from '../../base/events/disposable';
import { AnimationFrameTimer } from '../../base/timing/animation-frame-timer';
import { Throttle } from '../../base/timing/call-limits';
import { OneShotTimer } from '../../base/timing/timers';
import { getPlayerConfig, getPresentingPlayerState } from '../../player/modules/player-facade';
import { PlayerListeners } from '../../player/modules/player-listeners';
import { getDevicePixelRatio } from '../../videodata/config-questions';
import type { ControlsHost } from '../controls-host';
import type { ProgressBar } from '../progress/progress-bar';
import type { TimeDisplay } from './time-display';

/** The player's own reports come about as often: they are enough for a play head that needs longer for half a pixel. */
const SLOW_MOVE_MS = 300;
const HIDDEN_INTERVAL_MS = 5000;
/**
 * The milliseconds from one drawing to the next are this many times the square of what it took: a fast processor draws each
 * frame, a slow one as seldom as the player reports. The browser's part of the work takes three times as long.
 */
const DRAWING_COST = 40;

/** Keeps the times and the progress bar current, as often as that can be seen. */
export class ProgressRefresh extends Disposable {
  private readonly frameTimer = this.registerDisposable(new AnimationFrameTimer(() => this.drawMovement()));
  /** Until the play head has moved on. */
  private readonly moveTimer = this.registerDisposable(new OneShotTimer(() => this.frameTimer.start()));
  /** Screen readers read hidden controls, too. */
  private readonly hiddenRefresh = this.registerDisposable(new Throttle(() => this.refresh(), HIDDEN_INTERVAL_MS));
  private readonly playerEvents = this.registerDisposable(new PlayerListeners(this.host.api));
  private progressKey = 0;

  constructor(
    private readonly host: ControlsHost,
    private readonly progressBar: ProgressBar,
    private readonly timeDisplay: TimeDisplay,
  ) {
    super();
    host.autohide.subscribe('autohideupdate', this.update, this);
    this.playerEvents.listen('presentingplayerstatechange', () => this.update());
  }

  /** To be called after a change of the bar's width, too. */
  update(): void {
    const isShown = this.areControlsShown();
    // First: the video's length decides about the rest.
    if (isShown) this.refresh();
    const usesFrames = isShown && this.isMovementVisible();
    if (!usesFrames) {
      this.moveTimer.stop();
      this.frameTimer.stop();
    } else if (!this.frameTimer.isActive()) this.moveTimer.startTimerIfIdle(this.getMoveTime());
    this.followProgress(!usesFrames);
  }

  private drawMovement(): void {
    const start = performance.now();
    this.refresh();
    const rest = DRAWING_COST * (performance.now() - start) ** 2;
    this.moveTimer.start(Math.max(this.getMoveTime(), Math.min(rest, SLOW_MOVE_MS)));
  }

  private areControlsShown(): boolean {
    return this.host.autohide.activityFlags !== 0;
  }

  private followProgress(on: boolean): void {
    if (on === Boolean(this.progressKey)) return;
    if (!on) this.playerEvents.unlisten(this.progressKey);
    this.progressKey = on ? this.playerEvents.listen('progresssync', () => this.onProgress()) : 0;
  }

  private onProgress(): void {
    if (this.areControlsShown()) this.refresh();
    else this.hiddenRefresh.fire();
  }

  private isMovementVisible(): boolean {
    const { api } = this.host;
    if (getPlayerConfig(api).isMobile || !getPresentingPlayerState(api).isPlaying()) return false;
    return this.getMoveTime() < SLOW_MOVE_MS;
  }

  /** Milliseconds that the play head needs for half a pixel. */
  private getMoveTime(): number {
    const { range, width } = this.progressBar;
    const seconds = range.getLength() / this.host.api.getPlaybackRate();
    return (1000 * seconds) / (2 * width * getDevicePixelRatio());
  }

  private refresh(): void {
    this.progressBar.refreshProgressBar();
    this.timeDisplay.updateTimeDisplay();
  }
}
