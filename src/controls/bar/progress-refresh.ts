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

/**
 * The player fires "progresssync" about this often. If the play head needs longer than this to move by half a pixel,
 * the bar is drawn only at these events, not in each frame.
 */
const SLOW_MOVE_MS = 300;
const HIDDEN_INTERVAL_MS = 5000;
/**
 * After a drawing that took n milliseconds, the next one waits for n² times this number of milliseconds. So a fast
 * processor draws each frame, and a slow one draws less often.
 */
const DRAWING_COST = 40;

/** Redraws the times and the progress bar only as often as the viewer can see a difference. */
export class ProgressRefresh extends Disposable {
  private readonly frameTimer = this.registerDisposable(new AnimationFrameTimer(() => this.drawMovement()));
  /** After a drawing, waits until the play head has moved by half a pixel. */
  private readonly moveTimer = this.registerDisposable(new OneShotTimer(() => this.frameTimer.start()));
  /** Redraws hidden controls every few seconds, for screen readers. */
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

  /**
   * Redraws the times and the progress bar, and starts or stops drawing them in each frame. Must also be called when
   * the bar's width has changed.
   */
  update(): void {
    const isShown = this.areControlsShown();
    // `refresh` must come first, because it updates the video's length, which `isMovementVisible` uses.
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

  /** Returns how many milliseconds the play head needs to move by half a pixel. */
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
