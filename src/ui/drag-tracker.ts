import {
  getEventPageCoordinates,
  getEventPathTarget,
  getEventRelatedTarget,
  getEventTarget,
  type PagePoint,
  preventEventDefault,
} from '../base/dom/dom-events';
import { type DomHandler, DomListenerGroup } from '../base/dom/dom-listener-group';
import { EventPublisher } from '../base/events/event-publisher';
import { isGecko, isInternetExplorer, isWebKitBrowser } from '../base/page/user-agent';

/** A point, in pixels from the page's top left corner, and the element to which the event belongs. */
type GestureArguments = [x: number, y: number, element: Element | null];

export type DragTrackerTopics = {
  hoverstart: GestureArguments;
  hovermove: GestureArguments;
  hoverend: GestureArguments;
  dragstart: GestureArguments;
  dragmove: GestureArguments;
  dragend: GestureArguments;
};

type PointerStage = 'over' | 'move' | 'out' | 'down' | 'up';

/** Turns the mouse and touch events of an element into hover and drag gestures. */
export class DragTracker extends EventPublisher<DragTrackerTopics> {
  private readonly target: EventTarget;
  private readonly listeners: DomListenerGroup;
  /**
   * The "mouseout" event that was fired when the pointer moved into a child. Browsers then fire a "mousemove" at the
   * same point, which is ignored.
   */
  private pendingOut: MouseEvent | null = null;
  private touchId: number | null = null;
  /** The mouse buttons that were held when the drag began, as in `event.buttons`. 0 if a script made the event. */
  private heldButtons = 0;
  private hovering = false;
  private dragging = false;

  /** `hoverTarget` is the element on which events are watched. The default is `element`. */
  constructor(
    private readonly element: HTMLElement,
    private readonly draggable = false,
    hoverTarget?: EventTarget | null,
    private readonly keepDefaultOnTouchEnd = false,
  ) {
    super();
    this.target = hoverTarget ?? element;
    this.listeners = this.registerDisposable(new DomListenerGroup(this));
    if (draggable) {
      if (isWebKitBrowser()) element.setAttribute('draggable', 'true');
      element.style.touchAction = 'none';
    }
    this.listenWhileIdle();
  }

  /** Ends a drag and a hover, if there are any, and reports their end. */
  cancel(): void {
    if (this.dragging) {
      this.dragging = false;
      this.publish('dragend', 0, 0, null);
    }
    if (this.hovering) {
      this.hovering = false;
      this.publish('hoverend', 0, 0, null);
      this.returnToIdle();
    }
  }

  private returnToIdle(): void {
    this.listeners.removeAllDomListeners();
    this.listenWhileIdle();
  }

  private listenWhileIdle(): void {
    this.pendingOut = null;
    this.touchId = null;
    this.listen(pointerEvent('over'), this.startHover);
    this.listen('touchstart', this.startTouch);
    if (this.draggable) this.listen(pointerEvent('down'), this.pressWithoutHover);
  }

  private listenWhileHovering(): void {
    this.listen(pointerEvent('move'), this.moveHover);
    this.listen(pointerEvent('out'), this.leave);
    this.listen('touchstart', this.startTouch);
    if (this.draggable) this.listen(pointerEvent('down'), this.press);
  }

  private listen(name: string, handler: DomHandler): void {
    this.listeners.listen(this.target, name, handler, this, !this.draggable);
  }

  private startHover(event: MouseEvent): void {
    this.listeners.removeAllDomListeners();
    this.listenWhileHovering();
    this.hovering = true;
    this.publishAt(['hoverstart', 'hovermove'], event);
  }

  private moveHover(event: MouseEvent): void {
    const out = this.pendingOut;
    this.pendingOut = null;
    const isEcho = out && getEventRelatedTarget(out) === getEventTarget(event) && isSamePoint(out, event);
    if (!isEcho) this.publishAt(['hovermove'], event);
  }

  private leave(event: MouseEvent): void {
    const entered = getEventRelatedTarget(event) as Element | null;
    const { x, y } = getEventPageCoordinates(event);
    if (entered && this.element.contains(entered)) {
      this.pendingOut = event;
      this.publish('hovermove', x, y, entered);
      return;
    }
    this.returnToIdle();
    this.hovering = false;
    this.publish('hoverend', x, y, entered);
  }

  private pressWithoutHover(event: MouseEvent): void {
    this.startHover(event);
    this.press(event);
  }

