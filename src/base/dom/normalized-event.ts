export interface PagePoint {
  x: number;
  y: number;
}

/**
 * Properties that aren't copied from the browser's event. `offsetX` and `offsetY` are slow to read, so getters read
 * them only when they are needed.
 */
const SKIPPED_PROPERTIES = /* @__PURE__ */ new Set([
  'stopImmediatePropagation',
  'stopPropagation',
  'preventDefault',
  'layerX',
  'layerY',
  'screenX',
  'screenY',
  'offsetX',
  'offsetY',
]);

/** The event that handlers of `listenDomEvent` get. It has the same properties for all types of events. */
export class DomEvent {
  type = '';
  target: EventTarget | null = null;
  relatedTarget: EventTarget | null = null;
  currentTarget: EventTarget | null = null;
  data: unknown = null;
  source: unknown = null;
  state: unknown = null;
  keyCode = 0;
  charCode = 0;
  altKey = false;
  ctrlKey = false;
  shiftKey = false;
  metaKey = false;
  clientX = 0;
  clientY = 0;
  pageX = 0;
  pageY = 0;
  scale = 1;
  rotation = 0;
  touches: TouchList | null = null;
  changedTouches: TouchList | null = null;

  /** `event` is the browser's own event. */
  constructor(readonly event: Event) {
    const native = event as unknown as Record<string, unknown>;
    const copy = this as unknown as Record<string, unknown>;
    for (const name in native) if (!SKIPPED_PROPERTIES.has(name)) copy[name] = native[name];
    this.target = getEventTarget(event);
  }

  get offsetX(): number | undefined {
    return (this.event as MouseEvent).offsetX;
  }

  get offsetY(): number | undefined {
    return (this.event as MouseEvent).offsetY;
  }

  preventDefault(): void {
    this.event.preventDefault();
  }

  stopPropagation(): void {
    this.event.stopPropagation();
  }

  stopImmediatePropagation(): void {
    this.event.stopImmediatePropagation();
  }
}

/** Returns the event's target, or the target's parent if the target is a text node. */
export function getEventTarget({ target }: Event): EventTarget | null {
  return (target as Node | null)?.nodeType === Node.TEXT_NODE ? (target as Node).parentNode : target;
}

/** Returns the innermost target, even inside a shadow tree. */
export function getEventPathTarget(event: Event): EventTarget | null {
  return event.composedPath()[0] ?? getEventTarget(event);
}

export function getEventRelatedTarget(event: Event): EventTarget | null {
  return (event as MouseEvent).relatedTarget ?? null;
}

export function getEventPageCoordinates(event: Event): PagePoint {
  const { pageX = 0, pageY = 0 } = event as MouseEvent;
  return { x: pageX, y: pageY };
}

export function preventEventDefault(event: Event): void {
  event.preventDefault();
}

export function isEventDefaultPrevented(event: Event): boolean {
  return event.defaultPrevented;
}

export function getEventKeyCode(event: Event): number {
  return (event as KeyboardEvent).keyCode || 0;
}

export type ClickEvent = Partial<Pick<MouseEvent, 'button' | 'shiftKey' | 'altKey' | 'metaKey' | 'ctrlKey'>>;

/**
 * Whether a click has no special meaning, such as opening a new tab. Also true for events without a button, such as
 * touches.
 */
export function isPlainLeftClick(event: ClickEvent): boolean {
  return !event.button && !event.shiftKey && !event.altKey && !event.metaKey && !event.ctrlKey;
}
