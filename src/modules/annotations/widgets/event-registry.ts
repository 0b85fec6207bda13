import { DomEvent, getEventTarget } from '../../../base/dom/normalized-event';
import { wrapWithErrorLogging } from '../../../base/logging/error-log';
import { findAtOrAbove, isInside } from './element-functions';

/**
 * Handles an event of `element`, which has the class of a widget. `type` may be "mouseenter" although `event` is the
 * "mouseover" that caused it.
 */
export type WidgetHandler = (element: HTMLElement, type: string, event: DomEvent) => void;

const CAPTURED = ['blur', 'change', 'focus'];
const BUBBLING = ['click', 'mouseover', 'mouseout', 'mousedown', 'keydown', 'keyup', 'keypress', 'cut', 'paste'];
const TOUCH = ['touchstart', 'touchend', 'touchcancel'];

/**
 * Browsers don't fire "mouseenter" and "mouseleave" on the document, where the widgets listen. So these events are
 * derived from "mouseover" and "mouseout".
 */
const EMULATED: Partial<Record<string, string>> = { mouseover: 'mouseenter', mouseout: 'mouseleave' };

/**
 * How many levels above the event's target a class is searched. Only events that fire with every mouse movement have
 * such a limit.
 */
const EMULATED_LEVELS = 9;
const MOVE_LEVELS = 3;

/** The handlers by event type, then by class name. */
const listeners = new Map<string, Map<string, WidgetHandler[]>>();

export function addWidgetHandler(type: string, className: string, handler: WidgetHandler): void {
  const classes = listeners.get(type) ?? new Map<string, WidgetHandler[]>();
  listeners.set(type, classes.set(className, [...(classes.get(className) ?? []), handler]));
}

export function removeWidgetHandler(type: string, className: string, handler: WidgetHandler): void {
  const classes = listeners.get(type);
  const others = classes?.get(className)?.filter((other) => other !== handler) ?? [];
  if (others.length) classes?.set(className, others);
  else classes?.delete(className);
  if (!classes?.size) listeners.delete(type);
}

/**
 * Starts to pass the document's events to the widgets. Runs before menus and cards add their own listeners to the
 * document, as these must be called later.
 */
export function startWidgetEvents(): void {
  const listener = wrapWithErrorLogging(dispatch);
  for (const type of CAPTURED) document.addEventListener(type, listener, true);
  for (const type of BUBBLING) document.addEventListener(type, listener);
  if (!('ontouchstart' in document)) return;
  for (const type of TOUCH) document.addEventListener(type, listener, { passive: true });
}

function dispatch(native: Event): void {
  const { type } = native;
  const emulatedType = EMULATED[type];
  const emulated = emulatedType && listeners.get(emulatedType);
  const own = listeners.get(type);
  if (!emulated && !own) return;
  const target = getEventTarget(native);
  if (target === document.documentElement) return;

  let event: DomEvent | undefined;
  const publish = (classes: Map<string, WidgetHandler[]>, publishedType: string, levels?: number) => {
    for (const className of [...classes.keys()]) {
      const element = findAtOrAbove(target, className, levels);
      if (!element) continue;
      event ??= new DomEvent(native);
      if (publishedType === emulatedType && isInside(event.relatedTarget, element)) continue;
      for (const handler of classes.get(className) ?? []) handler(element, publishedType, event);
    }
  };
  if (emulated) publish(emulated, emulatedType, EMULATED_LEVELS);
  if (own) publish(own, type, emulatedType ? MOVE_LEVELS : undefined);
}