  private press(event: MouseEvent): void {
    if (event.button) return;
    this.listeners.removeAllDomListeners();
    this.listeners.listen(document, pointerEvent('move'), this.moveDrag);
    this.listeners.listen(document, pointerEvent('up'), this.release);
    if (isWebKitBrowser()) {
      this.listeners.listen(this.target, 'dragstart', preventEventDefault);
    } else {
      preventEventDefault(event);
      // In these browsers, `preventDefault` also keeps the focus from moving, so the focus is moved here.
      if (isInternetExplorer() || isGecko()) moveFocus(getEventTarget(event) as Element | null);
    }
    this.dragging = true;
    this.heldButtons = event.buttons;
    this.publishAt(['dragstart', 'dragmove'], event);
  }

  private moveDrag(event: MouseEvent): void {
    // Ends the drag if the button is no longer held. Browsers don't report its release if that happened outside the
    // window.
    if (event.buttons < this.heldButtons) this.release(event);
    else this.publishAt(['hovermove', 'dragmove'], event);
  }

  private release(event: MouseEvent): void {
    this.listeners.removeAllDomListeners();
    this.dragging = false;
    if (this.element.contains(getEventPathTarget(event) as Node | null)) {
      this.listenWhileHovering();
      this.publishAt(['dragend'], event);
    } else {
      this.listenWhileIdle();
      this.hovering = false;
      this.publishAt(['dragend', 'hoverend'], event);
    }
  }

  private startTouch(event: TouchEvent): void {
    const touch = event.changedTouches[0];
    if (!touch) return;
    this.listeners.removeAllDomListeners();
    this.listen('touchmove', this.moveTouch);
    this.listen('touchend', this.endTouch);
    this.listen('touchcancel', this.endTouch);
    this.touchId = touch.identifier;
    const topics: (keyof DragTrackerTopics)[] = this.hovering ? ['hovermove'] : ['hoverstart', 'hovermove'];
    this.hovering = true;
    if (this.draggable) {
      this.dragging = true;
      topics.push('dragstart', 'dragmove');
    }
    this.publishAt(topics, event, touch);
  }

  private moveTouch(event: TouchEvent): void {
    const touch = this.findTouch(event);
    if (!touch) return;
    if (this.draggable) preventEventDefault(event);
    this.publishAt(this.draggable ? ['hovermove', 'dragmove'] : ['hovermove'], event, touch);
  }

  private endTouch(event: TouchEvent): void {
    const touch = this.findTouch(event);
    if (!touch) return;
    this.returnToIdle();
    this.hovering = false;
    if (this.draggable) {
      if (!this.keepDefaultOnTouchEnd) preventEventDefault(event);
      this.dragging = false;
    }
    this.publishAt(this.draggable ? ['dragend', 'hoverend'] : ['hoverend'], event, touch);
  }

  private findTouch(event: TouchEvent): Touch | undefined {
    return Array.from(event.changedTouches).find((touch) => touch.identifier === this.touchId);
  }

  private publishAt(topics: readonly (keyof DragTrackerTopics)[], event: Event, touch?: Touch): void {
    const { x, y }: PagePoint = touch ? { x: touch.pageX, y: touch.pageY } : getEventPageCoordinates(event);
    const target = getEventTarget(event);
    const element = target === document ? null : (target as Element | null);
    for (const topic of topics) this.publish(topic, x, y, element);
  }

  protected override releaseResources(): void {
    if (this.draggable) {
      if (isWebKitBrowser()) this.element.removeAttribute('draggable');
      this.element.style.touchAction = '';
    }
    this.listeners.removeAllDomListeners();
    super.releaseResources();
  }
}

/** Returns the event's name. Old Microsoft browsers have names of their own for mouse events. */
function pointerEvent(stage: PointerStage): string {
  const usesMsPointer = (navigator as Navigator & { msPointerEnabled?: boolean }).msPointerEnabled;
  return usesMsPointer ? `MSPointer${stage[0].toUpperCase()}${stage.slice(1)}` : `mouse${stage}`;
}

function isSamePoint(first: Event, second: Event): boolean {
  const a = getEventPageCoordinates(first);
  const b = getEventPageCoordinates(second);
  return a.x === b.x && a.y === b.y;
}

/**
 * Focuses the pressed element, or its nearest ancestor that can have the focus. If there is none, no element keeps the
 * focus.
 */
function moveFocus(pressed: Element | null): void {
  for (let element = pressed; element; element = element.parentElement) {
    const { tabIndex } = element as HTMLElement;
    if (tabIndex >= 0 || element.getAttribute('tabindex') === '-1') {
      (element as HTMLElement).focus();
      return;
    }
  }
  (document.activeElement as HTMLElement | null)?.blur();
}
