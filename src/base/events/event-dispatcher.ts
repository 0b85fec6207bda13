import { Disposable } from './disposable';

/** An event of an `EventDispatcher`. Subclasses add fields. */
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
 * Passes event objects to its listeners, then to those of its parent dispatcher. Only for media elements, visible
 * components and the ads toolkit: all other classes with events extend `EventPublisher`.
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

  /** Calls the listeners. Returns false if one of them has called `preventDefault`. */
  dispatchEvent(event: Event | string): boolean {
    const raised = typeof event === 'string' ? new Event(event) : event;
    raised.target = this;
    for (let dispatcher: EventDispatcher | undefined = this; dispatcher; dispatcher = dispatcher.parentDispatcher) {
      dispatcher.callListeners(raised);
      if (raised.propagationStopped) break;
    }
    return !raised.defaultPrevented;
  }

  /**
   * Whether there is a listener with this type and this `capture`. If one of the two is undefined, any value matches.
   */
  hasListener(type?: string, capture?: boolean): boolean {
    return this.listeners.some(
      (listener) =>
        (type === undefined || listener.type === type) && (capture === undefined || listener.capture === capture),
    );
  }

  private callListeners(event: Event): void {
    // Goes through a copy: if a listener adds others, these wait for the next event. If it removes others, these aren't
    // called any more.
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
