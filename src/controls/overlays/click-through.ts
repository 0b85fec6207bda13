import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import type { PagePoint } from '../../base/dom/normalized-event';
import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import { getPlayerRootElement } from '../../player/modules/player-facade';
import type { ControlsHost } from '../controls-host';
import { Activity } from '../frame/autohide-tracker';

/** A hand that presses isn't quite still. */
const STILL_PIXELS = 5;

/**
 * For what comes up under the viewer's pointer: who presses again where he has just pressed means the picture. A mouse that
 * moves comes to what it sees. Fingers come from nowhere, so they must have had time to see it.
 */
export class ClickThrough extends Disposable {
  private readonly root = getPlayerRootElement(this.host.api);
  /** For as long as clicks pass. */
  private readonly listeners = this.registerDisposable(new DomListenerGroup(this));
  private readonly fingerTimer: OneShotTimer;
  /** Where the mouse rested. */
  private start: PagePoint | null = null;

  constructor(
    private readonly element: HTMLElement,
    private readonly host: ControlsHost,
    fingerMs: number,
  ) {
    super();
    this.fingerTimer = this.registerDisposable(new OneShotTimer(() => this.onFingerTime(), fingerMs));
  }

  begin(): void {
    this.end();
    if (!this.root.element.matches(':hover') && !this.host.isTouchMode()) return;
    this.element.style.pointerEvents = 'none';
    this.start = null;
    this.listeners.listen(this.root, 'mousemove', this.onMouseMove);
    this.listeners.listen(this.root, 'touchstart', this.onTouchStart, this, true);
    this.fingerTimer.start();
  }

  end(): void {
    this.element.style.pointerEvents = '';
    this.listeners.removeAllDomListeners();
    this.fingerTimer.stop();
  }

  private onMouseMove({ clientX, clientY, movementX = 0, movementY = 0 }: MouseEvent): void {
    // A tap moves the browser's mouse, too.
    if (this.host.isTouchMode()) return;
    this.start ??= { x: clientX - movementX, y: clientY - movementY };
    if (Math.hypot(clientX - this.start.x, clientY - this.start.y) > STILL_PIXELS) this.end();
  }

  /** Not in the middle of a tap, whose click is still to come. */
  private onFingerTime(): void {
    if (this.host.isTouchMode() && !(this.host.autohide.activityFlags & Activity.Touch)) this.end();
  }

  private onTouchStart(): void {
    if (!this.fingerTimer.isActive()) this.end();
  }
}
