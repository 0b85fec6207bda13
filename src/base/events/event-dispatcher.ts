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

/** Raises event objects to its listeners and then to those of its parent dispatcher. */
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

export type EventSource = EventDispatcher | EventTarget;

export interface ListenerKey {
  readonly source: EventSource;
  readonly type: string;
  readonly handler: EventHandler;
  readonly capture: boolean;
}

/** Listens on a dispatcher or a DOM target; the key removes the listener again. */
export function listenEvent(
  source: EventSource,
  type: string,
  handler: EventHandler,
  capture = false,
  context?: unknown,
): ListenerKey {
  const key = { source, type, capture, handler: handler.bind(context ?? source) };
  if (source instanceof EventDispatcher) source.listen(type, key.handler, capture);
  else source.addEventListener(type, key.handler, capture);
  return key;
}

export function unlistenByKey(key: ListenerKey | null | undefined): void {
  if (!key) return;
  const { source, type, handler, capture } = key;
  if (source instanceof EventDispatcher) source.unlisten(type, handler, capture);
  else source.removeEventListener(type, handler, capture);
}

interface Registration {
  readonly key: ListenerKey;
  readonly handler: EventHandler;
  readonly context: unknown;
}

/** Listeners on dispatchers and DOM targets that live as long as their owner. */
export class ListenerGroup extends Disposable {
  private registrations: Registration[] = [];

  /** Handlers run with `context`, else with the group itself. */
  constructor(private readonly context?: unknown) {
    super();
  }

  listen(
    source: EventSource,
    types: string | readonly string[],
    handler: EventHandler,
    capture = false,
    context: unknown = this.context ?? this,
  ): void {
    for (const type of toList(types)) {
      this.registrations.push({ key: listenEvent(source, type, handler, capture, context), handler, context });
    }
  }

  /** Each type's listener is removed by its first event. */
  listenOnce(
    source: EventSource,
    types: string | readonly string[],
    handler: EventHandler,
    capture = false,
    context: unknown = this.context ?? this,
  ): void {
    for (const type of toList(types)) {
      const callOnce = (event: unknown) => {
        this.remove(registration);
        return handler.call(context, event);
      };
      const registration = { key: listenEvent(source, type, callOnce, capture), handler, context };
      this.registrations.push(registration);
    }
  }

  unlisten(
    source: EventSource,
    types: string | readonly string[],
    handler: EventHandler,
    capture = false,
    context: unknown = this.context ?? this,
  ): void {
    for (const type of toList(types)) {
      const registration = this.registrations.find(
        ({ key, ...other }) =>
          key.source === source &&
          key.type === type &&
          key.capture === capture &&
          other.handler === handler &&
          other.context === context,
      );
      if (registration) this.remove(registration);
    }
  }

  removeAll(): void {
    for (const { key } of this.registrations) unlistenByKey(key);
    this.registrations = [];
  }

  private remove(registration: Registration): void {
    unlistenByKey(registration.key);
    this.registrations = this.registrations.filter((other) => other !== registration);
  }

  protected override releaseResources(): void {
    super.releaseResources();
    this.removeAll();
  }
}

function toList(types: string | readonly string[]): readonly string[] {
  return typeof types === 'string' ? [types] : types;
}
