/*
 * Adds listeners to dispatchers and DOM targets in the same way, and removes them again. Adding
 * one binds its handler, and the resulting key holds that bound function, which the source needs
 * for the removal. A group stores each key beside the handler and context that its caller passed,
 * so that callers can remove a listener without having the key. Disposing the group removes
 * whatever is still registered.
 */
import { Disposable } from './disposable';
import { EventDispatcher, type EventHandler } from './event-dispatcher';

export type EventSource = EventDispatcher | EventTarget;

export interface ListenerKey {
  readonly source: EventSource;
  readonly type: string;
  readonly handler: EventHandler;
  readonly capture: boolean;
}

/** Adds a listener to a dispatcher or a DOM target. Returns a key by which it can be removed. */
export function listenEvent(
  source: EventSource,
  type: string,
  handler: EventHandler,
  capture = false,
  context?: unknown,
): ListenerKey {
  // `bind` makes a new function each time. So the source doesn't recognise a repeated handler as a
  // duplicate: listening twice means two calls per event, and only this key can remove this
  // listener.
  const key = { source, type, capture, handler: handler.bind(context ?? source) };
  if (source instanceof EventDispatcher) source.listen(type, key.handler, capture);
  else source.addEventListener(type, key.handler, capture);
  return key;
}

/**
 * Calling this twice with the same key is harmless, as both kinds of source ignore a handler that
 * they don't have.
 */
export function unlistenByKey(key: ListenerKey | null | undefined): void {
  if (!key) return;
  const { source, type, handler, capture } = key;
  if (source instanceof EventDispatcher) source.unlisten(type, handler, capture);
  else source.removeEventListener(type, handler, capture);
}

/**
 * `handler` is the function as the caller passed it, while `key.handler` is the one that the
 * source calls. `unlisten` compares the former.
 */
interface Registration {
  readonly key: ListenerKey;
  readonly handler: EventHandler;
  readonly context: unknown;
}

/**
 * A group of listeners that are removed together with the group's owner. If all targets are DOM objects, use a
 * `DomListenerGroup`.
 */
export class ListenerGroup extends Disposable {
  private registrations: Registration[] = [];

  /** `context` is the value of `this` in the handlers. The default is this group. */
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

  /** Listens only to the first event of each type. */
  listenOnce(
    source: EventSource,
    types: string | readonly string[],
    handler: EventHandler,
    capture = false,
    context: unknown = this.context ?? this,
  ): void {
    for (const type of toList(types)) {
      const callOnce = (event: unknown) => {
        // Removes the listener before the call, so that a handler that raises the same event
        // again, or throws, isn't called a second time.
        this.remove(registration);
        return handler.call(context, event);
      };
      // Stores the original handler, not `callOnce`, so `unlisten` also works before the event
      // occurs. Each type has its own registration: after "open", the listener for "close"
      // remains.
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
      // All five values must match, including the context, which has the same default as in
      // `listen`. Only the first match is removed, so a handler that was added twice needs two
      // calls.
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

/**
 * A string can be iterated too: without the list around it, "click" would be taken for five types
 * of one letter.
 */
function toList(types: string | readonly string[]): readonly string[] {
  return typeof types === 'string' ? [types] : types;
}
