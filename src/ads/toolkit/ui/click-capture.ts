import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { getIosVersion, isIos } from '../../../base/page/user-agent';
import { OneShotTimer } from '../../../base/timing/timers';

/** A second tap within this time makes a double tap, which doesn't count as a click. */
const DOUBLE_TAP_MS = 300;
/** A finger may move by this many pixels during a tap. */
const SLIP = 5;

/**
 * Raises "click" for each click on an element. On iOS, listens for touch events, because videos may fire no "click"
 * there.
 */
export class ClickCapture extends EventDispatcher {
  private readonly sources = this.registerDisposable(new ListenerGroup(this));
  private readonly clickTimer = this.registerDisposable(
    new OneShotTimer(() => this.dispatchEvent('click'), DOUBLE_TAP_MS),
  );
  private isAttached = false;
  // State of the current touch
  private hasStarted = false;
  private hasMoved = false;
  private isDoubleTap = false;
  private continuesTouch = false;
  private touchCount = 0;
  private knownTouches: number[] = [];
  private start = { x: 0, y: 0 };

  /**
   * On iOS, only a single tap counts as a click. If `isImmediate` is set, each lifted finger does, even after a
   * movement.
   */
  constructor(private readonly isImmediate = false) {
    super();
  }

  attach(element: HTMLElement | undefined): void {
    if (!element || this.isAttached) return;
    this.isAttached = true;
    if (isIos() && 'ontouchstart' in document) {
      this.sources.listen(element, 'touchstart', this.onTouchStart);
      this.sources.listen(element, 'touchmove', this.onTouchMove);
      this.sources.listen(element, 'touchend', this.onTouchEnd);
    } else {
      this.sources.listen(element, 'click', () => this.dispatchEvent('click'));
    }
  }

  detach(): void {
    this.sources.removeAll();
    this.isAttached = this.continuesTouch = false;
    this.forgetTouches();
  }

  private onTouchStart({ touches }: TouchEvent): void {
    const ids = Array.from(touches, ({ identifier }) => identifier);
    this.hasStarted = true;
    this.touchCount = touches.length;
    if (this.clickTimer.isActive()) {
      this.clickTimer.stop();
      this.isDoubleTap = true;
    }
    this.continuesTouch = touches.length !== 1 || ids.some((id) => this.knownTouches.includes(id));
    this.start = { x: touches[0]?.clientX, y: touches[0]?.clientY };
    this.knownTouches = ids;
  }

  private onTouchMove({ touches, changedTouches }: TouchEvent): void {
    this.touchCount = touches.length;
    const [{ clientX, clientY }] = Array.from(changedTouches);
    const distance = Math.hypot(clientX - this.start.x, clientY - this.start.y);
    if (getIosVersion() < 8 || distance > SLIP) this.hasMoved = true;
  }

  private onTouchEnd({ touches, changedTouches }: TouchEvent): void {
    const isKnown = this.knownTouches.includes(changedTouches[0].identifier);
    const isTap = this.hasStarted && this.touchCount === 1 && !this.hasMoved && !this.isDoubleTap && isKnown;
    if (this.isImmediate) this.dispatchEvent('click');
    else if (isTap && !this.continuesTouch) this.clickTimer.start();
    this.touchCount = touches.length;
    this.isDoubleTap = false;
    if (touches.length === 0) this.forgetTouches();
  }

  private forgetTouches(): void {
    this.hasMoved = this.hasStarted = false;
    this.knownTouches = [];
  }
}
