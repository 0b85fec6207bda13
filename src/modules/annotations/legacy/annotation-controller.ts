import { Disposable } from '../../../base/events/disposable';
import { OneShotTimer } from '../../../base/timing/timers';
import type { AnnotationTrigger, LegacyAnnotation } from '../annotation';
import type { AnnotationBus } from './annotation-bus';
import type { AnnotationView } from './annotation-view';
import { TriggerEvaluator } from './trigger-evaluator';

/** Delay in milliseconds, for triggers that ask for one. */
const TRIGGER_DELAY = 2000;

export interface ControllerHost {
  readonly bus: AnnotationBus;
  /** Creates what the viewer sees of an annotation. Returns null if the annotation is never visible. */
  createAnnotationView(annotation: LegacyAnnotation): AnnotationView | null;
  /** Whether one more annotation may show. */
  hasRoom(): boolean;
  /** Called each time the annotation has to show or hide, even if nothing changes by that. */
  onShownOrHidden(controller: AnnotationController): void;
}

/** Shows and hides one annotation: at its times in the video, and by its triggers. */
export class AnnotationController extends Disposable {
  isVisible = false;
  /** Whether the viewer has closed the annotation. If so, it doesn't show again at its time. */
  closed = false;
  private view: AnnotationView | null = null;
  private isShowPending = false;
  /** Shows or hides the annotation after a delay. A new request replaces the one that is waiting. */
  private readonly pendingTimer = this.registerDisposable(
    new OneShotTimer(() => (this.isShowPending ? this.showAnnotationNow() : this.hideAnnotationNow()), TRIGGER_DELAY),
  );
  private readonly evaluators: readonly TriggerEvaluator[];

  constructor(
    private readonly host: ControllerHost,
    readonly annotation: LegacyAnnotation,
  ) {
    super();
    this.evaluators = annotation.triggers.map((trigger) =>
      this.registerDisposable(new TriggerEvaluator(host.bus, trigger, (changed) => this.onAnnotationTrigger(changed))),
    );
  }

  private onAnnotationTrigger(trigger: AnnotationTrigger): void {
    if (this.evaluators.some(({ value }) => value)) this.scheduleAnnotationShow(trigger.showDelay);
    else this.scheduleAnnotationHide(trigger.hideDelay);
  }

  scheduleAnnotationShow(isDelayed = false): void {
    this.schedule(true, isDelayed);
  }

  scheduleAnnotationHide(isDelayed = false): void {
    this.schedule(false, isDelayed);
  }

  private schedule(isShown: boolean, isDelayed: boolean): void {
    this.isShowPending = isShown;
    if (isDelayed) this.pendingTimer.start();
    else this.pendingTimer.fireTimerNow();
  }

  private showAnnotationNow(): void {
    if (!this.isVisible && !this.host.hasRoom()) return;
    this.isVisible = true;
    // Created on first use, because many annotations are never shown.
    if (!this.view) {
      this.view = this.host.createAnnotationView(this.annotation);
      if (this.view) this.registerDisposable(this.view);
    }
    this.view?.show();
    this.host.onShownOrHidden(this);
  }

  private hideAnnotationNow(): void {
    this.isVisible = false;
    this.view?.hide();
    this.host.onShownOrHidden(this);
  }

  layoutAnnotationView(): void {
    if (this.isVisible) this.view?.layoutAnnotationView();
  }
}
