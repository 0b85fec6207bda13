import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import type { PagePoint } from '../../base/dom/normalized-event';
import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import { getPlayerRootElement } from '../../player/modules/player-facade';
import type { ControlsHost } from '../controls-host';
import { Activity } from '../frame/autohide-tracker';

/** If the mouse moves by at most this many pixels, it counts as still. */
const STILL_PIXELS = 5;

/**
 * Lets clicks pass through an element that has appeared under the viewer's pointer: a second click there is still meant
 * for the picture. This ends when the mouse moves. On touch screens, it ends after `fingerMs`, when the viewer has had
 * time to notice the element.
 */
export class ClickThrough extends Disposable {
  private readonly root = getPlayerRootElement(this.host.api);
  /** Listeners that notice when the mouse moves or a touch begins. Active while clicks pass through. */
  private readonly listeners = this.registerDisposable(new DomListenerGroup(this));
  private readonly fingerTimer: OneShotTimer;
  /** Position of the mouse before its first movement. Null until then. */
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
    // Ignores the mouse events that browsers fire for a tap.
    if (this.host.isTouchMode()) return;
    this.start ??= { x: clientX - movementX, y: clientY - movementY };
    if (Math.hypot(clientX - this.start.x, clientY - this.start.y) > STILL_PIXELS) this.end();
  }

  /**
   * Called after `fingerMs`. On touch screens, lets the element take clicks from now on. During a touch, this begins
   * only with the next touch, because the current one will still cause a click.
   */
  private onFingerTime(): void {
    if (this.host.isTouchMode() && !(this.host.autohide.activityFlags & Activity.Touch)) this.end();
  }

  private onTouchStart(): void {
    if (!this.fingerTimer.isActive()) this.end();
  }
}
