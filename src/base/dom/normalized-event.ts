/** Fields that native events of some kind or browser have; each may be missing. */
interface NativeEvent extends Event {
  relatedTarget?: EventTarget | null;
  fromElement?: EventTarget | null;
  toElement?: EventTarget | null;
  path?: EventTarget[];
  clientX?: number;
  clientY?: number;
  pageX?: number;
  pageY?: number;
  keyCode?: number;
  charCode?: number;
  which?: number;
  altKey?: boolean;
  ctrlKey?: boolean;
  shiftKey?: boolean;
  metaKey?: boolean;
  scale?: number;
  rotation?: number;
}

export interface PagePoint {
  x: number;
  y: number;
}

/** Never copied from the native event. The last four are read through, as the offsets cost a layout. */
const SKIPPED_PROPERTIES = /* @__PURE__ */ new Set([
  'stopImmediatePropagation',
  'stopPropagation',
  'preventMouseEvent',
  'preventManipulation',
  'preventDefault',
  'layerX',
  'layerY',
  'screenX',
  'screenY',
  'scale',
  'rotation',
  'webkitMovementX',
  'webkitMovementY',
  'offsetX',
  'offsetY',
  'pageX',
  'pageY',
]);

/** What handlers of the page-wide listener registry receive: one shape for the events of all browsers. */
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
  scale: number | undefined = 1;
  rotation: number | undefined = 0;
  touches: TouchList | null = null;
  changedTouches: TouchList | null = null;
  /** The browser's own event. */
  readonly event: Event | undefined;
  private page: Partial<PagePoint> = {};

  constructor(event: Event | undefined = window.event) {
    this.event = event;
    if (!event) return;
    const native: NativeEvent = event;
    copyProperties(native, this as unknown as Record<string, unknown>);
    this.scale = native.scale;
    this.rotation = native.rotation;
    this.target = getEventTarget(native);
    this.relatedTarget = readRelatedTarget(native);
    this.clientX = native.clientX ?? native.pageX ?? 0;
    this.clientY = native.clientY ?? native.pageY ?? 0;
    this.keyCode = getEventKeyCode(native);
    this.charCode = native.charCode || (native.type === 'keypress' ? this.keyCode : 0);
    this.altKey = Boolean(native.altKey);
    this.ctrlKey = Boolean(native.ctrlKey);
    this.shiftKey = Boolean(native.shiftKey);
    this.metaKey = Boolean(native.metaKey);
    this.page = { x: native.pageX, y: native.pageY };
  }

  get pageX(): number | undefined {
    this.completePagePoint();
    return this.page.x;
  }

  get pageY(): number | undefined {
    this.completePagePoint();
    return this.page.y;
  }

  get offsetX(): number | undefined {
    return (this.event as MouseEvent | undefined)?.offsetX;
  }

  get offsetY(): number | undefined {
    return (this.event as MouseEvent | undefined)?.offsetY;
  }

  preventDefault(): void {
    if (this.event) preventEventDefault(this.event);
  }

  stopPropagation(): void {
    if (!this.event) return;
    this.event.cancelBubble = true;
    this.event.stopPropagation?.();
  }

  stopImmediatePropagation(): void {
    if (!this.event) return;
    this.event.cancelBubble = true;
    this.event.stopImmediatePropagation?.();
  }

  private completePagePoint(): void {
    const complete = typeof this.page.x === 'number' && typeof this.page.y === 'number';
    if (!complete && hasPageBody()) this.page = toPagePoint(this.clientX, this.clientY);
  }
}

/** The element that raised the event; a text node gives its parent. */
export function getEventTarget(event: Event | undefined = window.event): EventTarget | null {
  return toElement(event?.target ?? event?.srcElement);
}

/** The innermost target, also inside a shadow tree. */
export function getEventPathTarget(event: Event | undefined = window.event): EventTarget | null {
  const path = (event as NativeEvent | undefined)?.path ?? event?.composedPath?.();
  return path?.length ? path[0] : getEventTarget(event);
}

export function getEventRelatedTarget(event: Event | undefined = window.event): EventTarget | null {
  const native = event as NativeEvent | undefined;
  return native?.relatedTarget ?? getLegacyRelatedTarget(native);
}

export function getEventPageCoordinates(event: Event | undefined = window.event): PagePoint {
  const { pageX, pageY, clientX = 0, clientY = 0 } = (event ?? {}) as NativeEvent;
  if (typeof pageX === 'number' && typeof pageY === 'number') return { x: pageX, y: pageY };
  const computed = hasPageBody() ? toPagePoint(clientX, clientY) : { x: 0, y: 0 };
  return { x: pageX ?? computed.x, y: pageY ?? computed.y };
}

export function preventEventDefault(event: Event | undefined = window.event): void {
  if (!event) return;
  event.returnValue = false;
  event.preventDefault?.();
}

export function isEventDefaultPrevented(event: Event | undefined = window.event): boolean {
  return event?.returnValue === false || Boolean(event?.defaultPrevented);
}

export function getEventKeyCode(event: Event | undefined = window.event): number {
  const native = event as NativeEvent | undefined;
  return native?.keyCode || native?.which || 0;
}

function copyProperties(native: NativeEvent, copy: Record<string, unknown>): void {
  for (const name in native) {
    if (!SKIPPED_PROPERTIES.has(name)) copy[name] = (native as unknown as Record<string, unknown>)[name];
  }
}

function getLegacyRelatedTarget(native: NativeEvent | undefined): EventTarget | null {
  if (native?.type === 'mouseover') return native.fromElement ?? null;
  if (native?.type === 'mouseout') return native.toElement ?? null;
  return null;
}

function readRelatedTarget(native: NativeEvent): EventTarget | null {
  const related = native.relatedTarget;
  if (!related) return getLegacyRelatedTarget(native);
  try {
    return (related as Node).nodeName ? related : null;
  } catch {
    // Targets inside the browser's own controls refuse to be read.
    return null;
  }
}

function toElement(target: EventTarget | null | undefined): EventTarget | null {
  return (target as Node | null | undefined)?.nodeType === Node.TEXT_NODE
    ? (target as Node).parentNode
    : (target ?? null);
}

function hasPageBody(): boolean {
  return Boolean(document.body && document.documentElement);
}

function toPagePoint(clientX: number, clientY: number): PagePoint {
  const { body, documentElement } = document;
  return {
    x: clientX + body.scrollLeft + documentElement.scrollLeft,
    y: clientY + body.scrollTop + documentElement.scrollTop,
  };
}

export type ClickEvent = Partial<Pick<MouseEvent, 'button' | 'shiftKey' | 'altKey' | 'metaKey' | 'ctrlKey'>>;

/** A click that asks for nothing special, such as a new tab. Events without a button count, too. */
export function isPlainLeftClick(event: ClickEvent): boolean {
  return !event.button && !event.shiftKey && !event.altKey && !event.metaKey && !event.ctrlKey;
}
