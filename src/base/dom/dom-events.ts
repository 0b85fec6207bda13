import { wrapWithErrorLogging } from '../logging/error-log';
import { adoptPageGlobal } from '../page/page-globals';
import { hasElementClass } from './element-classes';
import { DomEvent } from './normalized-event';

export * from './normalized-event';

// biome-ignore lint/suspicious/noExplicitAny: the receiver depends on the target, which is open here.
export type DomEventHandler = (this: any, event: DomEvent) => unknown;
export type ListenerOptions = AddEventListenerOptions | boolean;
export type ListenerTarget = EventTarget | null | undefined;

type ListenerRecord = [
  target: EventTarget,
  type: string,
  handler: DomEventHandler,
  wrapper: EventListener,
  options: ListenerOptions,
];

// All listeners, by their keys. Every script of the page uses this object, so that each can remove the others'
// listeners.
const listeners = /* @__PURE__ */ adoptPageGlobal<Record<string, ListenerRecord>>(
  'zvEventsEventsListeners',
  () => ({}),
);
const counter = /* @__PURE__ */ adoptPageGlobal('zvEventsEventsCounter', () => ({ count: 0 }));

/**
 * Adds a listener and returns its key, by which any script of the page can remove it. If there is already an equal
 * listener, returns that listener's key. Without a target, returns "".
 *
 * If no other script needs the key, use a `DomListenerGroup`.
 */
export function listenDomEvent(
  target: ListenerTarget,
  type: string,
  handler: DomEventHandler,
  options: ListenerOptions = {},
): string {
  if (!target?.addEventListener) return '';
  const existingKey = findListener(target, type, handler, options);
  if (existingKey) return existingKey;

  const wrapper = wrapWithErrorLogging((native: Event) => {
    const event = new DomEvent(native);
    event.currentTarget = target;
    return handler.call(target, event);
  });
  target.addEventListener(type, wrapper, options);

  const key = String(++counter.count);
  listeners[key] = [target, type, handler, wrapper, options];
  return key;
}

/** Removes listeners by their keys. Unknown and empty keys are ignored. */
export function unlistenDomEvent(keys: string | readonly string[]): void {
  for (const key of typeof keys === 'string' ? [keys] : keys) {
    const record = listeners[key];
    if (!record) continue;
    const [target, type, , wrapper, options] = record;
    target.removeEventListener(type, wrapper, options);
    delete listeners[key];
  }
}

/** Removes all listeners that any script of the page has added to the target by `listenDomEvent`. */
export function unlistenAllDomEvents(target: EventTarget): void {
  unlistenDomEvent(Object.keys(listeners).filter((key) => listeners[key][0] === target));
}

export function listenDomEventOnce(target: ListenerTarget, type: string, handler: DomEventHandler): string {
  const key = listenDomEvent(target, type, function (this: unknown, event) {
    unlistenDomEvent(key);
    return handler.call(this, event);
  });
  return key;
}

/**
 * Adds one listener to `root` for the events of all elements inside. The handler gets the innermost element for which
 * `matches` is true.
 */
export function listenDelegated(
  root: Element | Document | null | undefined,
  type: string,
  handler: DomEventHandler,
  matches: (element: Element) => boolean,
): string {
  const listeningRoot = root ?? document;
  return listenDomEvent(listeningRoot, type, (event) => {
    const found = findAncestor(
      event.target as Node | null,
      (node) => node === listeningRoot || (node instanceof Element && matches(node)),
    );
    if (!found || found === listeningRoot || (found as HTMLButtonElement).disabled) return;
    event.currentTarget = found;
    handler.call(found, event);
  });
}

export function listenDelegatedByClass(
  root: Element | Document | null | undefined,
  type: string,
  handler: DomEventHandler,
  className: string,
): string {
  return listenDelegated(root, type, handler, (element) => hasElementClass(element, className));
}

function findListener(
  target: EventTarget,
  type: string,
  handler: DomEventHandler,
  options: ListenerOptions,
): string | undefined {
  return Object.keys(listeners).find((key) => {
    const record = listeners[key];
    return record[0] === target && record[1] === type && record[2] === handler && areSameOptions(record[4], options);
  });
}

function areSameOptions(a: ListenerOptions, b: ListenerOptions): boolean {
  if (typeof a === 'boolean' || typeof b === 'boolean') return a === b;
  const names = Object.keys(a) as (keyof AddEventListenerOptions)[];
  return names.length === Object.keys(b).length && names.every((name) => name in b && a[name] === b[name]);
}

/** Returns the first node that passes `test`: `node` itself or one of its ancestors. */
function findAncestor(node: Node | null, test: (node: Node) => boolean): Node | null {
  let current = node;
  while (current && !test(current)) current = current.parentNode;
  return current;
}
