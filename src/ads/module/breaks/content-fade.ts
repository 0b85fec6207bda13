import { Disposable } from '../../../base/events/disposable';
import { nowMs } from '../../../base/page/page-clock';
import { OneShotTimer } from '../../../base/timing/timers';
import { type PlayerStateChange, StateFlag } from '../../../player/state/player-state';
import type { AdModule } from '../ad-module';

/** Milliseconds between two changes of the volume. */
const STEP = 100;

/**
 * Fades picture and sound of the video out and in. Seeking or pausing ends the fade. Call `reset` before an ad shows,
 * because it plays in the same element.
 */
export class ContentFade extends Disposable {
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.nextStep()));
  private nextStep = () => {};
  private isFaded = false;

  /** True while a fade-in waits for the seek to its start. This seek must not end the fade. */
  private isWaiting = false;
  private readonly player = this.module.application.players.mainPlayer;

  constructor(private readonly module: AdModule) {
    super();
    this.player.subscribe('seekto', this.onSeek, this);
    this.player.subscribe('statechange', this.onStateChange, this);
  }

  private onSeek(): void {
    if (!this.isWaiting) this.reset();
  }

  private onStateChange(change: PlayerStateChange): void {
    if (change.getStateFlagChange(StateFlag.Paused) > 0) this.reset();
  }

  /** Fades the video out. `duration`: in milliseconds, as for `fadeIn`. */
  fadeOut(duration: number): void {
    this.start(duration, 0);
  }

  fadeIn(duration: number): void {
    if (duration <= 0) return;
    this.start(0, 0);
    this.isWaiting = true;
    this.nextStep = () => {
      this.isWaiting = false;
      this.start(duration, 1);
    };
    this.timer.start(0);
  }

  private start(duration: number, target: 0 | 1): void {
    const startTime = nowMs();
    this.isFaded = true;
    this.setOpacity(target, duration);
    this.nextStep = () => {
      const progress = duration > 0 ? Math.min((nowMs() - startTime) / duration, 1) : 1;
      if (progress === 1 && target === 1) return this.reset();
      this.module.application.volume.applyVolumeToElement(target ? progress : 1 - progress);
      if (progress < 1) this.timer.start(STEP);
    };
    this.timer.stop();
    this.nextStep();
  }

  /** Ends the fade: the video is fully visible again, and has the viewer's volume. */
  reset(): void {
    this.timer.stop();
    if (!this.isFaded) return;

    this.isFaded = this.isWaiting = false;
    this.setOpacity(1);
    this.module.application.volume.applyVolumeToElement();
  }

  private setOpacity(opacity: number, duration = 0): void {
    const { mediaElement } = this.module.application.elements;
    mediaElement?.setStyle('transition', duration > 0 ? `opacity ${duration}ms linear` : '');
    mediaElement?.setStyle('opacity', String(opacity));
  }

  protected override releaseResources(): void {
    this.player.unsubscribe('seekto', this.onSeek, this);
    this.player.unsubscribe('statechange', this.onStateChange, this);
    this.reset();
    super.releaseResources();
  }
}
