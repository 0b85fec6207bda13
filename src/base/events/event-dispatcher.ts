import { Disposable } from './disposable';

/** What dispatchers raise. Subclasses add their own fields. */
export class Event {
  defaultPrevented = false;
  propagationStopped = false;

  constructor(
    readonly type: string,
    public target?: unknown,
  ) {}

  preventDefault(): void {
    this.defaultPrevented = true;
  }

  stopPropagation(): void {
    this.propagationStopped = true;
  }
}

// biome-ignore lint/suspicious/noExplicitAny: the event's class depends on its type, which is open here.
export type EventHandler = (this: any, event: any) => unknown;

interface Listener {
  readonly type: string;
  readonly handler: EventHandler;
  readonly capture: boolean;
  readonly context: unknown;
  removed?: boolean;
}

/**
 * Raises event objects to its listeners and then to those of its parent dispatcher. The way of media elements and the ads
 * toolkit: whatever else has events extends `EventPublisher`.
 */
export class EventDispatcher extends Disposable {
  private listeners: Listener[] = [];
  private parentDispatcher: EventDispatcher | undefined;

  setParentDispatcher(parent: EventDispatcher | undefined): void {
    this.parentDispatcher = parent;
  }

  listen(type: string, handler: EventHandler, capture = false, context?: unknown): void {
    if (!this.findListener(type, handler, capture, context)) this.listeners.push({ type, handler, capture, context });
  }

  unlisten(type: string, handler: EventHandler, capture = false, context?: unknown): void {
    const listener = this.findListener(type, handler, capture, context);
    if (!listener) return;
    listener.removed = true;
    this.listeners = this.listeners.filter((other) => other !== listener);
  }

  /** Answers false when a listener prevented the event's default. */
  dispatchEvent(event: Event | string): boolean {
    const raised = typeof event === 'string' ? new Event(event) : event;
    raised.target = this;
    for (let dispatcher: EventDispatcher | undefined = this; dispatcher; dispatcher = dispatcher.parentDispatcher) {
      dispatcher.callListeners(raised);
      if (raised.propagationStopped) break;
    }
    return !raised.defaultPrevented;
  }

  /** Without a type or flag, any type or flag counts. */
  hasListener(type?: string, capture?: boolean): boolean {
    return this.listeners.some(
      (listener) =>
        (type === undefined || listener.type === type) && (capture === undefined || listener.capture === capture),
    );
  }

  private callListeners(event: Event): void {
    // Listeners removed by an earlier one are left out; those added meanwhile wait for the next event.
    for (const listener of this.listeners.slice()) {
      if (listener.type === event.type && !listener.removed) listener.handler.call(listener.context ?? this, event);
    }
  }

  private findListener(type: string, handler: EventHandler, capture: boolean, context: unknown): Listener | undefined {
    return this.listeners.find(
      (listener) =>
        listener.type === type &&
        listener.handler === handler &&
        listener.capture === capture &&
        listener.context === context,
    );
  }

  protected override releaseResources(): void {
    super.releaseResources();
    for (const listener of this.listeners) listener.removed = true;
    this.listeners = [];
    this.parentDispatcher = undefined;
  }
}
