import { Disposable } from '../base/events/disposable';
import { OneShotTimer } from '../base/timing/timers';
import type { UiElement } from './ui-component';

enum FadeState {
  Idle = 0,
  ShowPending = 1,
  Showing = 2,
  HidePending = 3,
  /** The element is hidden, but `afterHide` hasn't been called yet. */
  Hidden = 4,
}

/**
 * Elements with `aria-hidden` are transparent. The attribute is removed this long after the element is shown, so that
 * the browser animates the fade.
 */
const SHOWING_MS = 10;

/** Shows and hides an element with a fade. Quick changes don't make the element flicker. */
export class FadeAnimation extends Disposable {
  private state = FadeState.Idle;
  private afterHide: (() => void) | undefined;
  private readonly timer = this.registerDisposable(new OneShotTimer(this.runFadeStep, 0, this));

  constructor(
    private readonly uiElement: UiElement,
    duration: number,
    startShown = false,
    private readonly hideDelay = duration,
  ) {
    super();
    if (!startShown) uiElement.hide();
  }

  /** Shows the element after `delay` milliseconds, or at once without a delay. */
  show(delay?: number): void {
    if (this.state === FadeState.ShowPending || this.state === FadeState.Showing) return;
    if (this.state === FadeState.HidePending) this.runFadeStep();
    if (this.state === FadeState.Hidden) {
      this.uiElement.show();
      this.settle();
    } else if (!this.uiElement.visible) {
      this.begin(FadeState.ShowPending);
      if (delay) this.timer.start(delay);
      else this.runFadeStep();
    }
  }

  /**
   * Hides the element after its fade, then calls `afterHide`. If a later call passes no callback, this one is called
   * again.
   */
  hide(afterHide?: () => void): void {
    if (this.state === FadeState.HidePending) return;
    if (this.state === FadeState.ShowPending || this.state === FadeState.Showing) {
      this.uiElement.hide();
      this.settle();
    } else if (this.uiElement.visible) {
      if (afterHide) this.afterHide = afterHide;
      this.begin(FadeState.HidePending);
      this.timer.start(this.hideDelay);
    }
  }

  /** Ends a running fade at once. The element is then shown or hidden, as the last call demanded. */
  stop(): void {
    while (this.state !== FadeState.Idle && this.state !== FadeState.Hidden) {
      this.timer.stop();
      this.runFadeStep();
    }
  }

  private begin(state: FadeState): void {
    this.uiElement.element.setAttribute('aria-hidden', 'true');
    this.state = state;
  }

  private settle(): void {
    this.state = FadeState.Idle;
    this.timer.stop();
  }

  private runFadeStep(): void {
    switch (this.state) {
      case FadeState.ShowPending:
        this.uiElement.show();
        this.state = FadeState.Showing;
        this.timer.start(SHOWING_MS);
        break;
      case FadeState.Showing:
        this.unmarkHidden();
        this.state = FadeState.Idle;
        break;
      case FadeState.HidePending:
        this.uiElement.hide();
        this.unmarkHidden();
        this.state = FadeState.Hidden;
        this.timer.start(0);
        break;
      case FadeState.Hidden:
        this.state = FadeState.Idle;
        this.afterHide?.();
    }
  }

  private unmarkHidden(): void {
    this.uiElement.element.removeAttribute('aria-hidden');
  }

  protected override releaseResources(): void {
    if (!this.uiElement.isDisposed()) this.unmarkHidden();
    super.releaseResources();
  }
}
